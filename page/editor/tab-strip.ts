/*
 * Keeps a row of tab elements in step with the open tabs. A call of render removes the elements of
 * tabs that are gone, draws new ones and lets paint change those that look different. Clicks and
 * keys are handed to the hooks, and a selection shows once render is called with it. What render
 * stores in tabs, selected and drawn is what the arrow keys and reveal work from. The scroll
 * buttons follow through syncOverflow whenever the strip scrolls, changes size or reveals a tab.
 */
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { fileIcon, resolveFileIcon } from "../shell/file-icons";
import { icon } from "../shell/icons";
import type { EditorTab } from "./tab-list";

const MIN_TAB_WIDTH = 132;
const MIDDLE_BUTTON = 1;

interface TabLook {
  name: string;
  tooltip: string;
  dirty: boolean;
  isWebPage: boolean;
}

interface TabStripHooks {
  onSelect(tab: EditorTab): void;
  /** By the arrow keys: the keyboard stays in the strip. */
  onStep(tab: EditorTab): void;
  onClose(tab: EditorTab): void;
  onMenu(tab: EditorTab, point: { x: number; y: number }, opener: HTMLElement): void;
  onNewFile(): void;
  onWheel(): void;
}

interface DrawnTab {
  element: HTMLElement;
  open: HTMLButtonElement;
  close: HTMLButtonElement;
  look: string;
}

/** Tabs are drawn once and then only changed, so that the keyboard stays where it is. */
export function createTabStrip(hooks: TabStripHooks) {
  const { strip, previous, next } = elements({
    strip: "#editor-tabs",
    previous: "button#editor-tabs-prev",
    next: "button#editor-tabs-next",
  });
  // Keyed by the tab object itself, so a tab keeps its element as long as the same object stays in
  // the list.
  const drawn = new Map<EditorTab, DrawnTab>();
  const newFile = iconButton("add", "New File", "icon-button editor-new-file");
  let tabs: readonly EditorTab[] = [];
  let selected: EditorTab | undefined;

  // The keyboard stays in the text, and the middle button does not scroll.
  strip.parentElement?.addEventListener("mousedown", (event) => event.preventDefault());
  newFile.addEventListener("click", hooks.onNewFile);
  strip.append(newFile);

  function draw(tab: EditorTab): DrawnTab {
    const open = el("button", { type: "button", className: "editor-tab-open" });
    const close = iconButton("close", "", "editor-tab-close");
    const element = el("div", { className: "editor-tab", role: "tab" }, open, close);
    open.addEventListener("click", () => hooks.onSelect(tab));
    open.addEventListener("keydown", (event) => {
      if (event.key !== "ContextMenu" && !(event.key === "F10" && event.shiftKey)) return;
      event.preventDefault();
      // A key press has no pointer position, so the menu opens near the lower left corner of the
      // button.
      const { left, bottom } = open.getBoundingClientRect();
      hooks.onMenu(tab, { x: left + 8, y: bottom + 4 }, open);
    });
    close.addEventListener("click", () => hooks.onClose(tab));
    element.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      hooks.onMenu(tab, { x: event.clientX, y: event.clientY }, open);
    });
    element.addEventListener("auxclick", (event) => {
      // auxclick comes for the right button as well, which must not close the tab.
      if (event.button === MIDDLE_BUTTON) hooks.onClose(tab);
    });
    return { element, open, close, look: "" };
  }

  function paint(one: DrawnTab, look: TabLook, isSelected: boolean) {
    const painted = JSON.stringify([look, isSelected]);
    // Same look and same selection: nothing is rebuilt. A new tab starts with an empty string,
    // which never equals the JSON, so its first paint always goes through.
    if (one.look === painted) return;
    one.look = painted;
    const { element, open, close } = one;
    const { name, tooltip, dirty, isWebPage } = look;
    element.ariaSelected = String(isSelected);
    open.ariaCurrent = String(isSelected);
    const picture = isWebPage ? icon("globe") : fileIcon(resolveFileIcon(name, false));
    open.replaceChildren(picture, el("span", {}, name));
    open.title = tooltip;
    open.ariaLabel = dirty ? `${name}, modified` : name;
    close.ariaLabel = `Close ${name}`;
    // One stop for the Tab key; the arrow keys go from tab to tab.
    open.tabIndex = close.tabIndex = isSelected ? 0 : -1;
    // The old mark goes first, so that repainting a modified tab does not leave two.
    element.querySelector(".editor-tab-modified")?.remove();
    if (dirty) {
      const mark = el("span", { className: "editor-tab-modified", role: "img" }, "●");
      mark.ariaLabel = "Modified";
      close.before(mark);
    }
  }

  function reveal() {
    const element = selected && drawn.get(selected)?.element;
    if (element) {
      const left = element.offsetLeft;
      const right = left + element.offsetWidth;
      // Scrolls no further than needed. In a strip 300 wide and scrolled to 0, a tab from 280 to
      // 420 moves it to 120; a tab already in full view moves nothing.
      if (left < strip.scrollLeft) strip.scrollLeft = left;
      else if (right > strip.scrollLeft + strip.clientWidth) {
        strip.scrollLeft = right - strip.clientWidth;
      }
    }
    // Called here as well because a change of size or of the number of tabs need not cause a
    // scroll event.
    syncOverflow();
  }

  function overflows() {
    // The browser rounds both widths, so a difference of one pixel does not count as overflow. The
    // two ends in syncOverflow have the same leeway.
    return strip.scrollWidth > strip.clientWidth + 1;
  }

  function syncOverflow() {
    previous.hidden = next.hidden = !overflows();
    previous.disabled = strip.scrollLeft <= 1;
    next.disabled = strip.scrollLeft + strip.clientWidth >= strip.scrollWidth - 1;
  }

  function scroll(direction: 1 | -1) {
    // Less than a full width, so that part of what was in view stays there: 500 gives 300. A
    // narrow strip of 200 would give 120 and is raised to 132.
    const step = Math.max(MIN_TAB_WIDTH, Math.floor(strip.clientWidth * 0.6));
    strip.scrollBy({ left: direction * step, behavior: "smooth" });
  }

  previous.addEventListener("click", () => scroll(-1));
  next.addEventListener("click", () => scroll(1));
  strip.addEventListener("scroll", syncOverflow);
  strip.addEventListener(
    "wheel",
    (event) => {
      hooks.onWheel();
      // A mostly sideways movement is left to the browser, which scrolls the strip by itself.
      if (!overflows() || Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
      // Takes effect only because the listener is registered with passive set to false.
      event.preventDefault();
      strip.scrollLeft += event.deltaY;
    },
    { passive: false },
  );
  strip.addEventListener("keydown", (event) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!step || !selected) return;
    // The strip would scroll by itself as well.
    event.preventDefault();
    // Goes round at both ends. With three tabs, right from the last is 3 % 3 = 0, the first; left
    // from the first is -1, which at() reads as the last.
    const tab = tabs.at((tabs.indexOf(selected) + step) % tabs.length);
    if (!tab) return;
    hooks.onStep(tab);
    // Comes after onStep, so the focus ends on the tab stepped to even if the hook moved it.
    // Scrolling is left to reveal.
    drawn.get(tab)?.open.focus({ preventScroll: true });
  });
  // A narrower strip can push the selected tab out of view, so it is brought back.
  new ResizeObserver(reveal).observe(strip);

  return {
    render(now: readonly EditorTab[], active: EditorTab | undefined, lookOf: LookOf) {
      // Has to be worked out before the old values are replaced. A mere change of look does not
      // count, so a strip that the user has scrolled stays put.
      const isMoved = active !== selected || now.length !== tabs.length;
      // A copy is needed because the tab list hands out its own array, which changes in place; the
      // lengths compared above would otherwise be those of one and the same array.
      tabs = [...now];
      selected = active;
      for (const [tab, { element }] of drawn) {
        if (tabs.includes(tab)) continue;
        element.remove();
        drawn.delete(tab);
      }
      for (const tab of tabs) {
        const known = drawn.get(tab) ?? draw(tab);
        // Has to be asked before the map is filled. New tabs join at the end of the tab list, so
        // placing them before the button keeps the order and leaves New File last.
        if (!drawn.has(tab)) newFile.before(known.element);
        drawn.set(tab, known);
        paint(known, lookOf(tab), tab === active);
      }
      if (isMoved) reveal();
    },
  };
}

type LookOf = (tab: EditorTab) => TabLook;

function iconButton(name: Parameters<typeof icon>[0], label: string, className: string) {
  const button = el("button", { type: "button", className, ariaLabel: label, title: label });
  button.append(icon(name));
  return button;
}
