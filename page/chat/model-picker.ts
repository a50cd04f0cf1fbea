import { el } from "../shell/element";

interface ModelChoice {
  id: string;
  label: string;
  efforts: readonly string[];
  /** In the same order. */
  effortLabels?: readonly string[];
  defaultEffort: string;
}

interface EffortChoice {
  id: string;
  label: string;
}

interface AgentModelChoices {
  choices: readonly ModelChoice[];
  selected?: string | undefined;
}

interface AgentEffortChoices {
  choices: readonly EffortChoice[];
  selected?: string | undefined;
}

interface ModelPickerHooks {
  onModel(id: string): void;
  onEffort(id: string): void;
  onModelLabel(label: string): void;
}

const EFFORT_LABELS: Record<string, string> = { xhigh: "Extra High" };

/** The two selects for the model and how hard it thinks. They hold what the provider offers. */
export function createModelPicker(
  model: HTMLSelectElement,
  effort: HTMLSelectElement,
  hooks: ModelPickerHooks,
) {
  let models: readonly ModelChoice[] = [];
  let canChooseEffort = false;
  let isRunning = false;

  function setModels({ choices, selected }: AgentModelChoices) {
    models = choices;
    model.disabled = choices.length === 0;
    model.title = model.disabled ? "Model selection is not available yet" : "Model";
    fill(model, choices, selected, "Default model");
    hooks.onModelLabel(choices.find(({ id }) => id === model.value)?.label ?? "");
  }

  function setEfforts({ choices, selected }: AgentEffortChoices) {
    canChooseEffort = choices.length > 1;
    effort.title = "Reasoning effort";
    if (choices.length === 0) effort.title = "This model does not support reasoning effort";
    if (choices.length === 1)
      effort.title = "This model does not have configurable reasoning effort";
    fill(effort, choices, selected, "Not available");
    draw();
  }

  function draw() {
    effort.disabled = isRunning || !canChooseEffort;
  }

  model.addEventListener("change", () => {
    const choice = models.find(({ id }) => id === model.value);
    if (!choice) return;
    const { efforts, effortLabels, defaultEffort } = choice;
    setEfforts({
      choices: efforts.map((id, index) => ({
        id,
        label: effortLabels?.[index] ?? effortLabel(id),
      })),
      selected: defaultReasoningEffort(efforts, defaultEffort),
    });
    hooks.onModel(choice.id);
  });
  effort.addEventListener("change", () => {
    if (effort.value !== "") hooks.onEffort(effort.value);
  });

  return {
    setModels,
    setEfforts,
    setRunning(next: boolean) {
      isRunning = next;
      draw();
    },
  };
}

function fill(
  select: HTMLSelectElement,
  choices: readonly EffortChoice[],
  selected: string | undefined,
  none: string,
) {
  const options = choices.length > 0 ? choices : [{ id: "", label: none }];
  select.replaceChildren(...options.map(({ id, label }) => el("option", { value: id }, label)));
  const isOffered = options.some(({ id }) => id === selected);
  select.value = (isOffered ? selected : options[0]?.id) ?? "";
}

function effortLabel(id: string): string {
  return EFFORT_LABELS[id] ?? id.charAt(0).toUpperCase() + id.slice(1);
}

/** Medium where there is one, then what the model declares, then the one in the middle. */
function defaultReasoningEffort(efforts: readonly string[], declared: string) {
  if (efforts.includes("medium")) return "medium";
  if (efforts.includes(declared)) return declared;
  return efforts[Math.floor((efforts.length - 1) / 2)];
}
