/*
 * Runs an MCP server as a child process and carries JSON-RPC requests over its input and output
 * lines. Each request gets a number and an entry in a shared map; a reply with that number, a
 * timeout, an abort or the end of the child settles it and removes the entry. Output that answers
 * nothing adds up until the child is stopped. The handshake begins as soon as the child is
 * started, and ready tells how it went.
 */
import { scrubbedEnvironment } from "../../../base/executables";
import { startLineProcess } from "../../../base/line-process";
import { failedRequest, McpRequestError } from "./request-failure";
import {
  INITIALIZE,
  MAX_REPLY_BYTES,
  type McpTransport,
  parseMessage,
  type RpcReply,
  readReply,
} from "./rpc";

export interface StdioTransport extends McpTransport {
  /**
   * Settles when the server can be used, or never will be. One that speaks no JSON-RPC says
   * "mcp-ready" instead, and has no tools.
   */
  readonly ready: Promise<"rpc" | "legacy" | "dead">;
  /** Settles when the program has ended. */
  readonly ended: Promise<unknown>;
  stop(): void;
}

interface Waiting {
  answer(reply: RpcReply): void;
  fail(error: McpRequestError): void;
}

/** In characters; an empty line costs something, too. */
const MAX_NOISE = 32 * 1024 * 1024;
/**
 * At 500 a line, about 67,000 empty lines use up the 33,554,432 allowed.
 */
const LINE_COST = 500;

/** Starts a server and speaks to it over its standard streams. */
export function startStdioServer(
  [program = "", ...args]: readonly string[],
  folder: string,
  startMs: number,
): StdioTransport {
  const waiting = new Map<number, Waiting>();
  let lastId = 0;
  let isOver = false;
  let noise = 0;
  let sayLegacy: (mode: "legacy") => void = () => undefined;
  const legacy = new Promise<"legacy">((resolve) => {
    sayLegacy = resolve;
  });

  const child = startLineProcess(program, args, {
    cwd: folder,
    env: scrubbedEnvironment(),
    maxLineLength: MAX_REPLY_BYTES,
    ignoresErrors: true,
    onOutput: endure,
    onLine(line) {
      // Lines may still arrive after the child was told to stop; they no longer count as answers.
      if (noise > MAX_NOISE) return;
      const message = parseMessage(line);
      const reply = message && readReply(message);
      // A valid reply may contain that word, so only a line that is no reply can mean "legacy".
      if (!reply && line.includes("mcp-ready")) sayLegacy("legacy");
      const request = typeof message?.id === "number" ? waiting.get(message.id) : undefined;
      if (reply && request) {
        // The line was already charged as output; an awaited answer is no noise, so its length is
        // given back.
        noise -= line.length;
        request.answer(reply);
      } else {
        endure(LINE_COST);
      }
    },
    // Whose answer it was can't be told, unless only one is missing.
    onTooLongLine() {
      if (waiting.size !== 1) return;
      noise = 0;
      failAll(failedRequest({ failure: "too-large" }));
    },
  });
  const ended = child.ended.then(() => {
    // Set before the failures go out, so that a request made in response is refused at once
    // instead of waiting for its timeout.
    isOver = true;
    failAll(new McpRequestError({ transportErrorCategory: "connection_reset" }));
  });

  /** Servers may talk to themselves, but not without end. */
  function endure(length: number) {
    if (noise > MAX_NOISE) return;
    noise += length;
    if (noise > MAX_NOISE) child.stop();
  }

  function failAll(error: McpRequestError) {
    // Each fail deletes its own entry, which a Map allows while it is being walked.
    for (const { fail } of waiting.values()) fail(error);
  }

  function send(message: object) {
    child.send(JSON.stringify({ jsonrpc: "2.0", ...message }));
  }

  const request: McpTransport["request"] = (method, params, { timeoutMs, signal }) =>
    new Promise((resolve, reject) => {
      if (isOver) throw new McpRequestError({});
      // A signal that was aborted earlier fires no event, so the listener below would miss it.
      if (signal?.aborted) throw failedRequest({ failure: "aborted" });
      lastId += 1;
      const id = lastId;
      const timer = setTimeout(() => giveUp("timeout"), timeoutMs);
      const abort = () => giveUp("aborted");
      signal?.addEventListener("abort", abort);

      function settle() {
        waiting.delete(id);
        clearTimeout(timer);
        signal?.removeEventListener("abort", abort);
      }
      /** The server may stop working on it. */
      function giveUp(failure: "timeout" | "aborted") {
        const cancelled = { requestId: id, reason: failure };
        // MCP does not let a client cancel initialize.
        if (method !== "initialize") {
          send({ method: "notifications/cancelled", params: cancelled });
        }
        fail(failedRequest({ failure }));
      }
      function fail(error: McpRequestError) {
        settle();
        reject(error);
      }
      // Entered before sending, so that the reply finds its request.
      waiting.set(id, {
        fail,
        answer(reply) {
          if ("error" in reply) {
            fail(new McpRequestError({ protocolErrorCategory: "json_rpc_error" }));
            return;
          }
          settle();
          resolve(reply.result);
        },
      });
      send({ id, method, params });
    });

  // Turns every failure into "dead", so ready never rejects. A child that ends at once gets there
  // through failAll, a silent one through the startMs timeout.
  async function initialize(): Promise<"rpc" | "dead"> {
    try {
      await request("initialize", INITIALIZE, { timeoutMs: startMs });
      send({ method: "notifications/initialized" });
      return "rpc";
    } catch {
      return "dead";
    }
  }

  return { request, ended, stop: child.stop, ready: Promise.race([legacy, initialize()]) };
}
