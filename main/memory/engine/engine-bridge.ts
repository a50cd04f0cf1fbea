import {
  type LineProcess,
  type LineProcessEnd,
  startLineProcess,
} from "../../../base/line-process";
import { isString } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import type { BridgeLaunch } from "./engine-discovery";

export type BridgeReply = { ok: true; result: unknown } | { ok: false; error: string };

type Fields = Readonly<Record<string, unknown>>;

interface BridgeInput {
  /** Finds the engine; asked before each start. */
  discover(): Promise<BridgeLaunch>;
  /** Empty, so that nothing that lies there runs with the engine. */
  workFolder: string;
  startLimitMs?: number;
}

export type QuorleBridge = ReturnType<typeof createQuorleBridge>;

const START_LIMIT_MS = 5000;
/** Looking for an engine that isn't there takes time, and windows ask every few seconds. */
const FAILED_START_MS = 60_000;
/** An engine that has let somebody wait in vain is asked again after this time. */
const SILENT_MS = 60_000;
/** In UTF-16 units. */
const MAX_LINE_LENGTH = 4 * 1024 * 1024;
const MAX_ERROR_LENGTH = 240;

/** For engines that don't know the method "library". */
const LEGACY_METHODS = new Map([
  ["counts", "status"],
  ["search", "search"],
  ["recent", "recent"],
  ["get", "get"],
]);

/**
 * The memory engine, a program of its own that is spoken to in lines of JSON. It starts with the
 * first request and again after it has died. Nothing here fails by throwing.
 */
export function createQuorleBridge(input: BridgeInput) {
  const { discover, workFolder, startLimitMs = START_LIMIT_MS } = input;
  const waiting = new Map<number, (reply: BridgeReply) => void>();
  let nextId = 1;
  let engine: LineProcess | undefined;
  let starting: Promise<BridgeReply> | undefined;
  let failedStart: { at: number; searchPath: string | undefined; reply: BridgeReply } | undefined;
  /** When it let a request wait for too long. It has said nothing since. */
  let silentSince: number | undefined;
  let isStopped = false;

  function failAll(error: string) {
    for (const settle of [...waiting.values()]) settle({ ok: false, error });
  }

  function takeLine(line: string) {
    silentSince = undefined;
    const reply = parsedObject(line);
    const settle = reply && waiting.get(Math.trunc(Number(reply.id)));
    if (!settle) return;
    const { ok, result = null, error } = reply;
    if (ok === true) settle({ ok, result });
    else
      settle({ ok: false, error: isString(error) && error ? error : "bridge returned ok=false" });
  }

  function ask(method: string, params: Fields, timeoutMs: number): Promise<BridgeReply> {
    const id = nextId;
    nextId += 1;
    return new Promise((resolve) => {
      const limit = setTimeout(() => {
        silentSince = performance.now();
        settle(SILENT);
      }, timeoutMs);
      function settle(reply: BridgeReply) {
        clearTimeout(limit);
        waiting.delete(id);
        resolve(reply);
      }
      waiting.set(id, settle);
      if (engine?.send(JSON.stringify({ id, method, params }))) return;
      // It no longer listens. All who wait are told when it has ended, and who asks then gets another.
      if (engine) engine.stop();
      else settle({ ok: false, error: "failed to write to bridge" });
    });
  }

  async function start(): Promise<BridgeReply> {
    const { command, args, note } = await discover();
    if (isStopped) return STOPPED;
    if (command === undefined) return { ok: false, error: note };
    const own = startLineProcess(command, args, {
      cwd: workFolder,
      onLine: takeLine,
      maxLineLength: MAX_LINE_LENGTH,
      onTooLongLine: () => failAll("bridge decoder overflow"),
    });
    if (own.pid === undefined) return { ok: false, error: (await own.ended).errorText };
    engine = own;
    silentSince = undefined;
    void own.ended.then((end) => {
      if (engine !== own) return;
      engine = undefined;
      failAll(exitText(end, [command, ...args].join(" ")));
    });
    const reply = await ask("capabilities", {}, startLimitMs);
    if (!reply.ok) endEngine(reply.error);
    return reply;
  }

  function endEngine(reason: string) {
    engine?.stop();
    engine = undefined;
    failAll(reason);
  }

  /** Settles when the engine answers, or with why it doesn't. */
  async function ensureStarted(): Promise<BridgeReply> {
    if (isStopped) return STOPPED;
    if (starting) return starting;
    if (engine) return { ok: true, result: null };
    // What the user's shell adds to the search path comes late.
    const searchPath = process.env.PATH;
    if (failedStart?.searchPath !== searchPath) failedStart = undefined;
    if (failedStart && performance.now() - failedStart.at < FAILED_START_MS)
      return failedStart.reply;
    starting = start().catch((error) => ({ ok: false, error: (error as Error).message }));
    const reply = await starting;
    starting = undefined;
    failedStart = reply.ok ? undefined : { at: performance.now(), searchPath, reply };
    return reply;
  }

  async function request(method: string, params: Fields, timeoutMs: number): Promise<BridgeReply> {
    const started = await ensureStarted();
    if (!started.ok) return started;
    // Many requests come in a row, and each would wait for as long.
    const isSilent = silentSince !== undefined && performance.now() - silentSince < SILENT_MS;
    return isSilent ? SILENT : ask(method, params, timeoutMs);
  }

  return {
    ensureStarted,
    /** One operation on one workspace. */
    async library(params: Fields & { operation: string }, timeoutMs: number) {
      const reply = await request("library", params, timeoutMs);
      const legacy = LEGACY_METHODS.get(params.operation);
      const isTooOld = !reply.ok && reply.error.includes("unknown method: library");
      return isTooOld && legacy ? request(legacy, params, timeoutMs) : reply;
    },
    /** The last attempt to find and start it came to nothing. */
    isMissing: () => failedStart !== undefined,
    /** The user has asked: an engine that was missing a moment ago may be there now. */
    lookAgain() {
      failedStart = undefined;
      if (silentSince !== undefined) endEngine("bridge stopped");
    },
    /** For good: whoever asks later gets no engine. */
    stop() {
      isStopped = true;
      endEngine("bridge stopped");
    },
  };
}

const STOPPED: BridgeReply = { ok: false, error: "bridge stopped" };
const SILENT: BridgeReply = { ok: false, error: "The memory engine does not answer." };

const ENDED = "bridge process exited";

/** Why a request failed: the system has ended the engine, which had no time to say anything. */
export const wasKilled = (error: string) => error.startsWith(`${ENDED}: signal `);

function exitText({ code, signal, errorText }: LineProcessEnd, launch: string): string {
  const parts = [ENDED];
  if (code !== null) parts.push(`code ${code}`);
  if (signal !== null) parts.push(`signal ${signal}`);
  const last = errorText.trim();
  if (last.length > MAX_ERROR_LENGTH) parts.push(`${last.slice(0, MAX_ERROR_LENGTH - 3)}…`);
  else parts.push(last || `(${launch})`);
  return parts.join(": ");
}
