/*
 * Turns a server's answer to tools/list into bounded entries that can be shown to agents. Each raw
 * entry is checked by name, then hashed and assessed from its uncut definition, while the shown
 * fields are cut to size. Unusable entries are dropped and counted rather than failing the
 * listing.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { isMcpToolName } from "../connection-record";
import { mcpDefinitionHash } from "../tools/server-identity";
import { assessMcpTool, type McpToolAssessment } from "../tools/tool-assessment";

/** One tool of an attached server, with as much of its definition as agents are shown. */
export interface McpListedTool extends McpToolAssessment {
  name: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
  annotations?: McpToolAnnotations;
  /** What the definition was cut by. */
  discoveryNotes?: ("description_truncated" | "schema_omitted")[];
  /** Stands for the whole definition, also for what was cut. */
  definitionHash: string;
  definitionComplete: boolean;
}

interface McpToolAnnotations extends Partial<Record<Hint, boolean>> {
  title?: string;
}

/** What the listing tells about the server's tools as a whole. */
export interface McpCatalogInfo {
  pagination: "complete" | "more_available" | "unknown";
  /** Entries that could not be used. */
  skipped: number;
}

export interface McpToolList {
  tools: McpListedTool[];
  catalog: McpCatalogInfo;
}

/** A server that lists more has lost its senses. */
const MAX_LISTED_TOOLS = 10_000;
const MAX_DESCRIPTION_LENGTH = 1000;
const MAX_SCHEMA_LENGTH = 32_000;
const MAX_TITLE_LENGTH = 200;

const HINTS = ["readOnlyHint", "destructiveHint", "idempotentHint", "openWorldHint"] as const;
type Hint = (typeof HINTS)[number];

/**
 * Returned for an answer of the wrong shape; "unknown" sets it apart from a server that lists no
 * tools, which gives "complete". It is one shared object, so callers must not change it.
 */
export const UNKNOWN_TOOLS: McpToolList = {
  tools: [],
  catalog: { pagination: "unknown", skipped: 0 },
};

/** Reads the answer to `tools/list`. Only its first page is ever asked for. */
export function readToolList(result: unknown): McpToolList {
  if (!isPlainObject(result) || !Array.isArray(result.tools)) return UNKNOWN_TOOLS;
  // The limit comes before the reading, so entries past it count as skipped: of 10,050 entries
  // with 3 bad ones among the first 10,000, 9,997 are kept and 53 skipped.
  const tools = result.tools
    .slice(0, MAX_LISTED_TOOLS)
    .map(readTool)
    .filter((tool) => tool !== undefined);
  const { nextCursor } = result;
  // An empty cursor is taken as the end of the list.
  const hasMore = isString(nextCursor) && nextCursor !== "";
  return {
    tools,
    catalog: {
      pagination: hasMore ? "more_available" : "complete",
      skipped: result.tools.length - tools.length,
    },
  };
}

function readTool(value: unknown): McpListedTool | undefined {
  if (!isPlainObject(value) || !isMcpToolName(value.name)) return undefined;
  const { name } = value;
  const description = isString(value.description) ? value.description : undefined;
  const inputSchema = isPlainObject(value.inputSchema) ? value.inputSchema : undefined;
  const annotations = isPlainObject(value.annotations) ? value.annotations : undefined;
  // Holds the uncut values for the hash and the assessment, so both are also given what follows
  // the 1,000th character of a description.
  const definition = {
    name,
    ...(description !== undefined && { description }),
    ...(inputSchema && { inputSchema }),
    ...(annotations && { annotations }),
  };

  const isCut = (description?.length ?? 0) > MAX_DESCRIPTION_LENGTH;
  // A schema cut in the middle would be no schema, so it is left out whole. Its length is that of
  // its JSON text.
  const isOmitted = inputSchema && JSON.stringify(inputSchema).length > MAX_SCHEMA_LENGTH;
  const discoveryNotes = [
    ...(isCut ? (["description_truncated"] as const) : []),
    ...(isOmitted ? (["schema_omitted"] as const) : []),
  ];
  const shown = annotations && boundedAnnotations(annotations);
  return {
    name,
    ...assessMcpTool(definition),
    ...(description !== undefined && {
      description: description.slice(0, MAX_DESCRIPTION_LENGTH),
    }),
    ...(inputSchema && !isOmitted && { inputSchema }),
    ...(shown && Object.keys(shown).length > 0 && { annotations: shown }),
    ...(discoveryNotes.length > 0 && { discoveryNotes }),
    definitionHash: mcpDefinitionHash(definition),
    definitionComplete: discoveryNotes.length === 0,
  };
}

function boundedAnnotations(annotations: Record<string, unknown>): McpToolAnnotations {
  const { title } = annotations;
  // A hint that is not a boolean, such as "true" in quotes, is dropped, not converted.
  const hints = HINTS.flatMap((hint) => {
    const value = annotations[hint];
    return typeof value === "boolean" ? [[hint, value] as const] : [];
  });
  // A title of 201 characters is left out, not shortened.
  return {
    ...Object.fromEntries(hints),
    ...(isString(title) && title.length <= MAX_TITLE_LENGTH && { title }),
  };
}
