/*
 * Builds one object for each document, kept in a global, that lists the visible elements of a page
 * and acts on them. A snapshot walks the document and its open shadow roots, gives the elements it
 * lists references such as el_1, and describes them with secret values left out. Later calls pass
 * a reference back, which is looked up in tables that the object's methods share; an element that
 * has left the document no longer resolves. So a snapshot has to come before naming or acting.
 * Actions answer with an empty string or an error code.
 */
import type {} from "../../../desktop/in-page/tab-guard";
import type { ElementAction, FrameSnapshot, PageElement } from "./page-elements";

/*
 * What agents see of a page and do to it. This runs beside the tab's guard, in a world which the page
 * neither sees nor changes, once in each document.
 */

const MAX_ELEMENTS = 500;
/**
 * Without an argument, join puts a comma between the parts, which makes them one selector list.
 */
const CANDIDATES = [
  "a, button, input, textarea, select, label, summary, h1, h2, h3, p, dialog",
  "[role], [contenteditable], [tabindex], [aria-modal=true]",
].join();
/**
 * Matches anywhere in a name, and one character may stand between api and key: apikey, api-key and
 * api_key all count.
 */
const SENSITIVE = /token|secret|pass|api.?key|credential|session|auth/i;
const passwords = globalThis.vantorPasswords ?? new WeakSet();
const NATIVE = ["A", "BUTTON", "INPUT", "TEXTAREA", "SELECT", "SUMMARY"];

type Field = HTMLInputElement & HTMLTextAreaElement & HTMLSelectElement;

function createHands() {
  /** An element keeps its reference as long as the document lives. */
  const references = new WeakMap<Element, string>();
  // Weak, so that this table doesn't keep removed elements in memory.
  const elements = new Map<string, WeakRef<Element>>();
  let next = 1;

  function referenceOf(element: Element) {
    const known = references.get(element);
    if (known !== undefined) return known;
    const reference = `el_${next}`;
    next += 1;
    references.set(element, reference);
    elements.set(reference, new WeakRef(element));
    return reference;
  }

  // Gives nothing for an unknown reference or a detached element. One that the page takes out and
  // puts back resolves again under its old reference.
  function find(reference: string): Element | undefined {
    const element = elements.get(reference)?.deref();
    return element?.isConnected ? element : undefined;
  }

  return {
    find,
    /** A frame without an address of its own has an origin too. */
    origin: () => globalThis.origin,
    /** Of the document that gets the keys; empty for one of another site, whose name can't be seen. */
    keyboardOrigin(): string {
      let page: Document | null = document;
      while (page) {
        const active = activeIn(page);
        if (!active?.matches("iframe, frame")) return globalThis.origin;
        // Null for a frame of another site, which ends the loop and leads to the empty answer.
        page = (active as HTMLIFrameElement).contentDocument;
      }
      return "";
    },
    snapshot(): FrameSnapshot {
      const nodes: PageElement[] = [];
      for (const element of candidatesIn(document)) {
        nodes.push({ ref: referenceOf(element), ...describe(element) });
        // The candidates come from a generator, so stopping here also spares the rest of the walk.
        if (nodes.length === MAX_ELEMENTS) break;
      }
      const viewport = { width: innerWidth, height: innerHeight, scrollX, scrollY };
      return { title: document.title, url: location.href, viewport, nodes };
    },
    /** For the user, who decides about it. What stands in a field is nobody's business. */
    nameOf(reference: string): string {
      const element = find(reference);
      if (!element) return "";
      const label = element.getAttribute("aria-label")?.trim() || labelOf(element);
      const inscription = inscriptionOf(element);
      // A sign alone, such as "×", says less than its tooltip.
      const isText = /[\p{L}\p{N}]/u.test(inscription);
      const tooltip = element.getAttribute("title")?.trim();
      // With the title "Close", a button marked "×" is called Close; without a title it is "×"
      // after all.
      return label || (isText && inscription) || tooltip || inscription;
    },
    /** Answers why it could not be done, or nothing. */
    act(action: ElementAction, reference: string, value: string): string {
      const element = find(reference);
      return element ? perform(element, action, value) : "stale_target";
    },
  };
}

function activeIn(root: Document | ShadowRoot): Element | null {
  const { activeElement } = root;
  // A root names only the shadow host as active, so this goes inward as long as the host's own
  // root has an active element.
  return activeElement?.shadowRoot?.activeElement
    ? activeIn(activeElement.shadowRoot)
    : activeElement;
}

function* candidatesIn(root: Document | ShadowRoot): Generator<Element> {
  for (const element of root.querySelectorAll(CANDIDATES)) if (isVisible(element)) yield element;
  // A selector doesn't reach into shadow roots, and many kinds of element can host one, so all are
  // looked at. What is inside comes after the matches of the root around it, not in page order.
  for (const element of root.querySelectorAll("*")) {
    if (element.shadowRoot) yield* candidatesIn(element.shadowRoot);
  }
}

/**
 * Elements scrolled out of sight count as visible, since only size and style are asked.
 */
function isVisible(element: Element) {
  const { width, height } = element.getBoundingClientRect();
  if (width <= 0 || height <= 0) return false;
  const { visibility, display } = getComputedStyle(element);
  // A hidden element keeps its size under visibility, so the box alone doesn't tell.
  return visibility !== "hidden" && display !== "none";
}

function describe(element: Element): Omit<PageElement, "ref"> {
  // The cast promises properties that many elements lack, hence the checks on type and for true
  // below. A list item's value, for one, is a number.
  const field = element as Field;
  const isSecret = isSensitive(element);
  const value = typeof field.value === "string" ? field.value : "";
  return {
    tag: element.tagName.toLowerCase(),
    role: element.getAttribute("role") ?? "",
    type: typeOf(element),
    name: nameOf(element).slice(0, 300),
    // A text area's text is what stands in it.
    text: isSecret ? "" : textOf(element).slice(0, 500),
    value: isSecret ? "[REDACTED]" : value.slice(0, 300),
    checked: field.checked === true,
    disabled: field.disabled === true,
    contentEditable: isEditable(element),
    inDialog: element.closest("dialog, [role=dialog], [aria-modal=true]") !== null,
    ...(element instanceof HTMLSelectElement && {
      options: [...element.options].slice(0, 40).map((option) => ({
        label: (option.label || option.text).slice(0, 120),
        value: isSecret ? "" : option.value.slice(0, 120),
      })),
    }),
  };
}

function isSensitive(element: Element) {
  // Remembered, because a page may turn the field into plain text to show the password; it stays
  // secret then.
  if (typeOf(element) === "password") passwords.add(element);
  if (passwords.has(element)) return true;
  const names = ["name", "id", "autocomplete"].map((name) => element.getAttribute(name) ?? "");
  return SENSITIVE.test(names.join(" "));
}

function typeOf(element: Element) {
  // The property fills in where the attribute is missing: a bare button gives "submit", a bare
  // input "text".
  const type = element.getAttribute("type") ?? (element as Field).type;
  return typeof type === "string" ? type.toLowerCase() : "";
}

function nameOf(element: Element): string {
  const name = element.getAttribute("aria-label") || element.getAttribute("title");
  return (name || labelOf(element)).trim();
}

function labelOf(element: Element): string {
  const label = (element as Field).labels?.[0];
  return label ? textOf(label) : "";
}

// biome-ignore lint/performance/useDomNodeTextContent: agents see what the user sees
const textOf = (element: Element) => ((element as HTMLElement).innerText ?? "").trim();

/** What the user reads on it, unless somebody has entered it. */
function inscriptionOf(element: Element): string {
  if (element.matches("input:is([type=button],[type=submit],[type=reset],[type=image])")) {
    const { value, alt, title, type } = element as HTMLInputElement;
    // A submit button without a value, alt or title is thus called "submit".
    return value || alt || title || type;
  }
  const isEntered = element.matches("input, textarea, select") || isEditable(element);
  return isEntered ? "" : textOf(element);
}

const isField = (element: Element) => typeof (element as Field).value === "string";
/**
 * Inherited from the elements around it, so a paragraph inside an editor is editable too.
 */
const isEditable = (element: Element) => (element as HTMLElement).isContentEditable === true;

function perform(element: Element, action: ElementAction, value: string): string {
  const html = element as HTMLElement;
  switch (action) {
    case "click":
    case "hover":
      point(html, action);
      return "";
    case "focus":
      html.focus();
      return "";
    case "scroll":
      element.scrollIntoView({ block: "center", inline: "nearest" });
      return "";
    case "submit":
      return submit(element);
    case "files":
      // Only checks that the target is a file field; no files are set here.
      return element.tagName === "INPUT" && typeOf(element) === "file" ? "" : "invalid_target";
    case "select":
      return select(element, value);
    case "fill":
      return element.tagName === "SELECT" ? select(element, value) : fill(element, value);
  }
}

/** Pages that build their own buttons listen to what comes before a click. */
function point(element: HTMLElement, action: "click" | "hover") {
  const { left, top, width, height } = element.getBoundingClientRect();
  // The middle of the element in the viewport: left 100 and width 40 give 120.
  const place = { clientX: left + width / 2, clientY: top + height / 2, button: 0 };
  // Bubbling reaches listeners further up the page, and composed lets the events leave a shadow
  // root.
  const options = { bubbles: true, cancelable: true, composed: true, ...place };
  const send = (...types: string[]) => {
    for (const type of types) {
      const Kind = type.startsWith("pointer") ? PointerEvent : MouseEvent;
      element.dispatchEvent(new Kind(type, options));
    }
  };
  const isNative = NATIVE.includes(element.tagName);
  // A click on a native control skips all of this and goes straight to its own click; other
  // elements get the moves, the press and the release first.
  if (action === "hover" || !isNative) {
    send("pointerover", "pointermove", "mouseover", "mousemove");
  }
  if (action === "hover") return;
  if (!isNative) send("pointerdown", "mousedown", "pointerup", "mouseup");
  // Drawings have no click of their own.
  if (typeof element.click === "function") element.click();
  else send("click");
}

function submit(element: Element): string {
  const form = element.closest("form");
  if (!form) return "invalid_target";
  // Runs the form's validation and its submit event, which submit() would pass over. The empty
  // answer therefore means asked, not sent.
  form.requestSubmit();
  return "";
}

function select(element: Element, value: string): string {
  if (!(element instanceof HTMLSelectElement)) return "invalid_target";
  const plain = (text: string) => text.trim().toLowerCase();
  // The first option that fits in either way wins: " germany " finds the one with value DE and
  // label Germany. A value must match exactly, a label only apart from case and outer spaces.
  const option = [...element.options].find(
    (each) => each.value === value || [each.label, each.text].map(plain).includes(plain(value)),
  );
  if (!option) return "invalid_target";
  setValue(element, option.value);
  return "";
}

function fill(element: Element, value: string): string {
  if (element instanceof HTMLInputElement && ["checkbox", "radio"].includes(element.type)) {
    // Whatever isn't one of these words means checked, even an empty value.
    const isWanted = !/^(?:0|false|off|no|unchecked)$/i.test(value);
    // A click toggles, so it is made only when the state differs; unlike setting the property, it
    // lets the page's listeners run.
    if (element.checked !== isWanted) element.click();
    return "";
  }
  if (isEditable(element)) {
    (element as HTMLElement).focus();
    // Replaces everything inside, formatting included, and fires no event, so the next line sends
    // one.
    element.textContent = value;
    element.dispatchEvent(new InputEvent("input", { bubbles: true }));
    return "";
  }
  if (!isField(element)) return "invalid_target";
  setValue(element, value);
  return "";
}

/** By the element's own setter: frameworks put another in its place and compare. */
function setValue(element: Element, value: string) {
  const own = Object.getPrototypeOf(element);
  // Starting at the prototype passes over a property set on the element itself. The second step up
  // serves elements whose class extends a built-in one.
  const setter = [own, Object.getPrototypeOf(own)]
    .map((type) => Object.getOwnPropertyDescriptor(type, "value")?.set)
    .find(Boolean);
  if (setter) setter.call(element, value);
  else (element as Field).value = value;
  // Setting a value from a script fires neither event; they go out in the order that a user's edit
  // has.
  for (const type of ["input", "change"]) element.dispatchEvent(new Event(type, { bubbles: true }));
}

type AgentHands = ReturnType<typeof createHands>;

declare global {
  // Only var adds a property to the type of globalThis; let and const don't.
  var __vantorAgent: AgentHands | undefined;
}

// The script is evaluated again before each call, so an existing object must stay: a new one would
// lose all references and count from el_1 again.
globalThis.__vantorAgent ??= createHands();
