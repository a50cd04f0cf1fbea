import { installFileNamePrompt } from "../editor/file-name-prompt";
import { installGoToFilePicker } from "../editor/go-to-file";
import { installGoToLineDialog } from "../editor/go-to-line";
import { installChoice, installConfirm } from "../shell/dialogs";
import { installCommandPalette } from "../shell/frame/command-palette";

/** Every panel asks the user through these. */
export function installDialogs(): void {
  installConfirm();
  installChoice();
  installGoToFilePicker();
  installCommandPalette();
  installGoToLineDialog();
  installFileNamePrompt();
}
