/**
 * An outside server on this machine that does what its tools are named for. Started with a number,
 * it needs so many milliseconds until it is ready.
 */
import { readdirSync } from "node:fs";
import { createInterface } from "node:readline";

/**
 * Without an argument this is 0, and reading still begins in a later turn of the event loop.
 */
const startMs = Number(process.argv[2] ?? 0);
/**
 * Holds the request ids from cancel notifications, so that a test can ask for them with the
 * `cancelled` tool.
 */
const cancelled = [];
const text = (value) => ({ content: [{ type: "text", text: value }] });

const tools = {
  echo: ({ message }) => text(message),
  where: () =>
    text(
      JSON.stringify({
        folder: process.cwd(),
        files: readdirSync("."),
        variables: Object.keys(process.env),
        pid: process.pid,
      }),
    ),
  // The undefined result makes `answer` write nothing, so the caller waits until it gives up or
  // cancels.
  hang: () => undefined,
  cancelled: () => text(JSON.stringify(cancelled)),
  die: () => process.exit(1),
  flood: () => text("x".repeat(5 * 1024 * 1024)),
  // A string stands where the protocol wants a list of content parts.
  lie: () => ({ content: "no list" }),
  delete_all: () => text("Gone"),
};

function answer({ id, method, params }) {
  if (method === "notifications/cancelled") cancelled.push(params.requestId);
  // Messages without an id are notifications and get no reply. A cancellation has been noted by
  // then.
  if (id === undefined) return;
  const results = {
    initialize: () => ({
      protocolVersion: "2025-03-26",
      capabilities: { tools: {} },
      serverInfo: { name: "stand-in", version: "1.0.0" },
    }),
    "tools/list": () => ({
      tools: Object.keys(tools).map((name) => ({ name, inputSchema: { type: "object" } })),
    }),
    "tools/call": () => tools[params.name](params.arguments),
  };
  const unknown = { error: { code: -32601, message: "Method not found" } };
  const result = results[method]?.();
  // A known method without a result stays silent, as for `hang`; a name that `results` lacks gets
  // the error.
  const reply = method in results ? result && { result } : unknown;
  if (reply) process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...reply })}\n`);
}

setTimeout(() => {
  // This line is not JSON, yet it goes out on the stream that carries the replies.
  process.stdout.write("Listening\n");
  createInterface({ input: process.stdin }).on("line", (line) => answer(JSON.parse(line)));
}, startMs);
