import type { Terminal } from "@xterm/xterm";

/**
 * Has the emulator write down what programs say while a screen reader runs. Much output takes twice as
 * long with it.
 */
export async function bindScreenReader(terminal: Terminal): Promise<void> {
  const isReadOut = await vantor.terminal.isReadOut().catch(() => false);
  if (!isReadOut) return;
  terminal.options.screenReaderMode = true;
  // Then it leaves out what comes from no key, such as an emoji.
  let isFromKey = false;
  terminal.attachCustomKeyEventHandler(({ type }) => {
    isFromKey = type !== "keyup";
    return true;
  });
  terminal.textarea?.addEventListener("input", (event) => {
    const { data, inputType } = event as InputEvent;
    if (data && inputType === "insertText" && !isFromKey) terminal.input(data);
  });
}
