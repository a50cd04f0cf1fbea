import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { createSerialQueue } from "../../base/serial-queue";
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

interface LanguageServersInput {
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

export type LanguageServers = ReturnType<typeof createLanguageServers>;

/** At most one server for each slot. One that fails costs its own slot and nothing else. */
export function createLanguageServers(input: LanguageServersInput) {
  const { loadRoots, findServer, projectInUse, onStatus, onLost } = input;
  const { initTimeoutMs = INIT_TIMEOUT_MS } = input;
  const sessions = new Map<LanguageSlotId, Session>();
  const starts = new Map<LanguageSlotId, Start>();
  /** Why the last server of a slot ended badly. */
  const errors = new Map<LanguageSlotId, string>();
  const lastProjects = new Map<LanguageSlotId, string>();
  const syncInTurn = createSerialQueue();
  let isQuitting = false;

  const isLive = (session: Session | undefined) =>
    session?.phase === "starting" || session?.phase === "ready";
  const liveSession = (slot: LanguageSlotId) => {
    const session = sessions.get(slot);
    return isLive(session) ? session : undefined;
  };

  async function start(request: SlotStart): Promise<void> {
    const { slot, manual } = request;
    if (isQuitting || liveSession(slot)) return;
    if (!manual && (errors.has(slot) || sessions.has(slot))) return;
    const underWay = starts.get(slot);
    if (underWay) {
      await underWay.promise.catch(() => undefined);
      return;
    }
    const next: Start = { promise: Promise.resolve(), isCancelled: false };
    next.promise = begin(request, next).finally(() => {
      if (starts.get(slot) === next) starts.delete(slot);
    });
    starts.set(slot, next);
    await next.promise;
  }

  async function begin(request: SlotStart, start: Start) {
    const { slot, manual } = request;
    if (manual) errors.delete(slot);
    const roots = await loadRoots();
    const root = roots.find(
      ({ id }) => id === (request.projectId ?? likeliestProject(slot, roots)),
    );
    if (!root) throw new Error("Unknown project");
    lastProjects.set(slot, root.id);
    const { options, ...command } = await findServer({ ...request, projectId: root.id }, roots);
    if (start.isCancelled) return;
    if (/\.(?:bat|cmd)$/i.test(command.file)) {
      errors.set(slot, UNAVAILABLE);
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
    sessions.set(slot, session);
    void initialize(session, root, options);
  }

  function likeliestProject(slot: LanguageSlotId, roots: readonly LanguageRoot[]) {
    const focused = input.focusedProjectId();
    const isKnown = roots.some(({ id }) => id === focused);
    return (isKnown && focused) || projectInUse(slot, roots) || roots[0]?.id;
  }

  async function initialize(session: Session, root: LanguageRoot, options?: object) {
    const { slot, roots, connection } = session;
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
    report(session.slot, message);
  }

  /** Of a server that failed before, everything has been said. */
  function exited(session: Session) {
    if (session.phase === "stopping") {
      session.phase = "over";
      if (remove(session)) stopped(session.slot);
    } else {
      fail(session, EXITED);
    }
  }

  function leave(session: Session, phase: "stopping" | "over") {
    session.phase = phase;
    session.connection.dropRequests();
    onLost(session.slot);
  }

  /** False when a newer session has taken the slot. */
  function remove({ slot, connection }: Session) {
    return sessions.get(slot)?.connection === connection && sessions.delete(slot);
  }

  function report(slot: LanguageSlotId, message: string) {
    errors.set(slot, message);
    onStatus({ state: "error", message, slot });
  }

  /** The page has one line for all servers: it says "running" while any does. */
  function stopped(slot: LanguageSlotId) {
    errors.delete(slot);
    const isAnyReady = [...sessions.values()].some(({ phase }) => phase === "ready");
    onStatus({ state: isAnyReady ? "running" : "stopped", slot });
  }

  async function stopSession(session: Session) {
    const { connection, slot } = session;
    if (!isLive(session)) return;
    leave(session, "stopping");
    const exit = connection.ended.then(() => true);
    const hasEnded = () => Promise.race([exit, wait(SHUTDOWN_WAIT_MS, false)]);
    void connection.request("shutdown", null);
    if (await hasEnded()) return;
    connection.notify("exit");
    if (await hasEnded()) return;
    connection.stop();
    session.phase = "over";
    if (remove(session)) stopped(slot);
  }

  async function stop(slot: LanguageSlotId) {
    const underWay = starts.get(slot);
    if (underWay) underWay.isCancelled = true;
    starts.delete(slot);
    const session = sessions.get(slot);
    if (session) return stopSession(session);
    errors.delete(slot);
    onLost(slot);
  }

  async function restart(slot: LanguageSlotId) {
    const last = lastProjects.get(slot);
    if (last === undefined) throw new Error("Unknown project");
    await stop(slot);
    const isThere = (await loadRoots()).some(({ id }) => id === last);
    await start({ slot, manual: true, ...(isThere && { projectId: last }) });
  }

  /** A server knows the projects that it was started with: others need a new one. */
  async function followProjects() {
    const roots = await loadRoots();
    const key = rootsKey(roots);
    const stale = [...sessions.values()].filter(
      (session) => isLive(session) && rootsKey(session.roots) !== key,
    );
    for (const session of stale) await stopSession(session);
    for (const { slot } of stale) {
      const projectId = projectInUse(slot, roots);
      // Its failure is told by its status.
      if (projectId) await start({ slot, projectId, manual: true }).catch(() => undefined);
    }
  }

  return {
    start,
    stop,
    restart,
    async stopAll() {
      for (const slot of new Set([...starts.keys(), ...sessions.keys()])) await stop(slot);
    },
    /** For a slot that answers; nothing while its server starts or stops. */
    ready(slot: LanguageSlotId): LanguageServer | undefined {
      const session = sessions.get(slot);
      return session?.phase === "ready" ? session : undefined;
    },
    followProjects: () => syncInTurn(followProjects),
    /** What the user is told of a slot: its live server, or why the last one ended badly. */
    state(slot: LanguageSlotId): SlotRuntime {
      const session = liveSession(slot);
      const error = errors.get(slot);
      if (session) {
        const state = session.phase === "ready" ? "active" : "starting";
        return { state, executable: session.executable };
      }
      return error === undefined ? { state: "stopped" } : { state: "error", error };
    },
    /** At quit: nobody is waited for. */
    killAll() {
      isQuitting = true;
      for (const start of starts.values()) start.isCancelled = true;
      for (const session of sessions.values()) {
        session.phase = "over";
        session.connection.dropRequests();
        session.connection.stop();
      }
      sessions.clear();
      onStatus({ state: "stopped" });
    },
  };
}

export type SlotRuntime =
  | { state: "active" | "starting"; executable: string }
  | { state: "error"; error: string }
  | { state: "stopped" };

const rootsKey = (roots: readonly LanguageRoot[]) =>
  roots.map(({ id, path }) => `${id}\0${path}`).join("\n");

function initializeError(error: unknown): string {
  const message = isPlainObject(error) && error.message;
  return typeof message === "string" && message !== ""
    ? message.slice(0, ERROR_TEXT_CAP)
    : "Language server failed to initialize";
}
