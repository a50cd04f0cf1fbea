import type { Desktop, DesktopWindow } from "../../desktop/desktop";

interface OpenQuestion<Answer> {
  window: DesktopWindow;
  pageId: number;
  settle(answer: Answer): void;
}

/**
 * Questions that the page of one window puts to the user. Only that page may answer; one that is
 * gone, or no window at all, counts as `unanswered`.
 */
export function createPageQuestions<Answer>(
  desktop: Pick<Desktop, "focusedWindow" | "windows">,
  unanswered: Answer,
) {
  const open = new Map<string, OpenQuestion<Answer>>();

  function settle(id: string, answer: Answer) {
    const question = open.get(id);
    open.delete(id);
    question?.settle(answer);
  }

  return {
    ask(id: string, put: (window: DesktopWindow) => unknown): Promise<Answer> {
      const window = desktop.focusedWindow() ?? desktop.windows()[0];
      if (!window || window.destroyed) return Promise.resolve(unanswered);
      return new Promise((resolve) => {
        open.set(id, { window, pageId: window.pageId, settle: resolve });
        window.onPageDestroyed(() => settle(id, unanswered));
        put(window);
      });
    },
    /** `withdraw` is called while the page that shows the question is still there. */
    cancel(id: string, withdraw: (window: DesktopWindow) => unknown): void {
      const question = open.get(id);
      if (question && question.window.pageId === question.pageId) withdraw(question.window);
      settle(id, unanswered);
    },
    /** False for a page that was not asked. */
    answer(id: string, answer: Answer, pageId: number): boolean {
      const isAsked = open.get(id)?.pageId === pageId;
      if (isAsked) settle(id, answer);
      return isAsked;
    },
  };
}
