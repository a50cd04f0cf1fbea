/*
 * Runs a real ChatGPT session against a Codex peer that the test controls. The session's approval
 * callbacks read the shared approvals object at the moment they are asked, so a test changes the
 * answers by setting its fields. A test calls send to start a turn, then plays Codex's part with
 * begun and completed, and reads what arrived from the lists that send returned.
 */
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { ActivitySignal } from "../../common/agent-activity";
import type {
  ProviderTurn,
  SubagentChange,
  UsageDelta,
} from "../../main/agent/turns/provider-adapter";
import { createChatGptSession } from "../../main/providers/codex/chatgpt-session";
import { temporaryFolder } from "../temporary-folder";
import { openCodexPeer } from "./codex-app-server";

type Answers = Parameters<typeof openCodexPeer>[0];

/** A signed-in account with a Codex that the test plays. */
export async function openCodexStage(answers: Answers = {}) {
  const codex = await openCodexPeer(answers);
  const approvals = {
    unnamed: false,
    deletion: false,
    signal: undefined as AbortSignal | undefined,
  };
  const folder = temporaryFolder();
  const session = createChatGptSession({
    userDataRoot: join(folder, "data"),
    openExternal: async () => undefined,
    onStatus: () => undefined,
    codexPath: () => codex.program,
    approveUnnamedChange: async () => approvals.unnamed,
    async approveDeletion({ signal }) {
      // Keeps the signal of the latest deletion request, so a test can see whether it was aborted.
      approvals.signal = signal;
      return approvals.deletion;
    },
  });
  // Registered before the refresh, so the session is stopped even if the refresh fails.
  onTestFinished(session.stop);
  await session.refresh();

  function send(more: Partial<ProviderTurn> = {}) {
    const controller = new AbortController();
    const heard = {
      lines: [] as string[],
      phases: [] as string[],
      usage: [] as UsageDelta[],
      subagents: [] as SubagentChange[],
    };
    // Activity without a phase is noted by its op, so both kinds stand in one list in their order
    // of arrival.
    const phaseOf = (signal: ActivitySignal) => ("phase" in signal ? signal.phase : signal.op);
    // The fields of more come last and win: a test that passes its own onText no longer fills
    // lines, and with its own signal, cancel does not reach the turn.
    const outcome = session.sendTurn({
      mode: "execute",
      text: "Go on",
      cwd: folder,
      conversationId: "chat",
      signal: controller.signal,
      permission: { readAllowed: true, writeAllowed: true },
      onText: (line) => heard.lines.push(line),
      onUsage: (usage) => heard.usage.push(usage),
      onActivity: (signal) => heard.phases.push(phaseOf(signal)),
      onSubagent: (change) => heard.subagents.push(change),
      ...more,
    });
    // The spread copies references to the lists, so they go on filling after send has returned.
    return { ...heard, outcome, cancel: () => controller.abort() };
  }

  const begun = (thread: string, turn: string) =>
    codex.notify("turn/started", { threadId: thread, turn: { id: turn } });
  const completed = (thread: string, turn: string, status = "completed") =>
    codex.notify("turn/completed", { threadId: thread, turn: { id: turn, status } });
  return { codex, session, approvals, folder, send, begun, completed };
}
