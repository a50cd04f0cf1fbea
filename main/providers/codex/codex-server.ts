import { type LineProcess, startLineProcess } from "../../../base/line-process";
import { type Params, parseServerLine } from "./codex-protocol";

const REPLY_LIMIT_MS = 20_000;
const INTERNAL_ERROR = -32603;

/** Why a request got no result. */
type CodexFault = "timeout" | "failed" | "closed";

export class CodexFailure extends Error {
  override readonly name = "CodexFailure";

  constructor(readonly fault: CodexFault) {
    super(`Codex request: ${fault}`);
  }
}

export interface CodexServer {
  /** Rejects with a `CodexFailure`. */
  request(method: string, params: Params, timeoutMs?: number): Promise<unknown>;
  notify(method: string, params: Params): void;
  stop(): void;
  /** It takes no more requests, though it may need a moment to end. */
  isOver(): boolean;
  /** When something was last heard of it, as `performance.now()` counts. */
  lastHeard(): number;
  /** Settles when the program is gone. */
  readonly ended: Promise<void>;
}

interface CodexLaunch {
  file: string;
  args: readonly string[];
  home: string;
  env: Record<string, string>;
}

interface CodexHandlers {
  onNotification(method: string, params: Params): void;
  /** The answer's own members: `result`, or `error`. */
  onRequest(method: string, params: Params): Params | Promise<Params>;
}

/** Starts Codex's app-server and speaks with it. Fails when the system can't start the program. */
export function startCodexServer(
  { file, args, home, env }: CodexLaunch,
  { onNotification, onRequest }: CodexHandlers,
): CodexServer {
  const waiting = new Map<number, (outcome: { result: unknown } | CodexFault) => void>();
  let lastId = 0;
  let isOver = false;
  let lastHeard = performance.now();

  const child: LineProcess = startLineProcess(file, args, {
    cwd: home,
    env,
    onLine: hear,
    // What was in it is lost, and a turn might wait for it without end.
    onTooLongLine: () => child.stop(),
    // After others it takes two seconds to end its tool servers, which end by themselves.
    endSignal: "SIGINT",
  });
  if (child.pid === undefined) throw new CodexFailure("closed");
  const ended = child.ended.then(close);

  function hear(text: string) {
    lastHeard = performance.now();
    const line = parseServerLine(text);
    if (line?.kind === "notification") onNotification(line.method, line.params);
    else if (line?.kind === "request") void answer(line.id, line.method, line.params);
    else if (line?.kind === "reply") waiting.get(line.id)?.({ result: line.result });
    else if (line) waiting.get(line.id)?.("failed");
  }

  /** Codex waits for every answer without end. */
  async function answer(id: number, method: string, params: Params) {
    try {
      const reply = onRequest(method, params);
      // What needs no waiting is answered before the next line is read.
      send({ id, ...(reply instanceof Promise ? await reply : reply) });
    } catch (error) {
      console.warn("A question of Codex could not be answered", error);
      send({ id, error: { code: INTERNAL_ERROR, message: "Vantor could not answer" } });
    }
  }

  const send = (message: Params) => child.send(JSON.stringify(message));

  function close() {
    isOver = true;
    for (const settle of waiting.values()) settle("closed");
  }

  return {
    request(method, params, timeoutMs = REPLY_LIMIT_MS) {
      if (isOver) return Promise.reject(new CodexFailure("closed"));
      lastId += 1;
      const id = lastId;
      return new Promise((resolve, reject) => {
        const limit = setTimeout(() => settle("timeout"), timeoutMs);
        const settle = (outcome: { result: unknown } | CodexFault) => {
          clearTimeout(limit);
          waiting.delete(id);
          if (typeof outcome === "string") reject(new CodexFailure(outcome));
          else resolve(outcome.result);
        };
        waiting.set(id, settle);
        send({ method, id, params });
      });
    },
    notify: (method, params) => send({ method, params }),
    stop() {
      close();
      child.stop();
    },
    isOver: () => isOver,
    lastHeard: () => lastHeard,
    ended,
  };
}
