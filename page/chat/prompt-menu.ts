/*
 * Gives a text field a native context menu and carries out what is chosen there. The selection is
 * taken as the menu opens and handed through, because the calls in between are asynchronous. Cut
 * and paste end in `replacePromptRange`, which reports the change as an input event.
 */
import { basicContextMenuItems, bindNativeContextMenu } from "../shell/native-context-menu";
import { copyText } from "./message-actions";

type Selection = [start: number, end: number];

/** The menu of the text field. It acts on what was selected when the right button went down. */
export function bindPromptMenu(prompt: HTMLTextAreaElement): void {
  const selection = (): Selection => [prompt.selectionStart, prompt.selectionEnd];
  bindNativeContextMenu(prompt, selection, async (event, selected) => {
    // Failures are swallowed so that the field gets the focus back in any case.
    await run(event, selected).catch(() => undefined);
    prompt.focus();
  });

  async function run({ clientX, clientY }: MouseEvent, [start, end]: Selection) {
    const readText = () => vantor.clipboard.readText().catch(() => "");
    const items = basicContextMenuItems("composer", {
      hasSelection: end > start,
      canPaste: (await readText()) !== "",
      hasContent: prompt.value !== "",
    });
    const place = { x: Math.round(clientX), y: Math.round(clientY) };
    const chosen = await vantor.editor.contextMenu({ ...place, items });
    const text = prompt.value.slice(start, end);
    if (chosen === "copy") await copyText(text);
    // The text is removed only after the copy has succeeded; otherwise it would be lost.
    if (chosen === "cut" && (await copyText(text)) === "copied") {
      replacePromptRange(prompt, [start, end], "", "deleteByCut");
    }
    if (chosen === "paste") {
      // Read again, since the clipboard may have changed while the menu was open.
      const pasted = await readText();
      if (pasted !== "") replacePromptRange(prompt, [start, end], pasted, "insertFromPaste");
    }
    if (chosen === "select-all") prompt.select();
  }
}

/** As if the user had done it: whoever listens for input hears of it. */
function replacePromptRange(
  prompt: HTMLTextAreaElement,
  [start, end]: Selection,
  text: string,
  inputType: string,
) {
  const { maxLength, value } = prompt;
  // `maxLength` binds the user's typing but not `setRangeText`, so the limit is applied here. With
  // a limit of 10, 8 characters and 3 of them selected, 10 - 8 + 3 leaves room for 5. Without a
  // limit it is -1.
  const room = maxLength < 0 ? text.length : Math.max(0, maxLength - value.length + end - start);
  const data = text.slice(0, room);
  prompt.setRangeText(data, start, end, "end");
  prompt.dispatchEvent(new InputEvent("input", { inputType, data, bubbles: true }));
}
