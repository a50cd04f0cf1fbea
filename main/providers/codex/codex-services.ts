/*
 * Connects the ChatGPT and OpenAI API sessions with the rest of the app: the path of Codex, the
 * keyring, status changes and the user's consent to file changes. Both get the same `codex`
 * members, so consent works alike for them. Other services are reached through `later()` only when
 * a callback or a lazy session runs, so they needn't be ready when this function is called.
 */
import { relative } from "node:path";
import { type Lazy, lazy } from "../../../common/lazy";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import type { ApprovalRequest } from "../../security/approval-broker";
import { approvalArguments, approvalPreview, approvalText } from "../../security/approval-text";
import type { ReadyServices, Services } from "../../services";
import { type ChatGptSession, createChatGptSession } from "./chatgpt-session";
import { createOpenAiApiSession, type OpenAiApiSession } from "./openai-api";

const APPROVAL_MS = 10 * 60 * 1000;

/** The providers whose turns Codex runs. */
export function createCodexServices(
  { desktop, userDataRoot }: ReadyServices,
  later: () => Services,
): { requireChatGpt: Lazy<ChatGptSession>; requireOpenAiApi: Lazy<OpenAiApiSession> } {
  const approveUnnamedChange = (turn: ProviderTurn) =>
    askUser(
      turn,
      "filesystem.write",
      approvalText("Codex wants to change files, but does not say which."),
    );

  /** As the policy says for every tool that deletes. */
  async function approveDeletion(turn: ProviderTurn, paths: readonly string[]): Promise<boolean> {
    // Read anew for each deletion, so a changed policy counts from the next one on.
    const decision = await later().requireSecurity().decision("filesystem.delete");
    // Only "ask" leads to a question; of the other decisions, "allow" alone lets the deletion
    // through.
    if (decision !== "ask") return decision === "allow";
    // In `/w`, `/w/a.txt` is shown as `a.txt`. The folder itself would give an empty text, so its
    // full path is shown.
    const names = paths.map((path) => relative(turn.cwd, path) || path);
    return askUser(turn, "filesystem.delete", {
      preview: approvalPreview(`Delete ${names.join(", ")}`),
      arguments: approvalArguments({ action: "Delete files", files: paths }),
    });
  }

  async function askUser(
    { conversationId, signal }: ProviderTurn,
    action: string,
    shown: Pick<ApprovalRequest, "preview" | "arguments">,
  ): Promise<boolean> {
    const outcome = await later().approvals.request(
      {
        // Without a job the answer can't count for more than this change.
        jobId: "",
        conversationId,
        connection: "workspace",
        capability: action,
        actionClass: action,
        ...shown,
      },
      APPROVAL_MS,
      signal,
      false,
    );
    // Any other outcome counts as a no.
    return outcome === "allow";
  }

  const codex = {
    userDataRoot,
    approveUnnamedChange,
    approveDeletion,
    codexPath: () => later().providerSelection.codexPath(),
  };
  return {
    requireChatGpt: lazy(() =>
      createChatGptSession({
        ...codex,
        openExternal: (url) => desktop.openUrl(url),
        onStatus: (change) => later().providerSelection.followChatGpt(change),
      }),
    ),
    requireOpenAiApi: lazy(() =>
      createOpenAiApiSession({
        ...codex,
        keyring: later().requireKeyring(),
        onStatus: (view) => later().providerSelection.publish(view),
      }),
    ),
  };
}
