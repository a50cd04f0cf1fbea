/*
 * Keeps a list of check marks in step with the models of a view, and builds the settings patch for
 * a change to one of them. A row is made once per id and reused, so a new view only rewrites its
 * mark and label. A click reports the id and the new state to the caller, which sends the patch.
 */
import type { ModelRow } from "../../common/provider-snapshots";
import type { ProviderId, SettingsPatch } from "../../common/settings";
import { el } from "../shell/element";
import { setChildren } from "../shell/set-children";

/** A check mark for each model. The rows stay when a new view comes, and the focus with them. */
export function createModelList(
  host: HTMLElement,
  onChange: (id: string, isEnabled: boolean) => void,
) {
  // Rows are not removed from here, so a model that vanishes and comes back gets its old row.
  const rows = new Map<string, { row: HTMLElement; box: HTMLInputElement; text: HTMLElement }>();

  function rowFor(id: string) {
    const known = rows.get(id);
    if (known) return known;
    const box = el("input", { type: "checkbox", onchange: () => onChange(id, box.checked) });
    const text = el("span", { className: "truncate" });
    const row = el("label", { className: "settings-check", title: id }, box, text);
    const made = { row, box, text };
    rows.set(id, made);
    return made;
  }

  return function show(models: readonly ModelRow[], none?: string) {
    const shown = models.map(({ id, label, enabled }) => {
      const { row, box, text } = rowFor(id);
      // The view has the last word: a mark that the user set but that was not saved is undone
      // here.
      box.checked = enabled;
      text.textContent = label;
      return row;
    });
    // The text for an empty list shows only if the caller gave one; otherwise the host is left
    // without children.
    setChildren(host, shown.length === 0 && none ? [el("p", {}, none)] : shown);
  };
}

/** A model that is no longer offered can't stay the chosen one. */
export function modelPatch(
  provider: ProviderId,
  id: string,
  isEnabled: boolean,
  selectedModel: string | null | undefined,
): SettingsPatch {
  const modelEnabled = { [provider]: { [id]: isEnabled } };
  // Clearing the mark of "a" while "a" is chosen also sets the provider's model to null; while "b"
  // is chosen, only the flag of "a" is sent.
  if (isEnabled || id !== selectedModel) return { modelEnabled };
  return {
    modelEnabled,
    providerModel: { [provider]: null },
    ...(provider === "openai-chatgpt" && { providerEffort: { [provider]: null } }),
  };
}
