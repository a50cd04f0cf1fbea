import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { createLineSplitter } from "../../base/line-splitter";
import { isPlainObject } from "../../common/checks";
import { parsedJson } from "../../common/json";

interface Question {
  /** Of the socket on which Vantor answers. */
  address: string;
  request: Record<string, unknown>;
  /** For all of it; as long as it takes when left out. */
  timeoutMs?: number;
}

type Answer =
  | { reply: Record<string, unknown> }
  /** `sent`: Vantor may have got the request all the same. */
  | { failure: "unreachable" | "invalid" | "timeout"; sent: boolean };

/** While too many others wait, the system sends callers away at once. */
const BUSY_PAUSE_MS = 50;
const BUSY_ATTEMPTS = 200;

/** One line to Vantor, one line back. Never fails. */
export async function exchange({ address, request, timeoutMs }: Question): Promise<Answer> {
  const limit = timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs);
  const silence = () => (limit?.aborted ? "timeout" : "unreachable");
  const connection = await reach(address, limit);
  if (!connection) return { failure: silence(), sent: false };
  connection.write(`${JSON.stringify(request)}\n`);
  const line = await firstLine(connection);
  connection.destroy();
  if (line === undefined) return { failure: silence(), sent: true };
  const reply = parsedJson(line);
  return isPlainObject(reply) ? { reply } : { failure: "invalid", sent: true };
}

async function reach(address: string, signal?: AbortSignal): Promise<Socket | undefined> {
  for (let attempt = 0; attempt < BUSY_ATTEMPTS; attempt += 1) {
    const connection = connect({ path: address, signal });
    // The end is told by "close" as well.
    connection.on("error", () => undefined);
    try {
      await once(connection, "connect");
      return connection;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EAGAIN") return undefined;
    }
    await wait(BUSY_PAUSE_MS);
  }
  return undefined;
}

function firstLine(connection: Socket): Promise<string | undefined> {
  return new Promise((resolve) => {
    const lines = createLineSplitter({ maxLength: Number.POSITIVE_INFINITY, onLine: resolve });
    connection.setEncoding("utf8").on("data", lines.write);
    connection.on("close", () => resolve(undefined));
  });
}
