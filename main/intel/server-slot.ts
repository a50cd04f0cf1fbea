import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { isPlainObject } from "../../common/checks";
import type { LspStatusEvent } from "../../common/language-services";
import type { LanguageSlotId } from "../../common/language-slots";
import type { LanguageRoot } from "./language-locations";
import { LSP_CLIENT_CAPABILITIES } from "./lsp-capabilities";
import { connectLanguageServer, type LspConnection, type ServerCommand } from "./lsp-connection";

const INIT_TIMEOUT_MS = 8000;
const SHUTDOWN_WAIT_MS = 400;
const ERROR_TEXT_CAP = 200;
const UNAVAILABLE = "Language server is unavailable";
const EXITED = "Language server exited";

/** The running server of one slot. It serves all projects. */
export interface LanguageServer {
  readonly slot: LanguageSlotId;
  readonly executable: string;
  /** The projects that it was started with. */
  readonly roots: readonly LanguageRoot[];
  readonly connection: LspConnection;
  /** What it answered to the first request. */
  readonly capabilities: Record<string, unknown>;
}

interface Session extends LanguageServer {
  /** Every way out of "starting" and "ready" is taken once. */
  phase: "starting" | "ready" | "stopping" | "over";
  capabilities: Record<string, unknown>;
}

interface Start {
  promise: Promise<void>;
  /** Somebody stopped the slot before there was anything to stop. */
  isCancelled: boolean;
}

export interface ServerSlotInput {
  loadRoots(): Promise<readonly LanguageRoot[]>;
  /** The program of a slot for a project; fails when there is none that may run. */
  findServer(start: SlotStart, roots: readonly LanguageRoot[]): Promise<FoundServer>;
  /** The project of a document that is open in this slot, of those that are given. */
  projectInUse(slot: LanguageSlotId, roots: readonly LanguageRoot[]): string | undefined;
  focusedProjectId(): string | null;
  onStatus(event: LspStatusEvent): void;
  onReady(server: LanguageServer): void;
  /** The server takes nothing more; what it knew has to be told to the next one. */
  onLost(slot: LanguageSlotId): void;
  onNotification(server: LanguageServer, method: string, params: unknown): void | Promise<void>;
  initTimeoutMs?: number;
}

export interface FoundServer extends Omit<ServerCommand, "cwd"> {
  /** What this server alone has to know from the start. */
  options?: object | undefined;
}

export interface SlotStart {
  slot: LanguageSlotId;
  /** The one that the server starts in; the likeliest one when left out. */
  projectId?: string;
  /** Asked for by the user, who may try again what has failed before. */
  manual: boolean;
}

export type SlotRuntime =
  | { state: "active" | "starting"; executable: string }
  | { state: "error"; error: string }
  | { state: "stopped" };

/** One slot with its server, from one start to the next. */
export function createServerSlot(slot: LanguageSlotId, input: ServerSlotInput) {
  const { loadRoots, findServer, projectInUse, onStatus, onLost } = input;
  const { initTimeoutMs = INIT_TIMEOUT_MS } = input;
  let current: Session | undefined;
  let underWay: Start | undefined;
  /** Why the last server ended badly. */
  let error: string | undefined;
  let lastProject: string | undefined;
  let isClosed = false;

  async function start(request: Omit<SlotStart, "slot">): Promise<void> {
    const { manual } = request;
    if (isClosed || isLive(current)) return;
    if (!manual && (error !== undefined || current)) return;
    if (underWay) {
      await underWay.promise.catch(() => undefined);
      return;
    }
    const next: Start = { promise: Promise.resolve(), isCancelled: false };
    next.promise = begin({ ...request, slot }, next).finally(() => {
      if (underWay === next) underWay = undefined;
    });
    underWay = next;
    await next.promise;
  }

  async function begin(request: SlotStart, own: Start) {
    if (request.manual) error = undefined;
    const roots = await loadRoots();
    const root = roots.find(({ id }) => id === (request.projectId ?? likeliestProject(roots)));
    if (!root) throw new Error("Unknown project");
    lastProject = root.id;
    const { options, ...command } = await findServer({ ...request, projectId: root.id }, roots);
    if (own.isCancelled) return;
    if (/\.(?:bat|cmd)$/i.test(command.file)) {
      error = UNAVAILABLE;
      throw new Error(UNAVAILABLE);
    }
    const connection = connectLanguageServer(
      { ...command, cwd: root.path },
      {
        onNotification: (method, params) =>
          isLive(session) ? input.onNotification(session, method, params) : undefined,
        onBroken: (message) => fail(session, message),
        onExit: () => exited(session),
      },
    );
    const session: Session = {
      slot,
      roots,
      connection,
      executable: command.file,
      phase: "starting",
      capabilities: {},
    };
    current = session;
    void initialize(session, root, options);
  }

  function likeliestProject(roots: readonly LanguageRoot[]) {
    const focused = input.focusedProjectId();
    const isKnown = roots.some(({ id }) => id === focused);
    return (isKnown && focused) || projectInUse(slot, roots) || roots[0]?.id;
  }

  async function initialize(session: Session, root: LanguageRoot, options?: object) {
    const { roots, connection } = session;
    const answer = await connection.request(
      "initialize",
      {
        processId: process.pid,
        rootUri: pathToFileURL(root.path).href,
        workspaceFolders: roots.map(({ path }) => ({
          uri: pathToFileURL(path).href,
          name: basename(path),
        })),
        capabilities: LSP_CLIENT_CAPABILITIES,
        initializationOptions: options,
      },
      { timeoutMs: initTimeoutMs },
    );
    if (session.phase !== "starting") return;
    if (!answer) return fail(session, "Language server did not initialize");
    if ("error" in answer) return fail(session, initializeError(answer.error));
    const capabilities = isPlainObject(answer.result) && answer.result.capabilities;
    session.capabilities = isPlainObject(capabilities) ? capabilities : {};
    session.phase = "ready";
    connection.notify("initialized", {});
    onStatus({ state: "running", slot });
    input.onReady(session);
  }

  function fail(session: Session, message: string) {
    if (!isLive(session)) return;
    leave(session, "over");
    session.connection.stop();
    remove(session);
    error = message;
    onStatus({ state: "error", message, slot });
  }

  /** Of a server that failed before, everything has been said. */
  function exited(session: Session) {
    if (session.phase === "stopping") stopped(session);
    else fail(session, EXITED);
  }

  function leave(session: Session, phase: "stopping" | "over") {
    session.phase = phase;
    session.connection.dropRequests();
    onLost(slot);
  }

  /** False when a newer session has taken the slot. */
  function remove(session: Session) {
    if (current !== session) return false;
    current = undefined;
    return true;
  }

  function stopped(session: Session) {
    session.phase = "over";
    if (!remove(session)) return;
    error = undefined;
    onStatus({ state: "stopped", slot });
  }

  async function stopSession(session: Session) {
    const { connection } = session;
    if (!isLive(session)) return;
    leave(session, "stopping");
    const exit = connection.ended.then(() => true);
    const hasEnded = () => Promise.race([exit, wait(SHUTDOWN_WAIT_MS, false)]);
    void connection.request("shutdown", null);
    if (await hasEnded()) return;
    connection.notify("exit");
    if (await hasEnded()) return;
    connection.stop();
    stopped(session);
  }

  async function stop() {
    if (underWay) underWay.isCancelled = true;
    underWay = undefined;
    if (current) return stopSession(current);
    error = undefined;
    onLost(slot);
  }

  return {
    slot,
    start,
    stop,
    async restart() {
      const last = lastProject;
      if (last === undefined) throw new Error("Unknown project");
      await stop();
      const isThere = (await loadRoots()).some(({ id }) => id === last);
      await start({ manual: true, ...(isThere && { projectId: last }) });
    },
    /** It has a server, or is about to get one. */
    isInUse: () => current !== undefined || underWay !== undefined,
    /** The projects that its live server knows. */
    knownRoots: () => (isLive(current) ? current.roots : undefined),
    /** For a slot that answers; nothing while its server starts or stops. */
    ready: (): LanguageServer | undefined => (current?.phase === "ready" ? current : undefined),
    /** What the user is told: the live server, or why the last one ended badly. */
    state(): SlotRuntime {
      if (isLive(current)) {
        const state = current.phase === "ready" ? "active" : "starting";
        return { state, executable: current.executable };
      }
      return error === undefined ? { state: "stopped" } : { state: "error", error };
    },
    /** For good; nobody is waited for, and nothing is told. */
    close() {
      isClosed = true;
      if (underWay) underWay.isCancelled = true;
      if (!current) return;
      current.phase = "over";
      current.connection.dropRequests();
      current.connection.stop();
      current = undefined;
    },
  };
}

const isLive = (session: Session | undefined): session is Session =>
  session?.phase === "starting" || session?.phase === "ready";

function initializeError(error: unknown): string {
  const message = isPlainObject(error) && error.message;
  return typeof message === "string" && message !== ""
    ? message.slice(0, ERROR_TEXT_CAP)
    : "Language server failed to initialize";
}
