import { installCommandPalette } from "../shell/command-palette";
import { installChoice, installConfirm } from "../shell/dialogs";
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
  requireRegion(SINGLE_REGIONS.commandPalette);
  installCommandPalette({
    dialog: requireElement("dialog#command-palette"),
    title: requireElement("#command-palette-title"),
    query: requireElement("input#command-palette-query"),
    list: requireElement("#command-palette-list"),
    empty: requireElement("#command-palette-empty"),
  });
  requireRegion(SINGLE_REGIONS.goToLine);
  requireRegion(SINGLE_REGIONS.fileName);
}
