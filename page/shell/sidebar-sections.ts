import { requireElement } from "./page-regions";

/** A click anywhere in a section's header opens or closes it, but for the buttons at its end. */
export function bindSidebarSections(): void {
  requireElement("#sidebar").addEventListener("click", ({ target }) => {
    const clicked = target as HTMLElement;
    if (clicked.closest(".pane-actions")) return;
    const header = clicked.closest(".pane-head");
    const button =
      clicked.closest<HTMLElement>("[data-collapse]") ??
      header?.querySelector<HTMLElement>("[data-collapse]");
    const section = button?.closest<HTMLElement>(".files-section");
    if (!button || !section) return;
    const isCollapsed = section.dataset.collapsed !== "true";
    section.dataset.collapsed = String(isCollapsed);
    button.ariaExpanded = String(!isCollapsed);
    button.focus();
  });
}
