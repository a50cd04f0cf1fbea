import { clampShell, type ShellLayout } from "../../../common/shell-layout";
import { fitShellToViewport } from "./layout-sizes";

const SAVE_DELAY_MS = 150;

export type LayoutState = ReturnType<typeof createLayoutState>;

/** The window's layout: always fits the window, and is stored a moment after its last change. */
export function createLayoutState(stored: unknown, paint: () => void) {
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  let layout = fitToWindow(clampShell(stored));
  // Settings are for a moment: the window always starts on the editor.
  if (layout.rail === "settings") layout = { ...layout, rail: "files" };

  function fitToWindow(wanted: ShellLayout) {
    return fitShellToViewport(wanted, window.innerWidth);
  }

  function changed(patch: Partial<ShellLayout>) {
    return fitToWindow(clampShell({ ...layout, ...patch }));
  }

  function change(next: ShellLayout) {
    layout = next;
    paint();
    clearTimeout(saveTimer);
    saveTimer = setTimeout(() => {
      vantor.settings.patch({ shell: layout }).catch(() => undefined);
    }, SAVE_DELAY_MS);
  }

  window.addEventListener("resize", () => {
    const fitted = fitToWindow(layout);
    const widths = ["agentWidth", "sidebarWidth", "chatsWidth"] as const;
    if (widths.some((width) => fitted[width] !== layout[width])) change(fitted);
  });

  return {
    get current() {
      return layout;
    },
    /** What `update` would make of the layout. */
    changed,
    update: (patch: Partial<ShellLayout>) => change(changed(patch)),
  };
}
