import { type Lazy, lazy } from "../../../base/lazy";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { approvalText } from "../../security/approval-text";
import type { ReadyServices, Services } from "../../services";
import { type ChatGptSession, createChatGptSession } from "./chatgpt-session";
import { createOpenAiApiSession, type OpenAiApiSession } from "./openai-api";

const APPROVAL_MS = 10 * 60 * 1000;

/** The providers whose turns Codex runs. */
export function createCodexServices(
  { desktop, userDataRoot }: ReadyServices,
  later: () => Services,
): { requireChatGpt: Lazy<ChatGptSession>; requireOpenAiApi: Lazy<OpenAiApiSession> } {
  async function approveUnnamedChange({ conversationId, signal }: ProviderTurn): Promise<boolean> {
    const outcome = await later().approvals.request(
      {
        // Without a job the answer can't count for more than this change.
        jobId: "",
        conversationId,
        connection: "workspace",
        capability: "filesystem.write",
        actionClass: "filesystem.write",
        ...approvalText("Codex wants to change files, but does not say which."),
      },
      APPROVAL_MS,
      signal,
      undefined,
      false,
    );
    return outcome === "allow";
  }

  const codex = {
    userDataRoot,
    approveUnnamedChange,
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
