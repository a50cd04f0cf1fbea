import { MAX_PROMPT_LENGTH } from "../../common/agent-status";
import type { ChatState, PanelState, Submitted } from "./chat-state";

/** Whether the text could go out now, as a message or as an answer. */
export function canSend(panel: PanelState, text: string): boolean {
  const { provider, opening, attachments } = panel;
  const hasContent = text !== "" || attachments.length > 0;
  const isFit = text.length <= MAX_PROMPT_LENGTH && !text.includes("\0");
  // While another chat is being opened, nobody knows which of the two would get it.
  return provider === "ready" && opening === 0 && hasContent && isFit;
}

/** Takes out what goes with a message. What the user has written since then stays. */
export function clearComposer(panel: PanelState, chat: ChatState, submitted: Submitted): void {
  chat.returned = chat.returned.filter((each) => each !== submitted);
  if (chat !== panel.current) return;
  if (panel.draft === submitted.draft) panel.draft = "";
  const ids = ({ attachments }: Pick<Submitted, "attachments">) =>
    attachments.map(({ id }) => id).join();
  if (ids(panel) === ids(submitted)) panel.attachments = [];
}

/** Takes a message back that did not get through. */
export function returnToComposer(panel: PanelState, chat: ChatState, submitted: Submitted): void {
  if (submitted.draft !== "") chat.returned.push(submitted);
  if (chat === panel.current) {
    const known = new Set(panel.attachments.map(({ id }) => id));
    const others = submitted.attachments.filter(({ id }) => !known.has(id));
    panel.attachments = [...panel.attachments, ...others];
  }
  fillComposer(panel);
}

/** Texts that came back wait until there is room for them, one after the other. */
export function fillComposer(panel: PanelState): void {
  if (panel.draft === "") panel.draft = panel.current?.returned.shift()?.draft ?? "";
}
