import { showDirectionControls } from "../../common/text-direction";
import { createYesNoQuestion } from "../shell/yes-no-question";

export interface GitApprovalParts {
  dialog: HTMLDialogElement;
  title: HTMLElement;
  message: HTMLElement;
  accept: HTMLButtonElement;
  cancel: HTMLButtonElement;
}

export type AskGitApproval = (
  message: string,
  labels?: { title: string; accept: string },
) => Promise<boolean>;

const POLICY_LABELS = { title: "Approve Git action?", accept: "Approve once" };

/** Asks before a change to a repository. While one question stands, a further one is declined. */
export function createGitApproval(parts: GitApprovalParts): AskGitApproval {
  const question = createYesNoQuestion(parts);
  return (message, { title, accept } = POLICY_LABELS) =>
    question.ask(() => {
      parts.title.textContent = title;
      parts.message.textContent = showDirectionControls(message);
      parts.accept.textContent = accept;
    });
}
