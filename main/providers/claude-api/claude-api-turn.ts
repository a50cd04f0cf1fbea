import type { TokenUsage } from "../../../common/jobs";
import type { ProviderTurn, SeedTurn } from "../../agent/turns/provider-adapter";
import { modelPictures } from "../model-pictures";
import { claudeMessageUsage } from "../usage-readers";
import { type ClaudeReply, parseMessage, type ToolUse } from "./claude-api-message";
import { askClaudeApi, ClaudeApiFailure } from "./claude-api-request";
import { type ClaudeApiTool, claudeApiTools } from "./claude-api-tools";

const REQUEST_LIMIT_MS = 300_000;
const MAX_TOKENS = 8192;
const CLAUDE_API_TOOL_ROUND_LIMIT = 8;
const CLAUDE_API_TOOL_CALL_LIMIT = 8;
const CLAUDE_API_TOOL_BYTES_LIMIT = 1024 * 1024;

const TEXTS = {
  rejected: "Claude chat request was rejected.",
  failed: "Claude chat request failed.",
};
const INVALID = "Claude chat returned invalid JSON.";
const GO_ON = "Send another message to let it go on.";
const TOO_MANY_ROUNDS = `The limit of tool rounds in one turn was reached. ${GO_ON}`;
const TOO_MANY_CALLS = `The limit of tool calls at once was reached. ${GO_ON}`;
const TOO_MUCH_OUTPUT = `The limit of tool output in one turn was reached. ${GO_ON}`;
const MAX_NOTED_INPUT = 300;

interface ClaudeApiTurn {
  key: string;
  model: string;
  /** What was said before; it begins with the user's words. */
  earlier: readonly SeedTurn[];
  turn: ProviderTurn;
  signal: AbortSignal;
  /** Gets what has been said and done so far, for a turn that does not come to its end. */
  note(line: string): void;
}

/** Asks the model, runs the tools that it wants, and asks again until it has answered. */
export async function runClaudeApiTurn(
  input: ClaudeApiTurn,
): Promise<{ reply: ClaudeReply; usage: TokenUsage }> {
  const { earlier, turn } = input;
  const tools = claudeApiTools(turn);
  const runTool = createToolRunner(input);
  const messages = await messagesOf(earlier, turn);
  const usage = { tokensIn: 0, tokensOut: 0, tokensTotal: 0 };
  for (let round = 1; ; round += 1) {
    turn.onActivity({ op: "phase", phase: "Processing" });
    const reply = await askModel(input, messages, tools);
    const cost = claudeMessageUsage(reply.body);
    usage.tokensIn += cost?.tokensIn ?? 0;
    usage.tokensOut += cost?.tokensOut ?? 0;
    usage.tokensTotal = usage.tokensIn + usage.tokensOut;
    // No tool of an unfinished reply runs: half of its input may be missing.
    if (reply.toolUses.length === 0 || reply.isCutOff) return { reply, usage };

    if (reply.text !== "") input.note(reply.text);
    if (round === CLAUDE_API_TOOL_ROUND_LIMIT) throw new ClaudeApiFailure(TOO_MANY_ROUNDS);
    const calls = reply.toolUses.map((use) => ({ use, tool: toolOf(use, tools) }));
    if (calls.length > CLAUDE_API_TOOL_CALL_LIMIT) throw new ClaudeApiFailure(TOO_MANY_CALLS);
    const isChange = calls.some(({ tool }) => tool?.changesFiles);
    turn.onActivity({ op: "phase", phase: isChange ? "Editing files" : "Using tools" });
    const results: object[] = [];
    for (const { use, tool } of calls) results.push(await runTool(use, tool));
    messages.push({ role: "assistant", content: reply.blocks }, { role: "user", content: results });
  }
}

async function messagesOf(
  earlier: readonly SeedTurn[],
  { text, pictures = [], onUnseenPicture }: ProviderTurn,
): Promise<object[]> {
  const turns: SeedTurn[] = [...earlier, { role: "user", text, pictures }];
  const shown = await modelPictures(turns, onUnseenPicture);
  return turns.map(({ role, text }, index) => {
    const images = (shown[index] ?? []).map(({ mediaType: media_type, data }) => {
      return { type: "image", source: { type: "base64", media_type, data } };
    });
    return { role, content: images.length > 0 ? [...images, { type: "text", text }] : text };
  });
}

async function askModel(
  { key, model, signal }: ClaudeApiTurn,
  messages: readonly object[],
  tools: readonly ClaudeApiTool[],
): Promise<ClaudeReply> {
  const offered = tools.map(({ name, description, input_schema }) => {
    return { name, description, input_schema };
  });
  const { text } = await askClaudeApi({
    path: "/v1/messages",
    key,
    signal,
    timeoutMs: REQUEST_LIMIT_MS,
    texts: TEXTS,
    body: {
      model,
      max_tokens: MAX_TOKENS,
      messages,
      ...(offered.length > 0 && { tools: offered }),
    },
  });
  const reply = parseMessage(text);
  if (!reply) throw new ClaudeApiFailure(INVALID);
  return reply;
}

const toolOf = ({ name }: ToolUse, tools: readonly ClaudeApiTool[]) =>
  tools.find((each) => each.name === name);

/** Gives each result as the model gets it. All results of a turn together have a limit. */
function createToolRunner({ key, signal, note }: ClaudeApiTurn) {
  let bytes = 0;
  return async ({ id, name, input }: ToolUse, tool: ClaudeApiTool | undefined) => {
    const unknown = { ok: false, content: `There is no tool "${name}" in this turn.` };
    const { ok, content } = (await tool?.call(input, signal)) ?? unknown;
    const shown = JSON.stringify(input).slice(0, MAX_NOTED_INPUT);
    note(`[Tool ${name} ${ok ? "ran" : "failed"}: ${shown}]`);
    signal.throwIfAborted();
    bytes += Buffer.byteLength(content);
    if (bytes > CLAUDE_API_TOOL_BYTES_LIMIT) throw new ClaudeApiFailure(TOO_MUCH_OUTPUT);
    return {
      type: "tool_result",
      tool_use_id: id,
      content: content.replaceAll(key, "[redacted]"),
      ...(!ok && { is_error: true }),
    };
  };
}
