import type { RailRow } from "./chat-rail";
import type { ChatState } from "./chat-state";
import { hasOpenQuestions } from "./chat-turns";

/** How a chat stands, in the words of the rail. */
export function railRow(chat: ChatState): RailRow {
  return { id: chat.id, busy: chat.running, phase: chatPhase(chat) };
}

function chatPhase(chat: ChatState): string {
  if (chat.needsApproval) return "Waiting for approval";
  if (hasOpenQuestions(chat)) return "Waiting for user";
  if (chat.running) return "Working";
  if (chat.status === "failed" || chat.status === "interrupted") return "Failed";
  return chat.status === "completed" ? "Completed" : "";
}
