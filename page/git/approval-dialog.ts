import { showDirectionControls } from "../../common/text-direction";
import { createModalQuestion } from "../shell/modal-question";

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
  const question = createModalQuestion<boolean>(parts.dialog);
  parts.accept.addEventListener("click", () => question.close(true));
  parts.cancel.addEventListener("click", () => question.close(false));

  return async (message, { title, accept } = POLICY_LABELS) => {
    const answer = await question.ask(() => {
      parts.title.textContent = title;
      parts.message.textContent = showDirectionControls(message);
      parts.accept.textContent = accept;
    });
    return answer ?? false;
  };
}
