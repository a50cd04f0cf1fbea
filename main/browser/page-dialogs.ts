import type { EmbeddedView, ViewQuestion } from "../../desktop/embedded-views";

interface DialogDecision {
  accept: boolean;
  /** For a prompt; its own text when left out. */
  text?: string;
}

/** A decision in advance is meant for what follows at once. */
const DECISION_MS = 15_000;

export type PageDialogs = ReturnType<typeof createPageDialogs>;

/**
 * What a tab's page asks while it stands still. The user answers in the view, or an agent does: here
 * and now, or in advance.
 */
export function createPageDialogs(view: Pick<EmbeddedView, "on">) {
  let open: ViewQuestion | undefined;
  let advance: (DialogDecision & { expiresMs: number }) | undefined;
  const waiting = new Set<(question: ViewQuestion) => void>();

  function takeAdvance() {
    const decision = advance;
    advance = undefined;
    return decision && performance.now() < decision.expiresMs ? decision : undefined;
  }

  view.on((event) => {
    if (event.kind === "crashed") open = undefined;
    if (event.kind !== "question") return;
    const { question } = event;
    const decision = takeAdvance();
    if (decision) return question.answer(decision.accept, decision.text);
    open = question;
    void question.answered.then(() => {
      if (open === question) open = undefined;
    });
    for (const tell of waiting) tell(question);
  });

  return {
    /** The one that is waiting for an answer now. */
    open: () => open,
    /** Answers the open dialog, or else the next one. */
    decide(decision: DialogDecision): void {
      if (open) open.answer(decision.accept, decision.text);
      else advance = { ...decision, expiresMs: performance.now() + DECISION_MS };
    },
    /** Who decides for one operation calls this when that has ended. */
    withdraw(): void {
      advance = undefined;
    },
    /** Calls back when a dialog opens that nobody has decided. Returns the way to stop. */
    onOpen(tell: (question: ViewQuestion) => void): () => void {
      waiting.add(tell);
      return () => void waiting.delete(tell);
    },
  };
}
