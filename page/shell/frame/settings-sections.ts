import { isOneOf } from "../../../common/checks";
import { findElement } from "../page-regions";

const SETTINGS_SECTIONS = [
  "account",
  "providers",
  "augmentations",
  "memory",
  "security",
  "plugins",
  "terminal",
  "mcp",
  "appearance",
  "editor",
  "language",
  "advanced",
];
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

const STEPS: Partial<Record<string, number>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

/** The pages of the settings and the navigation beside them. */
export function mountSettingsSections(onSelect: (section: SettingsSection) => void) {
  const tabs = [...document.querySelectorAll<HTMLButtonElement>(".settings-nav [data-settings]")];
  const pages = [...document.querySelectorAll<HTMLElement>("[data-settings-page]")];

  for (const tab of tabs) {
    tab.addEventListener("click", () => {
      const section = tab.dataset.settings;
      if (isOneOf(section, SETTINGS_SECTIONS)) onSelect(section);
    });
    tab.addEventListener("keydown", (event) => {
      const step = STEPS[event.key];
      const next = step && tabs.at((tabs.indexOf(tab) + step) % tabs.length);
      if (!next) return;
      event.preventDefault();
      next.click();
      // A page's first control would take the next arrow key as a change of the setting.
      next.focus();
    });
  }

  // In a narrow window they stand side by side, and a wheel only turns up and down.
  const nav = findElement(".settings-nav");
  nav?.addEventListener("wheel", ({ deltaY }) => nav.scrollBy({ left: deltaY }), { passive: true });
  if (nav) new ResizeObserver(revealSelected).observe(nav);

  function revealSelected() {
    const selected = tabs.find((tab) => tab.ariaSelected === "true");
    selected?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  return function showSection(section: SettingsSection) {
    for (const page of pages) page.hidden = page.dataset.settingsPage !== section;
    for (const tab of tabs) {
      const isSelected = tab.dataset.settings === section;
      tab.ariaSelected = String(isSelected);
      if (isSelected) tab.ariaCurrent = "true";
      else tab.removeAttribute("aria-current");
    }
    // The browser has to know all places for it, and works them out anyway before it draws.
    requestAnimationFrame(revealSelected);
  };
}

/** The first control that can be used on the shown page, the main one beside it, or its heading. */
export function focusSettings(): void {
  const page = findElement("[data-settings-page]:not([hidden])");
  // Else it would begin where the last one was left.
  page?.parentElement?.scrollTo({ top: 0 });
  const controls = page?.querySelectorAll<HTMLElement>(
    ":is(select, input, button, textarea):not(:disabled)",
  );
  const usable = [...(controls ?? [])].filter((control) => control.checkVisibility());
  const [first] = usable;
  const main = usable.find(
    ({ classList, parentElement }) =>
      classList.contains("primary") && parentElement === first?.parentElement,
  );
  (main ?? first ?? page?.querySelector<HTMLElement>("h2"))?.focus();
}
