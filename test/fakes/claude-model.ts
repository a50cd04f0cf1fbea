import { chmodSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { onTestFinished } from "vitest";

/** What the model says, and the tools that it then wants to use. */
export interface ModelReply {
  text?: string;
  tools?: { name: string; input: object }[];
  /** Why the service takes no request now. */
  refusal?: string;
}

/** One request of an agent, as far as tests want to know it. */
export interface ModelRequest {
  /** The texts of the whole conversation, tool results among them. */
  conversation: string;
  /** The results of the tools that the last reply used; empty for a new prompt. */
  results: string[];
  toolNames: string[];
  /** How many there are in the whole conversation. */
  pictures: number;
  model: string;
}

/**
 * A made-up Messages API on loopback. `reply` answers the agent's own requests; a reply that never
 * comes is a model that thinks for ever. Small requests beside the conversation get a word.
 */
export async function startClaudeModel(
  reply: (request: ModelRequest) => ModelReply | Promise<ModelReply>,
) {
  const requests: ModelRequest[] = [];
  const server = createServer(async (incoming, response) => {
    let text = "";
    for await (const piece of incoming.setEncoding("utf8")) text += piece;
    if (!incoming.url?.startsWith("/v1/messages") || incoming.url.includes("count_tokens")) {
      response.writeHead(404).end("{}");
      return;
    }
    const body = JSON.parse(text) as Body;
    const isConversation = (body.tools ?? []).length > 0;
    const request = readRequest(body);
    if (isConversation) requests.push(request);
    const answer: ModelReply = isConversation ? await reply(request) : { text: "Fine" };
    if (answer.refusal !== undefined) {
      const error = { type: "invalid_request_error", message: answer.refusal };
      response.writeHead(400).end(JSON.stringify({ type: "error", error }));
    } else if (body.stream) stream(response, body.model, answer);
    else response.setHeader("content-type", "application/json").end(JSON.stringify(whole(answer)));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  /** A `claude` that asks this model; `script` runs before it. */
  function program(folder: string, claude: string, script = ""): string {
    const file = join(folder, "claude");
    writeFileSync(
      file,
      `#!/bin/sh
export ANTHROPIC_BASE_URL=${address} ANTHROPIC_API_KEY=made-up DISABLE_AUTOUPDATER=1
export CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC=1
${script}
exec "${claude}" "$@"
`,
    );
    chmodSync(file, 0o755);
    return file;
  }

  return { address, requests, program };
}

interface Body {
  model: string;
  stream?: boolean;
  tools?: { name: string }[];
  messages: { role: string; content: string | Block[] }[];
}

interface Block {
  type: string;
  text?: string;
  content?: string | Block[];
}

function readRequest({ model, messages, tools = [] }: Body): ModelRequest {
  const textOf = (content: string | Block[] = ""): string =>
    typeof content === "string"
      ? content
      : content.map((block) => block.text ?? textOf(block.content)).join("\n");
  // Reminders of the agent may follow as messages of their own.
  const news = messages.slice(messages.findLastIndex(({ role }) => role === "assistant") + 1);
  const results = news
    .flatMap(({ content }) => (typeof content === "string" ? [] : content))
    .filter(({ type }) => type === "tool_result");
  return {
    conversation: messages.map(({ content }) => textOf(content)).join("\n"),
    results: results.map(({ content }) => textOf(content)),
    toolNames: tools.map(({ name }) => name),
    pictures: JSON.stringify(messages).match(/"type":"image"/g)?.length ?? 0,
    model,
  };
}

function blocks({ text, tools = [] }: ModelReply) {
  return [
    ...(text === undefined ? [] : [{ type: "text", text }]),
    ...tools.map(({ name, input }, index) => ({
      type: "tool_use",
      id: `toolu_${Date.now()}_${index}`,
      name,
      input,
    })),
  ];
}

const stopReason = ({ tools = [] }: ModelReply) => (tools.length > 0 ? "tool_use" : "end_turn");

function whole(reply: ModelReply) {
  return {
    id: `msg_${Date.now()}`,
    type: "message",
    role: "assistant",
    model: "made-up",
    content: blocks(reply),
    stop_reason: stopReason(reply),
    stop_sequence: null,
    usage: { input_tokens: 10, output_tokens: 5 },
  };
}

function stream(response: ServerResponse, model: string, reply: ModelReply) {
  response.writeHead(200, { "content-type": "text/event-stream" });
  const send = (type: string, data: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`);
  const start = { ...whole(reply), model, content: [], stop_reason: null };
  send("message_start", { message: start });
  for (const [index, block] of blocks(reply).entries()) {
    const isText = "text" in block;
    const empty = isText ? { type: "text", text: "" } : { ...block, input: {} };
    send("content_block_start", { index, content_block: empty });
    const delta = isText
      ? { type: "text_delta", text: block.text }
      : { type: "input_json_delta", partial_json: JSON.stringify(block.input) };
    send("content_block_delta", { index, delta });
    send("content_block_stop", { index });
  }
  send("message_delta", {
    delta: { stop_reason: stopReason(reply), stop_sequence: null },
    usage: { output_tokens: 5 },
  });
  send("message_stop", {});
  response.end();
}
