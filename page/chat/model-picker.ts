/*
 * Keeps two selects in step with what the provider offers and reports the user's choices through
 * hooks. State comes in through the setters, which rebuild a list only when it differs. Setting a
 * select's value from code fires no change event, so an update is not reported back as a choice.
 * Picking a model also refills the efforts at once from that model.
 */
import {
  type Choices,
  defaultReasoningEffort,
  type EffortChoice,
  effortsOf,
  type ModelChoice,
} from "../../common/model-choices";
import { el } from "../shell/element";
import { elements } from "../shell/elements";

interface ModelPickerHooks {
  onModel(id: string): void;
  onEffort(id: string): void;
  onModelLabel(label: string): void;
}

/** The two selects for the model and how hard it thinks. They hold what the provider offers. */
export function createModelPicker(hooks: ModelPickerHooks) {
  const { model, effort } = elements({
    model: "select#agent-model",
    effort: "select#agent-effort",
  });
  let models: readonly ModelChoice[] = [];
  let canChooseEffort = false;
  let isRunning = false;

  function setModels({ choices, selected }: Choices<ModelChoice>) {
    models = choices;
    model.disabled = choices.length === 0;
    model.title = model.disabled ? "Model selection is not available yet" : "Model";
    fill(model, choices, selected, "Default model");
    // Read from the select after filling it, because `fill` may have fallen back to another model
    // than the selected one.
    hooks.onModelLabel(choices.find(({ id }) => id === model.value)?.label ?? "");
  }

  function setEfforts({ choices, selected }: Choices<EffortChoice>) {
    canChooseEffort = choices.length > 1;
    effort.title = "Reasoning effort";
    if (choices.length === 0) effort.title = "This model does not support reasoning effort";
    if (choices.length === 1)
      effort.title = "This model does not have configurable reasoning effort";
    fill(effort, choices, selected, "Not available");
    draw();
  }

  // The only place that sets `effort.disabled`, so a new list during a run cannot unlock the
  // select.
  function draw() {
    effort.disabled = isRunning || !canChooseEffort;
  }

  model.addEventListener("change", () => {
    const choice = models.find(({ id }) => id === model.value);
    if (!choice) return;
    setEfforts({
      choices: effortsOf(choice),
      selected: defaultReasoningEffort(choice.efforts, choice.defaultEffort),
    });
    hooks.onModel(choice.id);
  });
  effort.addEventListener("change", () => {
    // The empty value belongs to the placeholder that `fill` puts into an empty list.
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
  selected: string | null,
  none: string,
) {
  const options = choices.length > 0 ? choices : [{ id: "", label: none }];
  // Providers tell their state often: the list may be open.
  const isSame =
    select.length === options.length &&
    options.every(({ id, label }, at) => {
      const shown = select.options[at];
      return shown?.value === id && shown.text === label;
    });
  if (!isSame) {
    select.replaceChildren(...options.map(({ id, label }) => el("option", { value: id }, label)));
  }
  // A selection that is null or no longer offered falls back to the first option: "high" among
  // "low" and "medium" shows "low".
  const isOffered = options.some(({ id }) => id === selected);
  select.value = (isOffered ? selected : options[0]?.id) ?? "";
}
