import {
  PROJECT_ACCESS_CANCEL_CHANNEL,
  PROJECT_ACCESS_REQUEST_CHANNEL,
} from "../../bridge/channels";
import { isOneOf, isPlainObject } from "../../common/checks";
import {
  PROJECT_ACCESS_CHOICES,
  type ProjectAccessChoice,
  type ProjectAccessPrompt,
} from "../../common/project-access";
import type { Desktop, DesktopWindow } from "../../desktop/desktop";

interface ShownPrompt {
  window: DesktopWindow;
  pageId: number;
  settle(choice: ProjectAccessChoice): void;
}

export interface ProjectAccessAnswer {
  requestId: string;
  choice: ProjectAccessChoice;
}

export type AccessPrompts = ReturnType<typeof createAccessPrompts>;

/** Shows each access prompt in one window and takes its answer from the same page alone. */
export function createAccessPrompts(desktop: Pick<Desktop, "focusedWindow" | "windows">) {
  const shown = new Map<string, ShownPrompt>();

  function settle(requestId: string, choice: ProjectAccessChoice) {
    const prompt = shown.get(requestId);
    shown.delete(requestId);
    prompt?.settle(choice);
  }

  return {
    prompt(prompt: ProjectAccessPrompt): Promise<ProjectAccessChoice> {
      const window = desktop.focusedWindow() ?? desktop.windows()[0];
      if (!window || window.destroyed) return Promise.resolve("deny");
      const { requestId } = prompt;
      return new Promise((resolve) => {
        shown.set(requestId, { window, pageId: window.pageId, settle: resolve });
        window.onPageDestroyed(() => settle(requestId, "deny"));
        window.send(PROJECT_ACCESS_REQUEST_CHANNEL, prompt);
      });
    },
    cancelPrompt(requestId: string): void {
      const prompt = shown.get(requestId);
      if (prompt && prompt.window.pageId === prompt.pageId) {
        prompt.window.send(PROJECT_ACCESS_CANCEL_CHANNEL, requestId);
      }
      settle(requestId, "deny");
    },
    respond({ requestId, choice }: ProjectAccessAnswer, pageId: number): void {
      if (shown.get(requestId)?.pageId !== pageId) throw rejectedAnswer();
      settle(requestId, choice);
    },
  };
}

export function parseProjectAccessAnswer(payload: unknown): ProjectAccessAnswer {
  if (isPlainObject(payload)) {
    const { requestId, choice } = payload;
    if (typeof requestId === "string" && isOneOf(choice, PROJECT_ACCESS_CHOICES)) {
      return { requestId, choice };
    }
  }
  throw rejectedAnswer();
}

function rejectedAnswer() {
  return new Error("Rejected project access response");
}
