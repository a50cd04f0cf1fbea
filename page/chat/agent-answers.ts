import type { ChatState, PanelState } from "./chat-state";
import { followingAnswer, questionsIn } from "./chat-turns";
import { canSend } from "./composer-draft";
import type { AnswerOutcome } from "./question-cards";
import { buildAnswerPayload } from "./question-format";
import { hasStopped } from "./turn-course";
import type { TurnSubmission } from "./turn-submission";

/** Sends the answers to an agent's questions, as soon as the turn that asked is over. */
export function createAgentAnswers(panel: PanelState, submission: TurnSubmission) {
  const inFlight = new Set<ChatState>();
  /** Replies whose questions were answered by themselves, for as long as the window is open. */
  const answered = new Set<string>();
  const waiting = new Map<ChatState, () => void>();

  const sendAnswer = (payload: string) => send(payload, panel.current?.course.begun);

  /**
   * Nothing is sent once another turn has begun: what was asked before it is no longer waited for. An
   * answer that nobody gave keeps the mode of the turn that asked: the present one was chosen for
   * something else.
   */
  async function send(
    payload: string,
    begun: number | undefined,
    isAutomatic = false,
  ): Promise<AnswerOutcome> {
    const { current: chat } = panel;
    if (!chat || inFlight.has(chat) || !canSend(panel, payload)) return "skipped";
    inFlight.add(chat);
    try {
      if (!hasStopped(chat.course)) await new Promise<void>((resume) => waiting.set(chat, resume));
      // Messages go to the chat that was opened last, which may be one in another window.
      const status = await vantor.agent.status().catch(() => undefined);
      if (chat !== panel.current || chat.id !== status?.conversationId) return "skipped";
      if (chat.course.begun !== begun || !canSend(panel, payload)) return "skipped";
      const mode = isAutomatic ? (status.mode ?? "ask") : panel.mode;
      return await submission.deliver(chat, { mode, text: payload }, () =>
        vantor.agent.send({ mode, text: payload }),
      );
    } finally {
      inFlight.delete(chat);
    }
  }

  /** Questions with one possible answer each need no user, the first time. */
  async function answerByItself(chat: ChatState) {
    const last = chat.turns.at(-1);
    const set = last && questionsIn(chat, last);
    if (!last || !set || set.questions.length > 0 || followingAnswer(chat, last)) return;
    const key = `${chat.id}\n${last.output}`;
    // A turn that failed or that the user has stopped is not to be taken up again.
    if (answered.has(key) || chat.course.status !== "completed") return;
    const payload = buildAnswerPayload(set, new Map());
    if (!canSend(panel, payload)) return;
    answered.add(key);
    // Every window that shows the chat comes here at the same time, and one answer is enough.
    const { begun } = chat.course;
    const outcome = await navigator.locks.request(chat.id, { ifAvailable: true }, async (lock) =>
      lock ? send(payload, begun, true) : "skipped",
    );
    if (outcome !== "skipped") return;
    // The user works in another window.
    window.addEventListener("focus", () => answered.delete(key), { once: true });
  }

  return {
    sendAnswer,
    /** After anything has changed. */
    check() {
      for (const [chat, resume] of waiting) {
        if (!hasStopped(chat.course)) continue;
        waiting.delete(chat);
        resume();
      }
      const { current } = panel;
      if (!current || inFlight.has(current)) return;
      if (hasStopped(current.course)) void answerByItself(current);
    },
  };
}
