import type { ActivitySignal } from "../../../common/agent-activity";
import type { AgentMode } from "../../../common/agent-status";
import type { TurnOutcome } from "../../../common/conversations";
import type { TokenUsage } from "../../../common/jobs";
import { looksLikeSecret } from "../../../common/secrets/looks-like-secret";
import type { McpServerSpec } from "../../agent/turns/provider-adapter";
import type { CursorPermission } from "../../agent/turns/provider-permissions";
import { applicationVersion } from "../../core/build-facts";
import type { LineTransport } from "../line-transport";
import type { ModelPicture } from "../model-pictures";
import { acpPromptUsage } from "../usage-readers";
import { createAcpConnection } from "./acp-connection";
import { decideCursorPermission } from "./acp-permissions";
import {
  advertisedModels,
  createChangedPathsReader,
  cursorUpdateActivity,
  fields,
  list,
  planSubmissionFrom,
  updateText,
} from "./acp-updates";

const HANDSHAKE_MS = 60_000;
const PROMPT_MS = 600_000;
/** Starting another agent takes less. */
const FITNESS_MS = 10_000;
/** Far more than a model can say in one turn. */
const MAX_REPLY_LENGTH = 8 * 1024 * 1024;

const CANCELLED = { outcome: { outcome: "cancelled" } };

/** What differs from one agent to the next. */
export interface AcpClientOptions {
  /** Begins every failure text. */
  providerName: string;
  /** How the agent signs in; null when it needs no word about that. */
  authMethodId: string | null;
  /** The offered model that is meant by the chosen one. */
  resolveModel(requested: string, advertised: readonly string[]): string | null;
  modelMethod: "set_model" | "config_option";
  /** Lines as they come; otherwise when the reply is complete. */
  streamText: boolean;
  /** Agents that can't reach servers by address would leave them out without a word. */
  requireHttpMcpCapability: boolean;
  /** The agent takes a session up again with other tool servers. */
  resumeSessions: boolean;
  /** The agent's own mode, in which it asks before it changes anything. */
  sessionMode?: string;
  /** Where the agent writes its plan before it hands it in: no file that the user would miss. */
  planFile?: RegExp;
  /**
   * Ends a prompt with an "@" in it, as a text of its own. Some agents put the files that the last text
   * mentions into the prompt without a question, from wherever they are.
   */
  mentionNote?: string;
  /** The tool servers as this agent takes them, and its own settings for the session. */
  sessionSetup?(turn: AcpTurn): SessionSetup;
}

export interface SessionSetup {
  mcpServers: readonly McpServerSpec[];
  _meta?: object;
}

export interface AcpTurn {
  mode: AgentMode;
  cwd: string;
  /** Null leaves the choice to the agent. */
  model: string | null;
  prompt: string;
  /** For a session that knows nothing of the conversation. */
  firstPrompt: string;
  /** What goes with the one or the other. */
  pictures?(isFirst: boolean): Promise<readonly ModelPicture[]>;
  /** A session that is to go on, from this agent process or an earlier one. */
  resumeId: string | null;
  mcpServers: readonly McpServerSpec[];
  permission: CursorPermission;
  /** Ends the turn, and the agent's process with it. */
  signal: AbortSignal;
  onText(line: string): void;
  onActivity(signal: ActivitySignal): void;
  onPlanSubmission?: ((plan: string) => void) | undefined;
  /** The session in which the turn runs, before anything is said in it. */
  onSession?: (id: string) => void;
}

interface AcpTurnResult {
  outcome: TurnOutcome;
  /** The agent has got the prompt. */
  isHeard: boolean;
  /** Null when the turn failed. */
  sessionId: string | null;
  /** Why it failed, for the user. */
  error: string;
  /** The agent's reply ends with the same words. */
  hasSaidError?: boolean;
  usage: TokenUsage | null;
}

interface AcpSession {
  id: string;
  cwd: string;
  /** The tool servers and settings that it was opened with. */
  setupKey: string;
  advertised: string[];
  /** The model that was last set; empty before the first. */
  model: string;
  /** Nothing has been said in it. */
  isNew: boolean;
}

interface RunningTurn {
  input: AcpTurn;
  /** The agent has the prompt. What it says before that is about earlier turns. */
  isPrompting: boolean;
  changedPaths(update: Record<string, unknown>): string[];
  reply: string;
  /** Of the reply's last message; not every agent tells one. */
  messageId?: unknown;
  /** The text after the last line end. */
  unfinishedLine: string;
  hasHandedInPlan: boolean;
}

export type AcpClient = ReturnType<typeof openAcp>;

/**
 * Drives one agent process that speaks the Agent Client Protocol. One turn at a time; after one that
 * was cancelled or has failed, the process is of no use any more.
 */
export function openAcp(transport: LineTransport, options: AcpClientOptions) {
  const { providerName } = options;
  const connection = createAcpConnection(transport, providerName, { answer, onUpdate });
  let offersHttpMcp: boolean | undefined;
  let session: AcpSession | undefined;
  /** The session of the last turn may be taken up as it is. */
  let isReady = false;
  let current: RunningTurn | undefined;

  async function turn(input: AcpTurn): Promise<AcpTurnResult> {
    const { signal } = input;
    const changedPaths = createChangedPathsReader();
    const nothingSaid = { reply: "", unfinishedLine: "", hasHandedInPlan: false };
    const running: RunningTurn = { input, changedPaths, isPrompting: false, ...nothingSaid };
    current = running;
    signal.addEventListener("abort", interrupt);
    try {
      const opened = await openSession(input);
      const { id } = opened;
      await selectModel(opened, input.model);
      const text = opened.isNew ? input.firstPrompt : input.prompt;
      const pictures = (await input.pictures?.(opened.isNew)) ?? [];
      signal.throwIfAborted();
      running.isPrompting = true;
      opened.isNew = false;
      const texts = [text, text.includes("@") && options.mentionNote].filter(Boolean);
      const prompt = [
        ...pictures.map(({ mediaType: mimeType, data }) => ({ type: "image", mimeType, data })),
        ...texts.map((text) => ({ type: "text", text })),
      ];
      const result = fields(await request("session/prompt", { sessionId: id, prompt }));
      // Kept from carrying out its plan, an agent calls its own turn cancelled.
      const cancelled = result.stopReason === "cancelled" && !running.hasHandedInPlan;
      if (!cancelled) tellRest(running);
      return {
        outcome: cancelled ? "cancelled" : "completed",
        isHeard: true,
        sessionId: id,
        error: "",
        usage: cancelled ? null : acpPromptUsage(result),
      };
    } catch (failure) {
      isReady = false;
      const isHeard = running.isPrompting;
      if (signal.aborted) {
        const sessionId = session?.id ?? null;
        return { outcome: "cancelled", isHeard, sessionId, error: "", usage: null };
      }
      const { reply } = running;
      if (reply !== "") tellRest(running);
      const { message } = failure as Error;
      const reason = message.replace(/^Internal error: /, "").trim();
      const hasSaidError = reason !== "" && reply.trimEnd().endsWith(reason);
      const error = publicError(message, providerName);
      return { outcome: "failed", isHeard, sessionId: null, error, hasSaidError, usage: null };
    } finally {
      signal.removeEventListener("abort", interrupt);
      current = undefined;
    }
  }

  /** An agent that is told so may still write down what it has done; it gets no time to do more. */
  function interrupt() {
    if (session) connection.notify("session/cancel", { sessionId: session.id });
    transport.stop();
  }

  /**
   * False when the session can't go on in this process. An agent that is only spoken to by way of an
   * adapter may have died since the last turn, and the adapter lives on without it. Or it hangs: whoever
   * cancels a message that gets no further must not meet the same agent with the next one.
   */
  async function isFit(signal: AbortSignal): Promise<boolean> {
    const { sessionMode: modeId } = options;
    if (!session || !isReady || !modeId || signal.aborted) return true;
    const params = { sessionId: session.id, modeId };
    const asked = { method: "session/set_mode", params, timeoutMs: FITNESS_MS, signal };
    return connection.request(asked).then(
      () => true,
      () => false,
    );
  }

  function request(method: string, params: object): Promise<unknown> {
    const signal = current?.input.signal ?? AbortSignal.abort();
    const timeoutMs = method === "session/prompt" ? PROMPT_MS : HANDSHAKE_MS;
    return connection.request({ method, params, timeoutMs, signal });
  }

  /** The session of the last turn, when it is in the same folder and has the same tool servers. */
  async function openSession(input: AcpTurn): Promise<AcpSession> {
    const { cwd, mcpServers } = input;
    const setup = options.sessionSetup?.(input) ?? { mcpServers };
    const setupKey = JSON.stringify(setup);
    const before = session;
    const isSameFolder = !before || before.cwd === cwd;
    const isSame = isSameFolder && (!before || before.setupKey === setupKey);
    if (before && isReady && isSame) return before;

    if (!isReady || !options.resumeSessions) await shakeHands();
    if (options.requireHttpMcpCapability && !offersHttpMcp && mcpServers.some(isHttp)) {
      throw new Error(`${providerName} does not support HTTP MCP attachment.`);
    }
    const mayGoOn = options.resumeSessions ? isSameFolder : isSame;
    session = undefined;
    const { id, isNew, advertised } = await startSession(
      cwd,
      setup,
      mayGoOn ? input.resumeId : null,
    );
    session = { id, isNew, advertised, cwd, setupKey, model: "" };
    input.onSession?.(id);
    const { sessionMode: modeId } = options;
    if (modeId) await request("session/set_mode", { sessionId: session.id, modeId });
    isReady = true;
    return session;
  }

  async function startSession(cwd: string, setup: SessionSetup, resumeId: string | null) {
    const params = { cwd, ...setup, mcpServers: setup.mcpServers.map(serverForAgent) };
    const reopen = options.resumeSessions ? "session/resume" : "session/load";
    let reopened: unknown;
    if (resumeId !== null) {
      try {
        reopened = await request(reopen, { ...params, sessionId: resumeId });
      } catch {
        // A session that was cancelled early may never have been written down.
        current?.input.signal.throwIfAborted();
      }
    }
    const isNew = reopened === undefined;
    const opened = fields(isNew ? await request("session/new", params) : reopened);
    const id = isNew || options.resumeSessions ? opened.sessionId || resumeId : resumeId;
    if (typeof id !== "string" || id === "") throw new Error(`${providerName} session/new failed.`);
    return { id, isNew, advertised: advertisedModels(opened) };
  }

  async function shakeHands() {
    const agent = fields(
      await request("initialize", {
        protocolVersion: 1,
        clientInfo: { name: "vantor", version: applicationVersion },
        clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
      }),
    );
    if (agent.protocolVersion !== 1) throw new Error("Unsupported ACP protocol version");
    offersHttpMcp = fields(fields(agent.agentCapabilities).mcpCapabilities).http === true;

    const { authMethodId: methodId } = options;
    const methods = list(agent.authMethods).map((method) => fields(method).id);
    if (methodId === null || methods.length === 0) return;
    if (!methods.includes(methodId)) throw new Error(`${providerName} authenticate failed.`);
    await request("authenticate", { methodId });
  }

  async function selectModel(session: AcpSession, model: string | null) {
    if (!model) return;
    const { id: sessionId, advertised } = session;
    const modelId = advertised.length === 0 ? model : options.resolveModel(model, advertised);
    if (modelId === null) {
      throw new Error(`${providerName} did not advertise the selected model.`);
    }
    if (modelId === session.model) return;
    if (options.modelMethod === "set_model") {
      await request("session/set_model", { sessionId, modelId });
    } else {
      const option = { configId: "model", value: modelId };
      await request("session/set_config_option", { sessionId, ...option });
    }
    session.model = modelId;
  }

  function onUpdate(params: unknown) {
    const { sessionId, update } = fields(params);
    if (!current || !session || sessionId !== session.id) return;
    const news = fields(update);
    const { mode, onActivity } = current.input;
    const isPlan = (path: string) => mode === "plan" && options.planFile?.test(path) === true;
    const paths = current.changedPaths(news).filter((path) => !isPlan(path));
    if (!current.isPrompting) return;
    if (paths.length > 0) onActivity({ op: "acp_paths", paths });
    const activity = cursorUpdateActivity(news);
    if (activity) onActivity(activity);
    const text = updateText(news);
    const isNextMessage = text !== "" && news.messageId !== current.messageId;
    if (isNextMessage) current.messageId = news.messageId;
    if (isNextMessage || news.sessionUpdate === "tool_call") endParagraph(current);
    hearText(current, text);
  }

  /**
   * Agents say a word before they use a tool, and go on afterwards as if it were a new reply. So they
   * do with a further message.
   */
  function endParagraph(running: RunningTurn) {
    const { reply } = running;
    if (reply !== "" && !reply.endsWith("\n\n")) {
      hearText(running, reply.endsWith("\n") ? "\n" : "\n\n");
    }
  }

  function hearText(running: RunningTurn, text: string) {
    if (running.reply.length + text.length > MAX_REPLY_LENGTH) {
      throw new Error(`${providerName} reply is too long.`);
    }
    running.reply += text;
    if (!options.streamText) return;
    const [end = "", ...lines] = text.split("\n");
    running.unfinishedLine += end;
    for (const line of lines) {
      running.input.onText(running.unfinishedLine);
      running.unfinishedLine = line;
    }
  }

  function tellRest({ input, reply, unfinishedLine }: RunningTurn) {
    if (!options.streamText) for (const line of reply.split("\n")) input.onText(line);
    else if (unfinishedLine !== "") input.onText(unfinishedLine);
  }

  async function answer(method: string, params: unknown): Promise<object | undefined> {
    if (method === "cursor/ask_question" || method === "cursor/create_plan") return CANCELLED;
    if (method !== "session/request_permission") return undefined;
    if (!current) return CANCELLED;
    const { input } = current;
    if (input.mode === "plan" && current.isPrompting) takePlan(current, planSubmissionFrom(params));
    const optionId = await decideCursorPermission(params, input.mode, input.permission);
    if (optionId === null || input.signal.aborted) return CANCELLED;
    return { outcome: { outcome: "selected", optionId } };
  }

  /** One without a text refers to the reply. */
  function takePlan(running: RunningTurn, plan: string | null) {
    if (plan === null) return;
    running.hasHandedInPlan = true;
    if (plan !== "" || running.reply.trim() === "") running.input.onPlanSubmission?.(plan);
  }

  return { turn, isFit, stop: transport.stop };
}

const isHttp = (server: McpServerSpec) => "type" in server;

/** As the protocol has it: names and values in a list. */
function serverForAgent(server: McpServerSpec) {
  const pairs = (values: Record<string, string>) =>
    Object.entries(values).map(([name, value]) => ({ name, value }));
  return "type" in server
    ? { ...server, headers: pairs(server.headers) }
    : { ...server, env: pairs(server.env) };
}

/** A failure text as the user may see it: an agent could put a key into one. */
function publicError(text: string, providerName: string): string {
  const isPublic = text !== "" && text.length <= 240 && !looksLikeSecret(text);
  return isPublic ? text : `${providerName} request failed.`;
}
