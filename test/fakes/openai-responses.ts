import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

/** What the model was told, as far as tests look at it. */
export interface ModelRequest {
  model: string;
  input: ModelInput[];
  tools: { name?: string; type: string }[];
}

interface ModelInput {
  type: string;
  role?: string;
  content?: { text?: string }[];
  output?: unknown;
  tools?: unknown;
}

/** One thing that the model answers with. */
export type ModelItem = { id: string; type: string; role?: string; content?: ModelText[] };
type ModelText = { type?: string; text: string };

let lastId = 0;
const nextId = () => {
  lastId += 1;
  return `item_${lastId}`;
};

export const say = (text: string): ModelItem => ({
  id: nextId(),
  type: "message",
  role: "assistant",
  content: [{ type: "output_text", text }],
});

export function callTool(name: string, args: unknown, namespace?: string): ModelItem {
  const id = nextId();
  const call = { type: "function_call", call_id: id, name, arguments: JSON.stringify(args) };
  return { id, ...call, ...(namespace && { namespace }) };
}

/** Tools of servers have to be looked for before they can be called. */
export function searchTools(query: string): ModelItem {
  const id = nextId();
  const call = { type: "tool_search_call", call_id: id, execution: "client" };
  return { id, ...call, arguments: { query, limit: 8 } } as ModelItem;
}

export function patch(...lines: string[]): ModelItem {
  return callWithText("apply_patch", ["*** Begin Patch", ...lines, "*** End Patch", ""].join("\n"));
}

/** Newer models call all tools from JavaScript. */
export const runScript = (script: string) => callWithText("exec", script);

function callWithText(name: string, input: string): ModelItem {
  const id = nextId();
  return { id, type: "custom_tool_call", call_id: id, name, input } as ModelItem;
}

const USAGE = {
  input_tokens: 10,
  input_tokens_details: { cached_tokens: 0 },
  total_tokens: 15,
  output_tokens: 4,
  output_tokens_details: { reasoning_tokens: 1 },
};

const encoded = (part: object) => Buffer.from(JSON.stringify(part)).toString("base64url");

/** What a browser sign-in leaves behind: nobody checks the signature on this side. */
const ACCOUNT_TOKEN = [
  encoded({ alg: "none" }),
  encoded({
    email: "ada@example.com",
    exp: 4e9,
    "https://api.openai.com/auth": { chatgpt_plan_type: "plus", chatgpt_account_id: "account" },
  }),
  encoded({}),
].join(".");

/** Codex's own file for a user who has signed in with ChatGPT. */
export const SIGNED_IN_FILE = JSON.stringify({
  tokens: {
    id_token: ACCOUNT_TOKEN,
    access_token: ACCOUNT_TOKEN,
    refresh_token: "none",
    account_id: "account",
  },
  last_refresh: new Date().toISOString(),
});

const USAGE_WINDOW = { used_percent: 12, limit_window_seconds: 18_000, reset_at: 1_900_000_000 };

/** What Codex asks about a ChatGPT account, by the end of the address. */
const ACCOUNT_ANSWERS: Record<string, object> = {
  "/accounts/check": {
    accounts: [
      {
        id: "account",
        workspace_backend_origin: "https://chatgpt.com",
        account_routing_override: "NO_CONSTRAINT",
      },
    ],
    default_account_id: "account",
  },
  "/wham/usage": {
    plan_type: "plus",
    rate_limit: {
      allowed: true,
      limit_reached: false,
      primary_window: { ...USAGE_WINDOW, reset_after_seconds: 100 },
    },
  },
};

/**
 * OpenAI's services on this machine, with a model that answers what the test says; "hang" is no
 * answer at all. It knows one key, and one ChatGPT account.
 */
export async function startModelApi(
  answer: (request: ModelRequest) => ModelItem[] | "hang" | Promise<ModelItem[]>,
) {
  const requests: ModelRequest[] = [];
  const key = `sk-${"made-up-".repeat(4)}${lastId}`;
  const server = createServer(async (request, response) => {
    const { method, url = "", headers } = request;
    const isKnown = [key, ACCOUNT_TOKEN].includes(headers.authorization?.slice(7) ?? "");
    if (!isKnown) return response.writeHead(401).end("{}");
    const about = Object.entries(ACCOUNT_ANSWERS).find(([end]) => url.endsWith(end))?.[1];
    if (about) {
      return response.setHeader("content-type", "application/json").end(JSON.stringify(about));
    }
    if (url === "/v1/models") {
      const data = [
        { id: "gpt-5.5", created: 2 },
        { id: "gpt-4o", created: 1 },
      ];
      return response.end(JSON.stringify({ data }));
    }
    // Codex tries a WebSocket first.
    if (method === "GET" && url === "/v1/responses") return response.writeHead(426).end();
    if (url !== "/v1/responses") return response.writeHead(404).end("{}");
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const told: ModelRequest = JSON.parse(Buffer.concat(chunks).toString("utf8"));
    requests.push(told);
    const items = await answer(told);
    if (items === "hang") return undefined;

    response.writeHead(200, { "content-type": "text/event-stream" });
    const send = (type: string, data: object) =>
      response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`);
    send("response.created", { response: { id: "response" } });
    items.forEach((item, index) => {
      const place = { output_index: index, item_id: item.id, content_index: 0 };
      if (item.content)
        send("response.output_item.added", { ...place, item: { ...item, content: [] } });
      for (const { text } of item.content ?? []) {
        for (const delta of text.match(/.{1,7}/gs) ?? []) {
          send("response.output_text.delta", { ...place, delta });
        }
      }
      send("response.output_item.done", { output_index: index, item });
    });
    send("response.completed", { response: { id: "response", output: [], usage: USAGE } });
    return response.end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { address, key, requests };
}

/** The last thing that the model was told. */
export const lastInput = ({ input }: ModelRequest): ModelInput => input.at(-1) as ModelInput;

/** What was said in the conversation so far, without what Codex tells by itself. */
export function conversationIn({ input }: ModelRequest): string[] {
  return input
    .filter(({ role }) => role === "user" || role === "assistant")
    .map(({ role, content = [] }) => `${role}: ${content.map(({ text }) => text).join("")}`)
    .filter((text) => !text.startsWith("user: <environment_context>"));
}
