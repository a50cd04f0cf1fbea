/*
 * Asks the user to approve a Git action in a dialog and resolves to the answer. The texts are
 * filled in by the callback given to the shared yes-no question.
 */
import { showDirectionControls } from "../../common/text-direction";
import { elements } from "../shell/elements";
import { createYesNoQuestion } from "../shell/yes-no-question";

export type AskGitApproval = (
  message: string,
  labels?: { title: string; accept: string },
) => Promise<boolean>;

const POLICY_LABELS = { title: "Approve Git action?", accept: "Approve once" };

/** Asks before a change to a repository. While one question stands, a further one is declined. */
export function createGitApproval(): AskGitApproval {
  const parts = elements({
    title: "#git-approval-title",
    message: "#git-approval-message",
    accept: "button#git-approval-accept",
  });
  const question = createYesNoQuestion("git-approval");
  return (message, { title, accept } = POLICY_LABELS) =>
    question.ask(() => {
      parts.title.textContent = title;
      // Paths in the message could hold invisible direction characters that reorder what is read,
      // so these are made visible.
      parts.message.textContent = showDirectionControls(message);
      parts.accept.textContent = accept;
    });
}
