import { installFileNamePrompt } from "../editor/file-name-prompt";
import { installGoToFilePicker } from "../editor/go-to-file";
import { installGoToLineDialog } from "../editor/go-to-line";
import { installChoice, installConfirm } from "../shell/dialogs";
import { installCommandPalette } from "../shell/frame/command-palette";
import { requireElement, requireRegion, SINGLE_REGIONS } from "../shell/page-regions";

/** Every panel asks the user through these. */
export function installDialogs(): void {
  requireRegion(SINGLE_REGIONS.confirm);
  installConfirm({
    dialog: requireElement("dialog#vantor-confirm"),
    message: requireElement("#vantor-confirm-message"),
    cancel: requireElement("button#vantor-confirm-cancel"),
    accept: requireElement("button#vantor-confirm-accept"),
  });
  requireRegion(SINGLE_REGIONS.choice);
  installChoice({
    dialog: requireElement("dialog#lsp-locations"),
    title: requireElement("#lsp-locations-title"),
    list: requireElement("#lsp-locations-list"),
    cancel: requireElement("button#lsp-locations-cancel"),
  });
  requireRegion(SINGLE_REGIONS.goToFile);
  installGoToFilePicker({
    dialog: requireElement("dialog#go-to-file"),
    title: requireElement("#go-to-file-title"),
    query: requireElement("input#go-to-file-query"),
    list: requireElement("#go-to-file-list"),
    empty: requireElement("#go-to-file-empty"),
  });
  requireRegion(SINGLE_REGIONS.commandPalette);
  installCommandPalette({
    dialog: requireElement("dialog#command-palette"),
    title: requireElement("#command-palette-title"),
    query: requireElement("input#command-palette-query"),
    list: requireElement("#command-palette-list"),
    empty: requireElement("#command-palette-empty"),
  });
  requireRegion(SINGLE_REGIONS.goToLine);
  installGoToLineDialog({
    dialog: requireElement("dialog#go-to-line"),
    title: requireElement("#go-to-line-title"),
    input: requireElement("input#go-to-line-input"),
    error: requireElement("#go-to-line-error"),
    cancel: requireElement("button#go-to-line-cancel"),
    go: requireElement("button#go-to-line-go"),
  });
  requireRegion(SINGLE_REGIONS.fileName);
  installFileNamePrompt({
    dialog: requireElement("dialog#vantor-file-name"),
    title: requireElement("#vantor-file-name-title"),
    input: requireElement("input#vantor-file-name-input"),
    error: requireElement("#vantor-file-name-error"),
    cancel: requireElement("button#vantor-file-name-cancel"),
    save: requireElement("button#vantor-file-name-save"),
  });
}
