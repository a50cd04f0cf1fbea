/*
 * Reduces a chat's state to the id, busy flag and phase text that the rail compares and
 * classifies.
 */
import type { RailRow } from "./chat-rail";
import type { ChatState } from "./chat-state";
import { hasOpenQuestions } from "./chat-turns";
import { runs } from "./turn-course";

/** How a chat stands, in the words of the rail. */
export function railRow(chat: ChatState): RailRow {
  return { id: chat.id, busy: runs(chat.course), phase: chatPhase(chat) };
}

/**
 * Waiting for the user is tested before running, so that a running chat with an open approval is
 * marked for attention, not as working.
 */
function chatPhase(chat: ChatState): string {
  if (chat.needsApproval) return "Waiting for approval";
  if (hasOpenQuestions(chat)) return "Waiting for user";
  if (runs(chat.course)) return "Working";
  const { status } = chat.course;
  if (status === "failed" || status === "interrupted") return "Failed";
  return status === "completed" ? "Completed" : "";
}
