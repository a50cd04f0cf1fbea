import { mountAbout } from "../updates/about-dialog";
import { mountUpdates } from "../updates/updates-pane";
import type { Panels } from "./panels";

/** The About dialog, and updates, which show there too. */
export function wireAbout(panels: Panels): void {
  mountAbout();
  mountUpdates({
    hasUnsavedChanges: () => panels.editor?.hasUnsavedChanges() ?? false,
    hasUnsentMessage: () => panels.chat?.hasUnsentMessage() ?? false,
    keepTabs: () => panels.editor?.keepTabs(),
    saveAll: async () => (await panels.editor?.saveAll()) ?? true,
  });
}
