/*
 * Runs the menu bar: it opens and closes the popups, moves through them by pointer and keys, and
 * hands the chosen command to `commands.run`. Which menu is open is read from `aria-expanded` on
 * the buttons, which `open` and `close` set. `cameFrom` holds the element outside the bar that had
 * the focus, and gets it back before a command runs. Checks and enabled states are painted
 * whenever a menu opens, and again when the editor or the settings page reports a change.
 */
import { type ShellLayout, showsFiles } from "../../../common/shell-layout";
import { findElement, requireElement } from "../page-regions";
import {
  bindInAppMenuBatchActions,
  EDITOR_MENU_BATCH_LABELS,
  editorMenuBatchEnabled,
} from "./editor-menu";
import { fieldEditing } from "./field-editing";
import { formatMenuShortcut } from "./keyboard-shortcuts";
import type { ShellCommands, ShellEditor } from "./shell-commands";

interface AppMenuInput {
  editor: ShellEditor;
  layout(): ShellLayout;
  commands: ShellCommands;
}

/** The menu bar in the title bar. One menu is open at most. */
export function mountAppMenu({ editor, layout, commands }: AppMenuInput) {
  const bar = requireElement("#app-menu");
  // The prefix also takes in roles such as `menuitemcheckbox`.
  const items = [...bar.querySelectorAll<HTMLButtonElement>("[role^=menuitem]")];
  const buttons = [...bar.querySelectorAll<HTMLButtonElement>("[data-menu-button]")];

  const itemFor = (command: string) => items.find((item) => item.dataset.command === command);
  const popupOf = ({ dataset }: HTMLElement) =>
    bar.querySelector<HTMLElement>(`[data-menu="${dataset.menuButton}"]`);
  /** Has the keyboard again when the menu that took it is gone. */
  let cameFrom: HTMLElement | undefined;
  /** Whoever clicks on it next meant to open it. */
  let openedByPointer: HTMLElement | undefined;
  const openButton = () => buttons.find((button) => button.ariaExpanded === "true");

  function paintChecks() {
    const shown = layout();
    const checks = {
      files: showsFiles(shown),
      "toggle-agent": shown.agentVisible,
      "toggle-chats": shown.chatsVisible && !shown.focusEditor,
      "focus-editor": shown.focusEditor,
      terminal: shown.bottomVisible && shown.bottomTab === "terminal",
      "word-wrap": findElement("input#editor-word-wrap")?.checked ?? false,
    };
    for (const [command, isOn] of Object.entries(checks)) {
      itemFor(command)?.setAttribute("aria-checked", String(isOn));
    }
  }

  function paintEnabled() {
    const context = editor.menuBatchContext();
    // Only while a menu is open does the field that the user came from matter. Otherwise the
    // editor's own state decides.
    const field = openButton() && fieldEditing(cameFrom);
    const labels = new Set<string>(Object.values(EDITOR_MENU_BATCH_LABELS));
    for (const item of items) {
      const label = item.querySelector(".menu-label")?.textContent ?? "";
      const { editorAction } = item.dataset;
      // Where there is a field, it decides on the items with an editor action. Of the rest, those
      // with a batch label follow the editor, and the others keep the state they have.
      if (field && editorAction) item.disabled = !field.enabled[editorAction];
      else if (labels.has(label)) item.disabled = !editorMenuBatchEnabled(label, context);
    }
    const { canSplit, canClose } = editor.getSplitMenuState();
    const enabled = {
      "split-editor-right": canSplit,
      "split-editor-down": canSplit,
      "close-split": canClose,
    };
    for (const [command, isEnabled] of Object.entries(enabled)) {
      const item = itemFor(command);
      if (item) item.disabled = !isEnabled;
    }
  }

  function close() {
    for (const button of buttons) {
      button.ariaExpanded = "false";
      const popup = popupOf(button);
      if (popup) popup.hidden = true;
    }
  }

  function open(button: HTMLButtonElement) {
    close();
    const popup = popupOf(button);
    if (!popup) return;
    // Has to come before the painting, because `paintEnabled` looks at the field in `cameFrom`
    // only if it finds an open menu.
    button.ariaExpanded = "true";
    paintChecks();
    paintEnabled();
    popup.hidden = false;
    popup.style.insetInlineStart = `${button.offsetLeft}px`;
  }

  function choose(item: HTMLButtonElement) {
    const { command, editorAction } = item.dataset;
    if (item.disabled) return;
    close();
    // The command may act on whatever has the focus, so the focus returns before it runs.
    cameFrom?.focus();
    commands.run(command ?? editorAction ?? "");
  }

  /** Arrows move through the open menu and from one menu to the next. */
  function moveByKey(event: KeyboardEvent) {
    const opened = openButton();
    const from = opened ?? buttons.find((button) => button === document.activeElement);
    if (!from) return;
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (step) {
      // `at` counts negative numbers from the end. Left from the first button gives -1, the last
      // one, and right from the last gives a remainder of 0, the first.
      const next = buttons.at((buttons.indexOf(from) + step) % buttons.length);
      // Without an open menu the arrows only move the focus along the bar.
      if (next && opened) open(next);
      next?.focus();
    } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      if (!opened) open(from);
      // Listed after opening, since `open` settles anew which items are disabled.
      const enabled = items.filter((item) => !item.disabled && popupOf(from)?.contains(item));
      const at = enabled.indexOf(document.activeElement as HTMLButtonElement);
      // On the menu button `at` is -1, so down gives 0, the first item, and up gives 0 - 1 = -1,
      // the last. Up from the first item also gives -1, and down from the last wraps to 0. With no
      // enabled item the remainder is NaN and nothing gets the focus.
      const next = event.key === "ArrowDown" ? at + 1 : Math.max(at, 0) - 1;
      enabled.at(next % enabled.length)?.focus();
    } else {
      // Whoever moves on has done with the menu.
      if (event.key === "Tab") close();
      return;
    }
    event.preventDefault();
  }

  bar.addEventListener("click", ({ target, detail }) => {
    const clicked = (target as HTMLElement).closest("button");
    if (!clicked) return;
    if (!buttons.includes(clicked)) {
      choose(clicked);
    } else if (clicked === openButton() && clicked !== openedByPointer) {
      close();
      // `detail` is 0 when Enter or Space pressed the button. The focus then stays on it, so the
      // arrows go on working.
      const isByMouse = detail > 0;
      if (isByMouse) cameFrom?.focus();
    } else {
      open(clicked);
    }
    // Holds for one click only: the first after the pointer opened a menu leaves it open, and the
    // next closes it.
    openedByPointer = undefined;
  });
  for (const button of buttons) {
    // While one menu is open, the pointer alone leads to the others.
    button.addEventListener("pointerenter", () => {
      const opened = openButton();
      if (!opened || opened === button) return;
      open(button);
      openedByPointer = button;
    });
  }
  bar.addEventListener("keydown", moveByKey);
  bar.addEventListener("focusin", ({ relatedTarget }) => {
    if (relatedTarget instanceof HTMLElement) {
      // Steps from one item to another inside the bar must not overwrite the place to return to.
      if (!bar.contains(relatedTarget)) cameFrom = relatedTarget;
    } else if (!openButton()) {
      // Nothing had it.
      cameFrom = undefined;
    }
  });
  document.addEventListener("click", ({ target }) => {
    if (!bar.contains(target as Node)) close();
  });
  document.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape") return;
      // Read before `close` below, which clears the mark that `openButton` looks for.
      const opened = openButton();
      const focused = document.activeElement;
      // One step back: from an item to its menu, from a menu to what is outside.
      if (items.some((item) => item === focused)) opened?.focus();
      // Nothing has the keyboard after a click on an item that can't be chosen.
      else if (opened || bar.contains(focused)) cameFrom?.focus();
      close();
    },
    { capture: true },
  );
  // The settings page tells that word wrap was changed there.
  document.addEventListener("vantor:shell-menu-state", paintChecks);

  bindInAppMenuBatchActions(bar);
  for (const item of items) {
    // An item whose command isn't known to the shell is disabled once, here.
    const { command } = item.dataset;
    if (command && !commands.exists(command)) item.disabled = true;
  }
  // Not awaited: the menus work at once, and the keys are filled in when the platform is known.
  paintShortcuts(bar);
  editor.subscribeMenuState(paintEnabled);
  paintEnabled();

  return { paintChecks };
}

/** Writes the keys as this system names them, in the menus and in the hints of the empty editor. */
async function paintShortcuts(bar: HTMLElement) {
  // If the platform can't be read, the shortcut texts stay as the page has them.
  const platform = await vantor.platform.get().catch(() => undefined);
  if (!platform) return;
  for (const place of bar.querySelectorAll<HTMLElement>("[data-accelerator]")) {
    place.textContent = formatMenuShortcut(platform.id, place.dataset.accelerator ?? "");
  }
  if (platform.id !== "darwin") return;
  for (const cap of document.querySelectorAll(".empty-shortcuts [data-mod]")) {
    cap.textContent = "Cmd";
  }
}
