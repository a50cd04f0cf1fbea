import { isOneOf } from "../../common/checks";
import { requireElement } from "../shell/page-regions";

const LINKS = ["site", "license", "privacy", "notices"] as const;

/** The About dialog's own buttons. The main process knows the addresses. */
export function wireAbout(): void {
  const dialog = requireElement("dialog#about-vantor");
  requireElement("button#about-close").addEventListener("click", () => dialog.close());
  dialog.addEventListener("click", ({ target }) => {
    const button = (target as HTMLElement).closest<HTMLElement>("button[data-about-link]");
    const link = button?.dataset.aboutLink;
    if (isOneOf(link, LINKS)) vantor.about.open(link).catch(() => undefined);
  });
}
