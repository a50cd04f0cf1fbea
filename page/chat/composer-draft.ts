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

/** Takes out what went with a message. What the user has written since then stays. */
export function clearComposer(panel: PanelState, chat: ChatState, submitted: Submitted): void {
  if (chat !== panel.current) return;
  if (panel.draft === submitted.draft) panel.draft = "";
  const ids = ({ attachments }: Pick<Submitted, "attachments">) =>
    attachments.map(({ id }) => id).join();
  if (ids(panel) === ids(submitted)) panel.attachments = [];
}

/** Puts a message back that did not get through, as soon as there is room for it. */
export function returnToComposer(panel: PanelState, chat: ChatState, submitted?: Submitted): void {
  chat.returned = submitted ?? chat.returned;
  const { returned } = chat;
  if (!returned || chat !== panel.current) return;
  if (panel.attachments.length === 0) panel.attachments = returned.attachments;
  if (panel.draft !== "") return;
  panel.draft = returned.draft;
  chat.returned = null;
}
