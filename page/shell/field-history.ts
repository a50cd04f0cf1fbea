type Step = "undo" | "redo";
type Field = HTMLInputElement | HTMLTextAreaElement;

/** Far more than the browser remembers. */
const MAX_STEPS = 2000;

const STEPS: Partial<Record<string, Step>> = { historyUndo: "undo", historyRedo: "redo" };
const OPPOSITE = { undo: "redo", redo: "undo" };
const TYPED = ["[contenteditable=true]", "input:not([readonly])", "textarea:not([readonly])"];
/** Has no undo: whoever sits down at the window later could bring back what was typed. */
export const SECRET_FIELD = "input[type=password]";
/** Nobody undoes there. What is typed into a terminal or a web page only passes through. */
const WITHOUT_HISTORY = `${SECRET_FIELD}, .xterm-helper-textarea, [data-view-over]`;

/** Where nothing is left to take, until somebody types: to find that out again takes long. */
let inVain: { field: Field; step: Step } | undefined;

/**
 * The browser keeps one history for the whole page. Left alone it takes away what was typed elsewhere
 * when nothing is left where the keyboard is, and leads the keyboard there.
 */
export function bindFieldHistory(): void {
  let droppedOn: EventTarget | null = null;
  let isMoved = false;
  const onDrop = ({ target }: DragEvent) => {
    droppedOn = target;
    isMoved = false;
  };
  const onBeforeInput = (event: InputEvent) => {
    const { inputType, target, data } = event;
    // To the browser a drop belongs to the place that had the keyboard before, which would undo it, or
    // the half of it. So text is moved only within one place, and otherwise copied as if pasted.
    if (inputType === "deleteByDrag") {
      isMoved = (target as Node).contains(droppedOn as Node);
      if (!isMoved) event.preventDefault();
    } else if (inputType === "insertFromDrop" && !isMoved && isField(target) && data) {
      event.preventDefault();
      insertText(target, data);
    }
    const step = STEPS[inputType];
    const isSecret = target instanceof Element && target.matches(SECRET_FIELD);
    if (!step || (target === document.activeElement && !isSecret)) return;
    event.preventDefault();
    event.stopPropagation();
    // What another field could take back stays there. On the way forward may lie what was passed over.
    const staysThere =
      isField(target) && target.checkVisibility() && !target.closest(WITHOUT_HISTORY);
    if (step === "redo" || !staysThere) stepInFieldHistory(step);
  };
  window.addEventListener("drop", onDrop, { capture: true });
  window.addEventListener("beforeinput", onBeforeInput, { capture: true });
  const onInput = () => {
    inVain = undefined;
  };
  window.addEventListener("input", onInput, { capture: true });
}

/**
 * Undo or redo in the field that has the keyboard. What was typed elsewhere, above all in the editors,
 * which have a history of their own, is passed over: a step counts as taken, and changes nothing, while
 * its text can't be edited.
 */
export function stepInFieldHistory(step: Step): void {
  const field = document.activeElement;
  if (!isField(field) || field.matches(SECRET_FIELD)) return;
  if (inVain?.field === field && inVain.step === step) return;
  const before = { selectionStart: field.selectionStart, selectionEnd: field.selectionEnd };
  const all = [...document.querySelectorAll<HTMLElement>(TYPED.join())];
  const others = all.filter((each) => each !== field);
  let isDone = false;
  const onInput = (event: Event) => {
    if (event.target === field) isDone = true;
    // Nothing has changed there, and a panel that is hidden would fit the field to no size at all.
    else event.stopImmediatePropagation();
  };
  window.addEventListener("input", onInput, { capture: true });
  for (const each of others) setEditable(each, false);
  let passed = 0;
  for (; passed < MAX_STEPS && !isDone && document.queryCommandEnabled(step); passed++) {
    document.execCommand(step);
  }
  if (!isDone) {
    // Whoever typed all that can still take it back.
    for (; passed > 0; passed--) document.execCommand(OPPOSITE[step]);
    inVain = { field, step };
  }
  for (const each of others) setEditable(each, true);
  window.removeEventListener("input", onInput, { capture: true });
  // The caret may have gone with what was passed over, and nothing could be typed.
  const { selectionStart, selectionEnd } = isDone ? field : before;
  if (selectionStart !== null) field.setSelectionRange(selectionStart, selectionEnd);
}

/** A field whose type has changed begins a new history, so that nothing brings back what stood there. */
export function emptySecret(field: HTMLInputElement) {
  field.value = "";
  field.type = "text";
  field.type = "password";
}

/** Can be undone. As plain text the browser would take seconds for a few thousand lines. */
export function insertText(field: Field, text: string) {
  const html = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const { selectionEnd, value } = field;
  document.execCommand("insertHTML", false, html);
  if (selectionEnd === null) return;
  // The browser leaves the caret before a line break that ends the field.
  const caret = field.value.length - (value.length - selectionEnd);
  field.setSelectionRange(caret, caret);
}

function isField(element: unknown): element is Field {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

function setEditable(element: HTMLElement, isEditable: boolean) {
  if (isField(element)) element.readOnly = !isEditable;
  else element.contentEditable = String(isEditable);
}
