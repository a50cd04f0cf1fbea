import { requireElement } from "../page-regions";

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
    setCollapsed(section, section.dataset.collapsed !== "true");
    button.focus();
  });
}

/** Opens the section that holds the element, so that what is new there is seen. */
export function openSidebarSection(element: HTMLElement): void {
  const section = element.closest<HTMLElement>(".files-section");
  if (section) setCollapsed(section, false);
}

function setCollapsed(section: HTMLElement, isCollapsed: boolean) {
  section.dataset.collapsed = String(isCollapsed);
  const button = section.querySelector("[data-collapse]");
  if (button) button.ariaExpanded = String(!isCollapsed);
}
