/*
 * Judges a tool by its listing and gives it a kind, a confidence and the action that follows from
 * the kind. The name comes first, then a schema that makes the tool a gateway turns a read into
 * unknown, and last weigh takes in hints and description.
 */
import type { McpToolAction } from "../../../common/mcp-connections";
import { isGateway } from "./schema-arguments";
import { type NameReading, nameWords, readToolName, verbClass } from "./tool-words";

export const MCP_TOOL_KINDS = [
  "read",
  "sensitive_read",
  "write",
  "destructive",
  "unknown",
] as const;
export type McpToolKind = (typeof MCP_TOOL_KINDS)[number];

export const MCP_CONFIDENCES = ["high", "medium", "low"] as const;
export type McpConfidence = (typeof MCP_CONFIDENCES)[number];

/** Raised when the rules below change: older decisions are then made anew. */
export const MCP_CLASSIFIER_VERSION = 2;

/** A tool as its server lists it, which may lie. */
export interface McpToolDefinition {
  name: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
  annotations?: Record<string, unknown>;
}

export interface McpToolAssessment {
  kind: McpToolKind;
  action: McpToolAction;
  confidence: McpConfidence;
}

/** Nothing is taken for Read on the word of a server: that is for the user to decide. */
const ACTIONS: Record<McpToolKind, McpToolAction> = {
  read: "mcp.unknown",
  sensitive_read: "mcp.unknown",
  unknown: "mcp.unknown",
  write: "mcp.write",
  destructive: "mcp.delete",
};

/**
 * Only reads give way to a gateway: get_data with an sql argument becomes unknown, while
 * delete_issue with one stays destructive.
 */
export function assessMcpTool(definition: McpToolDefinition): McpToolAssessment {
  const name = readToolName(definition.name);
  const gateway = name.verb === "gateway" || isGateway(definition.inputSchema);
  const byName = kindByName(name);
  const isRead = byName === "read" || byName === "sensitive_read";
  const [kind, confidence] = weigh(gateway && isRead ? "unknown" : byName, gateway, definition);
  return { kind, action: ACTIONS[kind], confidence };
}

/**
 * The order of the checks is the rule: the worst reading wins, so fetch_and_delete is destructive
 * although its verb reads.
 */
function kindByName({ verb, destructive, following, changesObject, sensitive }: NameReading) {
  const does = (what: string) => verb === what || following.some((each) => each === what);
  if (destructive || does("destructive")) return "destructive";
  if (does("write") || following.includes("gateway")) return "write";
  if (verb === "gateway") return changesObject ? "write" : "unknown";
  if (verb === "read") return sensitive ? "sensitive_read" : "read";
  return "unknown";
}

/** Hints and description can only make a tool look worse. */
function weigh(
  kind: McpToolKind,
  gateway: boolean,
  { description, annotations = {} }: McpToolDefinition,
): [McpToolKind, McpConfidence] {
  // These values are of unknown type, so only a real true or false counts; the string "true" has
  // no effect.
  const { readOnlyHint, destructiveHint, openWorldHint } = annotations;
  if (kind === "write" || kind === "destructive") return [kind, "high"];
  if (kind === "unknown") {
    // Returns before the hints are looked at, so destructiveHint doesn't change a gateway.
    if (gateway) return [kind, "medium"];
    return [destructiveHint === true ? "destructive" : kind, "low"];
  }
  if (readOnlyHint === false) return ["unknown", "low"];
  if (destructiveHint === true) return ["destructive", "low"];
  if (describesChange(description) || openWorldHint === true) return ["unknown", "low"];
  // Only the two read kinds get here, and readOnlyHint raises their confidence but not their kind.
  return [kind, readOnlyHint === true ? "high" : "medium"];
}

const FOR_GOOD = /\b(?:permanently|irreversibl[ey]|can(?:no|')t be undone)\b/i;

function describesChange(description = ""): boolean {
  if (FOR_GOOD.test(description)) return true;
  // Trimmed first, or a leading line break would make the first sentence empty.
  const [sentence = ""] = description.trim().split(/[.\r\n]/, 1);
  const [first = ""] = nameWords(sentence);
  // An empty description gives an empty word, which has no class and so describes no change.
  return ["write", "destructive"].includes(verbClass(first) ?? "");
}
