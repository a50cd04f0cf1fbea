import type { TabReport } from "../tab-reports";
import { listenLast } from "./browser-actions";
import { asksForNewWindow, linkAt, refuseOtherSchemes } from "./refused-links";

/*
 * Runs in every frame of a web page, before the page's own scripts, in a world of its own. The page is
 * shown as a picture: what the browser would draw outside of it has to be told.
 */
declare function vantorReport(report: string): void;
declare global {
  /** Every field that holds a password, or has held one, as far as anybody could notice. */
  var vantorPasswords: WeakSet<EventTarget> | undefined;
}

const report = (what: TabReport) => vantorReport(JSON.stringify(what));

/** Other schemes in frames would raise a question that nobody sees, and the page would wait for ever. */
function keepSchemesOutOfFrames() {
  if (document.documentElement || document.contentType !== "text/html") return;
  const root = document.createElement("html");
  const policy = document.createElement("meta");
  policy.httpEquiv = "Content-Security-Policy";
  policy.content = "frame-src http: https: data: blob:";
  const head = document.createElement("head");
  head.append(policy);
  root.append(head);
  // The policy holds from here on, whether the element stays or not.
  document.append(root);
  root.remove();
}
keepSchemesOutOfFrames();
refuseOtherSchemes((link) => report(link as TabReport));

function stopLinkElsewhere(event: MouseEvent) {
  const url = linkAt(event)?.href;
  if (event.defaultPrevented || url === undefined) return;
  const isFile = url.startsWith("file:");
  if (!isFile && !asksForNewWindow(event)) return;
  event.preventDefault();
  if (isFile) report({ kind: "blocked", url });
  // Pages click as well, as often as they like.
  else if (event.isTrusted) report({ kind: "newWindow", url });
}
listenLast("click", stopLinkElsewhere);
listenLast("auxclick", (event) => event.button === 1 && stopLinkElsewhere(event));

// A list that the browser draws in a window of its own is missing in the picture; this one is not. It
// looks like the other, as far as the page has no wishes.
const lists = new CSSStyleSheet();
lists.replaceSync(`
  select:not([multiple]), ::picker(select) { appearance: base-select !important; }
  :where(select:not([multiple])) {
    min-block-size: 0; padding: 1px 4px; border: 1px solid #767676; border-radius: 2px; font: 13.333px Arial;
  }
`);

function styleLists(root: Document | ShadowRoot) {
  if (!root.adoptedStyleSheets.includes(lists)) root.adoptedStyleSheets.push(lists);
}
addEventListener("DOMContentLoaded", () => styleLists(document));
// Components have styles of their own, and a page may have set others since.
for (const type of ["pointerover", "focusin"]) {
  addEventListener(
    type,
    (event) => {
      const [list] = event.composedPath();
      if (list instanceof HTMLSelectElement)
        styleLists(list.getRootNode() as Document | ShadowRoot);
    },
    { capture: true, passive: true },
  );
}

const FIELDS_WITH_PICKER =
  "input:is([type=date],[type=time],[type=month],[type=week],[type=datetime-local])";
/** Beside it the user clicks to type. */
const PICKER_SIGN_PX = 26;
let picked: HTMLInputElement | undefined;

function asksForPicker(target: HTMLInputElement, { clientX }: MouseEvent) {
  if (target.type === "color") return true;
  if (!target.matches(FIELDS_WITH_PICKER)) return false;
  const { left, right } = target.getBoundingClientRect();
  const isRightToLeft = getComputedStyle(target).direction === "rtl";
  return isRightToLeft ? clientX < left + PICKER_SIGN_PX : clientX > right - PICKER_SIGN_PX;
}

listenLast("click", (event) => {
  const [target] = event.composedPath();
  if (!(target instanceof HTMLInputElement) || !asksForPicker(target, event)) return;
  if (event.defaultPrevented || target.disabled || target.readOnly || !event.isTrusted) return;
  event.preventDefault();
  picked = target;
  const { type, value, min, max, step } = target;
  report({ kind: "picker", type, value, min, max, step });
});

Object.assign(globalThis, {
  /** Called with what the user has picked. */
  vantorPicked(value: string) {
    if (!picked?.isConnected) return;
    picked.value = value;
    for (const type of ["input", "change"])
      picked.dispatchEvent(new Event(type, { bubbles: true }));
  },
});

const isTextField = (target: Element): target is HTMLInputElement | HTMLTextAreaElement =>
  target.matches(
    "textarea, input:not([type=button],[type=submit],[type=reset],[type=image],[type=checkbox],[type=radio],[type=file],[type=color],[type=range])",
  );

listenLast("contextmenu", (event) => {
  if (event.defaultPrevented || !event.isTrusted) return;
  event.preventDefault();
  const [target] = event.composedPath();
  const field = target instanceof Element && isTextField(target);
  const isEditable = field || (target instanceof HTMLElement && target.isContentEditable);
  const isSelected = field
    ? target.selectionStart !== target.selectionEnd
    : getSelection()?.isCollapsed === false;
  report({ kind: "menu", link: linkAt(event)?.href ?? "", isSelected, isEditable });
});

// A dialog over the whole window: only who has just clicked or typed may be asked.
addEventListener(
  "beforeprint",
  () => navigator.userActivation.isActive && report({ kind: "print" }),
);

// It swallows the clicks that would end it.
document.addEventListener("pointerlockchange", () => document.exitPointerLock());
addEventListener(
  "keydown",
  ({ key }) => {
    if (key === "Escape" && document.fullscreenElement) void document.exitFullscreen();
  },
  true,
);

// A page's "Show" makes ordinary fields of them. The user may read them then, and agents must not.
const passwords = new WeakSet<EventTarget>();
globalThis.vantorPasswords = passwords;
addEventListener(
  "input",
  (event) => {
    const [field] = event.composedPath();
    if (field instanceof HTMLInputElement && field.type === "password") passwords.add(field);
  },
  true,
);
new MutationObserver((changes) => {
  for (const { target, oldValue } of changes) {
    if (oldValue?.toLowerCase() === "password") passwords.add(target);
  }
}).observe(document, { subtree: true, attributeFilter: ["type"], attributeOldValue: true });

const MAX_TOOLTIP = 1000;
let look = "";

function reportLook(event: MouseEvent) {
  const [target] = event.composedPath();
  if (!event.isTrusted || !(target instanceof Element)) return;
  const next: TabReport = {
    kind: "look",
    cursor: cursorOver(target, event),
    tooltip: target.closest("[title]")?.getAttribute("title")?.slice(0, MAX_TOOLTIP) ?? "",
  };
  if (JSON.stringify(next) === look) return;
  look = JSON.stringify(next);
  report(next);
}

/** The browser chooses for itself where the page doesn't. */
function cursorOver(target: Element, { clientX, clientY }: MouseEvent) {
  const { cursor } = getComputedStyle(target);
  if (cursor !== "auto") return cursor;
  if (target.closest("a[href]")) return "pointer";
  if (isTextField(target)) return "text";
  const text = document.caretPositionFromPoint(clientX, clientY)?.offsetNode;
  return text instanceof Text && text.parentElement === target ? "text" : "default";
}
addEventListener("mousemove", reportLook, { capture: true, passive: true });

if (window === top) {
  const titles = new MutationObserver(() => report({ kind: "title" }));
  addEventListener("DOMContentLoaded", () => {
    report({ kind: "title" });
    if (document.head) {
      titles.observe(document.head, { childList: true, subtree: true, characterData: true });
    }
  });
}
