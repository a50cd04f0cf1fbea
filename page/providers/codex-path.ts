/*
 * Shows where Codex is found and lets the user save another path to it. A click sends the trimmed
 * field as a settings patch; `show` then displays the path and mode it is given. A rejected patch
 * leaves the field as typed, with an error beside it.
 */
import type { CodexMode } from "../../common/provider-snapshots";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";

const PATH_REJECTED =
  "Enter an absolute path to a working Codex executable, or leave the field blank.";

/** Where Codex is: shown among the providers, changed among the advanced settings. */
export function mountCodexPath() {
  const { shown, field, save, error } = elements({
    shown: "#settings-codex-path",
    field: "input#advanced-codex-path",
    save: "button#advanced-codex-save",
    error: "#advanced-codex-error",
  });
  const keepFocus = createFocusKeeper([save], save);
  field.disabled = false;
  save.disabled = false;
  save.addEventListener("click", async () => {
    save.disabled = true;
    error.textContent = "";
    try {
      await vantor.settings.patch({ codexPath: field.value.trim() || null });
    } catch {
      error.textContent = PATH_REJECTED;
    }
    save.disabled = false;
    // Comes after the button is enabled again, since a disabled button can't take the focus.
    keepFocus();
  });

  return {
    show(path: string | null, mode: CodexMode = "default") {
      // The path itself shows only in override mode. With mode "missing" and a path set, the text
      // is "(not found)"; with "override" and no path, it is "(default)".
      shown.textContent = (mode === "override" && path) || PLACES[mode];
      // What is being typed stays.
      if (document.activeElement !== field) field.value = path ?? "";
    },
    showError(text: string) {
      error.textContent = text;
    },
  };
}

const PLACES: Record<CodexMode, string> = {
  default: "(default)",
  override: "(default)",
  missing: "(not found)",
};
