import { isOneOf } from "../../common/checks";
import { elements } from "../shell/elements";

const LINKS = ["site", "license", "privacy", "notices"] as const;

/** The About dialog's own buttons. What it tells of updates is drawn with the rest of that. */
export function mountAbout(): void {
  const { dialog, close } = elements({
    dialog: "dialog#about-vantor",
    close: "button#about-close",
  });
  close.addEventListener("click", () => dialog.close());
  dialog.addEventListener("click", ({ target }) => {
    const button = (target as HTMLElement).closest<HTMLElement>("button[data-about-link]");
    const link = button?.dataset.aboutLink;
    // The main process knows the addresses.
    if (isOneOf(link, LINKS)) vantor.about.open(link).catch(() => undefined);
  });
}
