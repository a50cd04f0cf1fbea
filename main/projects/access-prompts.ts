/*
 * Asks a page whether a project may be accessed and brings the choice back to the caller. `prompt`
 * sends the question and returns a promise, `respond` passes the page's answer to the shared
 * question keeper, and `cancelPrompt` tells the window to drop it. The request id ties the three
 * together. A malformed answer and one that the keeper doesn't accept fail with the same error.
 */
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
import type { Desktop } from "../../desktop/desktop";
import { createPageQuestions } from "../core/page-questions";

interface ProjectAccessAnswer {
  requestId: string;
  choice: ProjectAccessChoice;
}

export type AccessPrompts = ReturnType<typeof createAccessPrompts>;

/** Shows each access prompt in one window and takes its answer from the same page alone. */
export function createAccessPrompts(desktop: Pick<Desktop, "focusedWindow" | "windows">) {
  const questions = createPageQuestions<ProjectAccessChoice>(desktop, "deny");
  return {
    prompt: (prompt: ProjectAccessPrompt): Promise<ProjectAccessChoice> =>
      questions.ask(prompt.requestId, (window) =>
        window.send(PROJECT_ACCESS_REQUEST_CHANNEL, prompt),
      ),
    cancelPrompt: (requestId: string): void =>
      questions.cancel(requestId, (window) =>
        window.send(PROJECT_ACCESS_CANCEL_CHANNEL, requestId),
      ),
    respond({ requestId, choice }: ProjectAccessAnswer, pageId: number): void {
      // `pageId` goes along so that the keeper can compare it with the page that was asked. False
      // means that the answer was not taken.
      if (!questions.answer(requestId, choice, pageId)) throw rejectedAnswer();
    },
  };
}

export function parseProjectAccessAnswer(payload: unknown): ProjectAccessAnswer {
  if (isPlainObject(payload)) {
    const { requestId, choice } = payload;
    // The choice must be one of the listed texts; anything else falls through to the error below.
    if (typeof requestId === "string" && isOneOf(choice, PROJECT_ACCESS_CHOICES)) {
      return { requestId, choice };
    }
  }
  throw rejectedAnswer();
}

function rejectedAnswer() {
  return new Error("Rejected project access response");
}
