import type { ContextMenuEntry } from "../../common/platform";

/** What can be done in the surface at the moment. */
interface ContextMenuSurfaceState {
  hasSelection: boolean;
  /** The clipboard holds text. */
  canPaste: boolean;
  hasContent: boolean;
}

/**
 * Opens a menu with what was selected before the right click, which may clear the selection. A
 * field inside the target that can be typed into has a menu of its own.
 */
export function bindNativeContextMenu<Remembered>(
  target: HTMLElement,
  snapshot: () => Remembered,
  open: (event: MouseEvent, remembered: Remembered) => void,
): void {
  let beforePress: { remembered: Remembered } | undefined;
  target.addEventListener(
    "mousedown",
    ({ button }) => {
      if (button === 2) beforePress = { remembered: snapshot() };
    },
    { capture: true },
  );
  target.addEventListener(
    "contextmenu",
    (event) => {
      const { remembered } = beforePress ?? { remembered: snapshot() };
      beforePress = undefined;
      if (event.target !== target && isEditable(event.target)) return;
      event.preventDefault();
      event.stopPropagation();
      open(event, remembered);
    },
    { capture: true },
  );
}

function isEditable(element: EventTarget | null) {
  return element instanceof HTMLTextAreaElement && !element.readOnly;
}

export function basicContextMenuItems(
  surface: "terminal" | "composer" | "message",
  { hasSelection, canPaste, hasContent }: ContextMenuSurfaceState,
): ContextMenuEntry[] {
  const item = (id: string, label: string, enabled: boolean): ContextMenuEntry => ({
    type: "item",
    id,
    label,
    enabled,
  });
  const selectAll = item("select-all", "Select All", hasContent);
  if (surface === "message") return [item("copy", "Copy", hasSelection || hasContent), selectAll];
  return [
    ...(surface === "composer" ? [item("cut", "Cut", hasSelection)] : []),
    item("copy", "Copy", hasSelection),
    item("paste", "Paste", canPaste),
    selectAll,
  ];
}
