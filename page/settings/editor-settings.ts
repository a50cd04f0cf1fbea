/*
 * Connects three checkboxes with the owner of the editor preferences. A change by the user goes
 * out through `onChange` with that one flag, while `show` brings values in and writes the On or
 * Off beside each box. That text changes in `show` alone.
 */
import type { EditorPreferences } from "../editor/editor-preferences";
import { elements } from "../shell/elements";

const FLAGS = ["wordWrap", "showWhitespace", "showMinimap"] as const;

/** The switches on the Editor page of the settings. */
export function mountEditorSettings(onChange: (change: Partial<EditorPreferences>) => unknown) {
  const boxes = elements({
    wordWrap: "input#editor-word-wrap",
    showWhitespace: "input#editor-show-whitespace",
    showMinimap: "input#editor-show-minimap",
  });
  const states = elements({
    wordWrap: "#editor-word-wrap-state",
    showWhitespace: "#editor-show-whitespace-state",
    showMinimap: "#editor-show-minimap-state",
  });
  for (const flag of FLAGS) {
    boxes[flag].addEventListener("change", () => onChange({ [flag]: boxes[flag].checked }));
  }

  return {
    wrapsWords: () => boxes.wordWrap.checked,
    show(preferences: Partial<EditorPreferences>) {
      for (const flag of FLAGS) {
        const isOn = preferences[flag];
        // A partial update leaves unnamed boxes alone; false is a value and is shown.
        if (isOn === undefined) continue;
        boxes[flag].checked = isOn;
        states[flag].textContent = isOn ? "On" : "Off";
      }
    },
  };
}
