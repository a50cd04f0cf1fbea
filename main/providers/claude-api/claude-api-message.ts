import { isPlainObject, textOf } from "../../../common/checks";
import { parsedJson } from "../../../common/json";

export interface ToolUse {
  type: "tool_use";
  id: string;
  name: string;
  input: Record<string, unknown>;
}

type ReplyBlock = ToolUse | { type: "text"; text: string };

export interface ClaudeReply {
  /** To be sent back as they are. */
  blocks: ReplyBlock[];
  text: string;
  toolUses: ToolUse[];
  /** It reached its length limit: a tool's input may be only half there. */
  isCutOff: boolean;
  /** For whoever counts what it has cost. */
  body: Record<string, unknown>;
}

const isName = textOf(1, 128);
const CUT_OFF = ["max_tokens", "model_context_window_exceeded"];

/** Nothing for a message that holds anything but text and calls of tools. */
export function parseMessage(text: string): ClaudeReply | undefined {
  const body = parsedJson(text);
  if (!isPlainObject(body) || !Array.isArray(body.content) || body.content.length === 0) {
    return undefined;
  }
  const blocks = body.content.flatMap(parseBlock);
  const toolUses = blocks.filter((block) => block.type === "tool_use");
  const isWhole = blocks.length === body.content.length;
  const isDistinct = new Set(toolUses.map(({ id }) => id)).size === toolUses.length;
  if (!isWhole || !isDistinct) return undefined;
  return {
    toolUses,
    body,
    // The service sends empty texts, and takes none back.
    blocks: blocks.filter((block) => block.type !== "text" || block.text !== ""),
    text: blocks.flatMap((block) => (block.type === "text" ? [block.text] : [])).join("\n"),
    isCutOff: CUT_OFF.includes(String(body.stop_reason)),
  };
}

function parseBlock(block: unknown): ReplyBlock[] {
  if (!isPlainObject(block)) return [];
  const { type, text, id, name, input } = block;
  if (type === "text" && typeof text === "string") return [{ type, text }];
  return type === "tool_use" && isName(id) && isName(name) && isPlainObject(input)
    ? [{ type, id, name, input }]
    : [];
}

const MAX_LINE_LENGTH = 4000;

/**
 * Ordinary words end like the beginning of a key ("task-"), names of classes begin like one, and a
 * word may follow "Bearer".
 */
const KEYS =
  /(?<![A-Za-z0-9])sk-(?=[\w-]{0,99}\d)[\w-]{12,}|(?<=\bbearer\s)(?=\S*\d)[\w.~+/=-]{16,}/gi;

/** The lines of a reply as they may be shown and kept: without keys. */
export function safeReplyLines(text: string, key: string): string[] {
  return text.split("\n").flatMap((line) => {
    const shown = line
      .replaceAll(key, "")
      .replace(KEYS, "")
      .replace(/[\r\0]/g, " ");
    // In pieces, rather than not at all.
    return shown.match(new RegExp(`.{1,${MAX_LINE_LENGTH}}`, "gsu")) ?? [""];
  });
}
