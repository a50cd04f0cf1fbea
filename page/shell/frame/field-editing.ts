import { insertText, SECRET_FIELD, stepInFieldHistory } from "../field-history";

const NOT_TYPED = ["checkbox", "radio", "range", "color", "file"];
const TEXT_FIELDS = `textarea, input:not(${NOT_TYPED.map((type) => `[type=${type}]`).join()})`;

type Field = HTMLInputElement | HTMLTextAreaElement;

/** What the Edit menu does where text is typed or selected outside the editors. */
export interface FieldEditing {
  /** By action, and only those that are possible now. */
  enabled: Partial<Record<string, boolean>>;
  /** The field has the keyboard again. */
  run(action: string): unknown;
}

/** Nothing for the text of an editor, and where neither text is typed nor any is selected. */
export function fieldEditing(element: Element | null | undefined): FieldEditing | undefined {
  if (element?.matches(".xterm-helper-textarea")) return terminalEditing(element as Field);
  if (element?.matches(TEXT_FIELDS)) return textEditing(element as Field);
  const selection = getSelection();
  const isInEditor = selection?.anchorNode?.parentElement?.closest(".cm-editor") != null;
  if (!selection || selection.isCollapsed || isInEditor) return undefined;
  return { enabled: { copy: true }, run: () => document.execCommand("copy") };
}

function textEditing(field: Field): FieldEditing {
  const { selectionStart, selectionEnd, readOnly, value } = field;
  // Fields for numbers don't tell what is selected.
  const hasSelection = selectionStart === null || selectionStart !== selectionEnd;
  const isSecret = field.matches(SECRET_FIELD);
  const canCopy = hasSelection && !isSecret;
  // What is typed into a web page only passes through its field.
  const hasHistory = !readOnly && !isSecret && !field.closest("[data-view-over]");
  return {
    enabled: {
      undo: hasHistory && document.queryCommandEnabled("undo"),
      redo: hasHistory && document.queryCommandEnabled("redo"),
      cut: !readOnly && canCopy,
      copy: canCopy,
      paste: !readOnly,
      "paste-plain": !readOnly,
      delete: !readOnly && hasSelection,
      "select-all": value !== "",
    },
    run(action) {
      if (action === "undo" || action === "redo") stepInFieldHistory(action);
      else if (action === "select-all") field.select();
      else if (action.startsWith("paste")) return paste(field, action === "paste");
      else document.execCommand(action);
      return undefined;
    },
  };
}

/** What is selected there, the terminal alone knows. */
function terminalEditing(field: Field): FieldEditing {
  const copied = new DataTransfer();
  tell(field, "copy", copied);
  const selected = copied.getData("text/plain");
  return {
    enabled: { copy: selected !== "", paste: true, "paste-plain": true },
    run: (action) =>
      action === "copy"
        ? vantor.clipboard.writeText(selected).catch(() => undefined)
        : paste(field, false),
  };
}

/** As the browser would: the field may take it in its own way, as the message box takes pictures. */
async function paste(field: Field, withPictures: boolean) {
  const data = await readClipboard(withPictures).catch(() => undefined);
  if (!data?.types.length || document.activeElement !== field) return;
  if (tell(field, "paste", data)) insertText(field, data.getData("text/plain"));
}

async function readClipboard(withPictures: boolean): Promise<DataTransfer> {
  const data = new DataTransfer();
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const content = await item.getType(type);
      if (type === "text/plain") data.setData(type, await content.text());
      else if (withPictures && type.startsWith("image/")) {
        data.items.add(new File([content], "", { type }));
      }
    }
  }
  return data;
}

function tell(field: Field, type: "copy" | "paste", clipboardData: DataTransfer) {
  return field.dispatchEvent(
    new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }),
  );
}
