import { isPlainObject } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import type { LineTransport } from "../line-transport";

/** How long a cancelled request may go unnoticed. */
const LONGEST_WAIT_MS = 1000;

const UNAVAILABLE = { code: -32601, message: "Client capability unavailable" };

interface AcpHandlers {
  /** The result for a request of the agent; undefined when it can't be served. */
  answer(method: string, params: unknown): unknown;
  /** Something has happened in a session. */
  onUpdate(params: unknown): void;
}

interface AcpRequest {
  method: string;
  params: object;
  timeoutMs: number;
  signal: AbortSignal;
}

/**
 * Speaks JSON-RPC with an agent, one message a line. It reads only while a request waits: what the
 * agent says between two turns is heard in the next one.
 */
export function createAcpConnection(
  transport: LineTransport,
  providerName: string,
  { answer, onUpdate }: AcpHandlers,
) {
  let lastId = 0;

  const send = (message: object) => transport.write(JSON.stringify({ jsonrpc: "2.0", ...message }));

  /** The result. Fails with a text for the user, and with the signal's reason when it fires. */
  async function request({ method, params, timeoutMs, signal }: AcpRequest): Promise<unknown> {
    signal.throwIfAborted();
    lastId += 1;
    const id = lastId;
    send({ id, method, params });
    // Unlike the time of day, it stands still while the computer sleeps.
    const deadline = performance.now() + timeoutMs;
    for (let left = timeoutMs; left > 0; left = deadline - performance.now()) {
      const next = await transport.next(Math.min(left, LONGEST_WAIT_MS));
      signal.throwIfAborted();
      if (next === "closed") throw new Error(`${providerName} connection closed.`);
      const message = next === "timeout" ? undefined : parseMessage(next.line);
      if (!message) continue;
      if (typeof message.method === "string") await hear(message.method, message);
      else if (message.id === id) return resultOf(message, method);
    }
    throw new Error(`${providerName} ${method} timed out.`);
  }

  async function hear(method: string, { id, params }: Record<string, unknown>) {
    if (id === undefined) {
      if (method === "session/update") onUpdate(params);
      return;
    }
    const result = await answer(method, params);
    send(result === undefined ? { id, error: UNAVAILABLE } : { id, result });
  }

  function resultOf({ error, result }: Record<string, unknown>, method: string): unknown {
    if (!isPlainObject(error)) return result;
    const { message } = error;
    const isText = typeof message === "string" && message !== "";
    throw new Error(isText ? message : `${providerName} ${method} failed.`);
  }

  return {
    request,
    notify: (method: string, params: object) => send({ method, params }),
  };
}

/** Agents print other things between their messages. */
function parseMessage(line: string): Record<string, unknown> | undefined {
  const message = parsedObject(line);
  return message?.jsonrpc === "2.0" ? message : undefined;
}
