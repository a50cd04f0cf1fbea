import { isPlainObject, isString } from "../../common/checks";
import { parsedJson } from "../../common/json";
import type {
  BrowserTurn,
  ExternalWriteContext,
  MoveContext,
  WorkspaceServerEnvironment,
} from "../../common/workspace-server-environment";

/** Where a host listens, and what it knows the turn by. */
export interface Endpoint {
  address: string;
  token: string;
}

/** What the turn's agent may use. What is missing, Vantor has not offered. */
export interface ToolEnvironment {
  roots: string[];
  /** Beside the roots: their files can be read, and no search goes through them. */
  readable?: string[];
  /** Files can be named from these folders too, when they may be read. */
  namedFrom?: string[];
  /** The user's protected paths; nothing while the safeguard is off. */
  protectedPatterns?: string[];
  /** Answers the memory and git tools, and those that change files. */
  memory?: Endpoint;
  move?: MoveContext;
  externalWrite?: ExternalWriteContext;
  browser?: Endpoint & { turn: BrowserTurn; control: boolean };
  ssh?: Endpoint;
  query?: Endpoint;
}

export function readToolEnvironment(env: WorkspaceServerEnvironment): ToolEnvironment {
  const browser = endpoint(env.VANTOR_BROWSER_SOCKET, env.VANTOR_BROWSER_TOKEN);
  const turn = browserTurn(env.VANTOR_BROWSER_TURN);
  const broker = endpoint(env.VANTOR_BROKER_SOCKET, env.VANTOR_BROKER_TOKEN);
  return {
    roots: textsOf(env.VANTOR_WORKSPACE_ROOTS),
    readable: textsOf(env.VANTOR_WORKSPACE_READABLE),
    namedFrom: textsOf(env.VANTOR_WORKSPACE_NAMED_FROM),
    protectedPatterns: env.VANTOR_WORKSPACE_SAFEGUARD
      ? textsOf(env.VANTOR_WORKSPACE_SAFEGUARD)
      : undefined,
    memory: endpoint(env.VANTOR_MEMORY_SOCKET, env.VANTOR_MEMORY_TOKEN),
    move: moveContext(env.VANTOR_WORKSPACE_MOVE),
    externalWrite: externalWriteContext(env.VANTOR_WORKSPACE_EXTERNAL_WRITE),
    browser: browser && turn && { ...browser, turn, control: env.VANTOR_BROWSER_CONTROL === "1" },
    ssh: env.VANTOR_BROKER_SSH === "1" ? broker : undefined,
    query: env.VANTOR_BROKER_QUERY === "1" ? broker : undefined,
  };
}

function endpoint(address?: string, token?: string): Endpoint | undefined {
  return address && token ? { address, token } : undefined;
}

function textsOf(text?: string): string[] {
  const texts = parsedJson(text);
  return Array.isArray(texts) ? texts.filter(isString) : [];
}

function moveContext(text?: string) {
  const context = parsedJson(text);
  if (!isPlainObject(context)) return undefined;
  const { writableRoots: roots, conversationId, jobId } = context;
  if (!Array.isArray(roots) || roots.length === 0) return undefined;
  if (!isString(conversationId) || !isString(jobId)) return undefined;
  return { writableRoots: roots.filter(isString), conversationId, jobId };
}

function externalWriteContext(text?: string) {
  const context = parsedJson(text);
  if (!isPlainObject(context)) return undefined;
  const { conversationId, jobId } = context;
  return isFilled(conversationId) && isFilled(jobId) ? { conversationId, jobId } : undefined;
}

function browserTurn(text?: string) {
  const turn = parsedJson(text);
  if (!isPlainObject(turn) || !isFilled(turn.conversationId)) return undefined;
  const { conversationId, jobId } = turn;
  if (!("jobId" in turn)) return { conversationId };
  return isFilled(jobId) ? { conversationId, jobId } : undefined;
}

function isFilled(value: unknown): value is string {
  return isString(value) && value !== "";
}
