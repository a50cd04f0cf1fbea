import { isOneOf } from "../../common/checks";
import { requireElement } from "../shell/page-regions";
import { mountUpdates } from "../updates/updates-pane";
import type { Panels } from "./panels";

const LINKS = ["site", "license", "privacy", "notices"] as const;

/** The About dialog's own buttons, and updates, which show there too. */
export function wireAbout(panels: Panels): void {
  const dialog = requireElement("dialog#about-vantor");
  requireElement("button#about-close").addEventListener("click", () => dialog.close());
  dialog.addEventListener("click", ({ target }) => {
    const button = (target as HTMLElement).closest<HTMLElement>("button[data-about-link]");
    const link = button?.dataset.aboutLink;
    // The main process knows the addresses.
    if (isOneOf(link, LINKS)) vantor.about.open(link).catch(() => undefined);
  });
  mountUpdates({
    hasUnsavedChanges: () => panels.editor?.hasUnsavedChanges() ?? false,
    saveAll: async () => (await panels.editor?.saveAll()) ?? true,
  });
}
