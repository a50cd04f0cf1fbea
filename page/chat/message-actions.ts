/*
 * Copies chat messages, from a button below a reply and from the native context menu. Both end in
 * the same copy function, which reports failure as a result instead of throwing. Both also take
 * the message as a function, so the text is read when the user copies and not when the button or
 * menu is set up.
 */
import { type CopyText, MESSAGE_COPY_FEEDBACK_MS } from "../markdown/corner-copy-button";
import { el } from "../shell/element";
import { icon } from "../shell/icons";
import { basicContextMenuItems, bindNativeContextMenu } from "../shell/native-context-menu";
import type { FilePathActions } from "./file-path-actions";

/** Every copy of the chat. Nothing to copy counts as failed. */
export const copyText: CopyText = async (text) => {
  if (text === "") return "failed";
  try {
    await vantor.clipboard.writeText(text);
    return "copied";
  } catch {
    return "failed";
  }
};

/** The row below a finished reply. */
export function messageActions(text: () => string): HTMLElement {
  const status = el("span", { role: "status", className: "text-muted" });
  const properties = { type: "button", title: "Copy message", ariaLabel: "Copy message" } as const;
  const button = el("button", { ...properties, className: "icon-button" }, icon("copy"));
  let timer: ReturnType<typeof setTimeout> | undefined;
  button.addEventListener("click", async (event) => {
    event.stopPropagation();
    const result = await copyText(text());
    status.textContent = result === "copied" ? "Copied" : "Copy failed";
    // A second click within the feedback time starts it anew; otherwise the first timer would wipe
    // the second message early.
    clearTimeout(timer);
    timer = setTimeout(() => {
      status.textContent = "";
    }, MESSAGE_COPY_FEEDBACK_MS);
  });
  return el("div", { className: "agent-message-actions" }, button, status);
}

/** Copies what was selected in the message before the right click, or all of it. */
export function bindMessageMenu(
  target: HTMLElement,
  selectionTarget: HTMLElement,
  text: () => string,
  filePaths?: FilePathActions,
): void {
  bindNativeContextMenu(
    target,
    () => selectedTextWithin(target),
    async (event, selected) => {
      // On a link to a file, its own menu is already open by now, so the message menu must not
      // follow.
      if (filePaths?.onContextMenu(event)) return;
      const state = {
        hasSelection: selected !== "",
        canPaste: false,
        hasContent: text() !== "",
      };
      const items = basicContextMenuItems("message", state);
      const place = { x: Math.round(event.clientX), y: Math.round(event.clientY) };
      const chosen = await vantor.editor.contextMenu({ ...place, items }).catch(() => undefined);
      if (chosen === "copy") await copyText(selected || text());
      if (chosen === "select-all") getSelection()?.selectAllChildren(selectionTarget);
    },
  );
}

function selectedTextWithin(element: HTMLElement): string {
  const selection = getSelection();
  // What is selected in a text field counts as well, although its range looks empty.
  if (!selection?.rangeCount) return "";
  const { startContainer, endContainer } = selection.getRangeAt(0);
  // Both ends have to lie in this message. A selection that runs on into the next one counts as
  // none, and "copy" then takes the whole message.
  const isWithin = element.contains(startContainer) && element.contains(endContainer);
  return isWithin ? selection.toString() : "";
}
