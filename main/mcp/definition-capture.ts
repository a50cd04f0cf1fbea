/*
 * Turns the tools that attached servers have listed into JSON snapshots, one file per record that
 * has tools. `createSnapshot` passes each tool through `captureTool`, which shortens its schema
 * with `captureSchema` and sends free text through a redactor. One redactor serves the whole
 * snapshot, so its count covers all tools; the node budget, in contrast, starts anew for each
 * tool. The coverage numbers are taken from the captured tools and therefore have to be computed
 * after them.
 */
import { join } from "node:path";
import { writePrivateFileAtomic } from "../../base/atomic-file";
import { isPlainObject, isString } from "../../common/checks";
import { parseUrl } from "../../common/url";
import type { McpAttachments } from "./attachments";
import type { McpCatalogInfo, McpListedTool } from "./client/tool-list";
import type { McpConnectionRecord } from "./connection-record";

/**
 * For development: a record of how real servers describe their tools, by which the classifier can be
 * judged. What could be a secret or tell of a person is taken out.
 */

const CAPTURE_VERSION = 2;
/**
 * Properties of the root are at depth 1. A node at depth 6 keeps its own facts but loses its
 * children.
 */
const MAX_DEPTH = 6;
/**
 * Once this many nodes are counted, no further node is opened for its children.
 */
const MAX_NODES = 400;
const MAX_PROPERTIES = 200;
const MAX_OPTIONS = 12;

/**
 * The numbers in these texts are written by hand: whoever changes `MAX_DEPTH` or `MAX_NODES` must
 * change the third one too.
 */
const LIMITATIONS = [
  "tools/list is read from the first page only; whether the server offered more is recorded in `catalog.pagination`.",
  "Descriptions are cut at 1000 characters and schemas larger than 32 KB are dropped by Vantor discovery; `completeness` says which.",
  "Nested schemas are kept to a depth of 6 and 400 nodes per tool; a cut is marked on the node and the schema is reported truncated.",
  "Annotation hints are advisory and sent by the server; a tool without them has unknown, not safe, behaviour.",
];

const NUMERIC_CONSTRAINTS = [
  "minimum",
  "maximum",
  "exclusiveMinimum",
  "exclusiveMaximum",
  "multipleOf",
  "minLength",
  "maxLength",
  "minItems",
  "maxItems",
  "minProperties",
  "maxProperties",
];

/**
 * The values come from a server, so each is checked for its type before it is used.
 */
type Schema = Record<string, unknown>;

/** One file for each attached server, in a folder that a developer has named. */
export async function captureDefinitions(
  folder: string,
  { servers }: Pick<McpAttachments, "servers">,
  records: readonly McpConnectionRecord[],
): Promise<void> {
  for (const record of records) {
    const server = servers.get(record.id);
    // A record without an attached server, or with one that listed nothing, leaves no file.
    if (!server || server.tools.length === 0) continue;
    const snapshot = createSnapshot(record, server.tools, server.catalog);
    const file = join(folder, captureFileName(record));
    await writePrivateFileAtomic(file, `${JSON.stringify(snapshot, null, 2)}\n`);
  }
}

function captureFileName({ serviceId, id }: McpConnectionRecord): string {
  return `${serviceId ?? `custom-${id.slice(0, 8)}`}.json`;
}

export function createSnapshot(
  { serviceId, transport, url }: Pick<McpConnectionRecord, "serviceId" | "transport" | "url">,
  listed: readonly McpListedTool[],
  { pagination, skipped }: McpCatalogInfo,
) {
  const redactor = createRedactor();
  // `sort` works in place, so it gets a copy and the caller's list keeps its order.
  const tools = [...listed]
    .sort((one, other) => one.name.localeCompare(other.name))
    .map((tool) => captureTool(tool, redactor.redact));
  // Counts truthy answers: a hint that is false and one that is missing both count as nothing.
  const count = (isMeant: (tool: CapturedTool) => unknown) => tools.filter(isMeant).length;
  return {
    captureVersion: CAPTURE_VERSION,
    source: "vantor-broker-discovery",
    service: serviceId ?? "custom",
    transport,
    origin: parseUrl(url ?? "")?.origin ?? null,
    capturedOn: new Date().toISOString().slice(0, 10),
    catalog: {
      pagination,
      skippedEntries: skipped,
      catalogComplete: pagination === "complete" && skipped === 0,
    },
    limitations: LIMITATIONS,
    coverage: {
      tools: tools.length,
      withDescription: count(({ description }) => description !== undefined),
      withInputSchema: count(({ inputSchema }) => inputSchema),
      withAnnotations: count(({ annotations }) => annotations),
      readOnlyHintTrue: count(({ annotations }) => annotations?.readOnlyHint),
      destructiveHintTrue: count(({ annotations }) => annotations?.destructiveHint),
      openWorldHintTrue: count(({ annotations }) => annotations?.openWorldHint),
      descriptionTruncatedByVantor: count(
        ({ completeness }) => completeness.description === "truncated",
      ),
      schemaOmittedByVantor: count(({ completeness }) => completeness.inputSchema === "omitted"),
      schemaTruncatedByCapture: count(
        ({ completeness }) => completeness.inputSchema === "truncated",
      ),
      redactions: redactor.count(),
    },
    tools,
  };
}

type Redact = (text: string) => string;
type CapturedTool = ReturnType<typeof captureTool>;

function captureTool(tool: McpListedTool, redact: Redact) {
  const { name, description, inputSchema, annotations, discoveryNotes = [] } = tool;
  // The title is free text and is redacted below; the other annotations are passed on unchanged.
  const { title, ...hints } = annotations ?? {};
  const schema = inputSchema && captureSchema(inputSchema, redact);
  const isCut = discoveryNotes.includes("description_truncated");
  const completeness = {
    description: description === undefined ? "absent" : isCut ? "truncated" : "complete",
    inputSchema: schemaCompleteness(schema, discoveryNotes.includes("schema_omitted")),
    annotations: annotations ? "complete" : "absent",
  };
  // Parts that are absent get no key at all, since spreading false or undefined adds nothing.
  // `missing` names them instead, judged by what the server's tool had.
  return {
    name,
    completeness,
    missing: Object.entries({ description, inputSchema, annotations }).flatMap(([part, value]) =>
      value === undefined ? [part] : [],
    ),
    notes: [...discoveryNotes, ...(schema?.isCut ? ["schema_truncated_by_capture"] : [])],
    ...(description !== undefined && { description: redact(description) }),
    ...(schema && { inputSchema: schema.captured }),
    ...(annotations && { annotations: hints }),
    ...(title !== undefined && { title: redact(title) }),
  };
}

function schemaCompleteness(schema: { isCut: boolean } | undefined, isOmitted: boolean): string {
  // A schema that discovery dropped is told apart from one that the server did not send; only the
  // note shows the difference.
  if (!schema) return isOmitted ? "omitted" : "absent";
  return schema.isCut ? "truncated" : "complete";
}

/** Bounded, whatever a server sends. */
function captureSchema(schema: Schema, redact: Redact) {
  // Shared by the whole walk through one tool's schema, so many small branches use up the same
  // budget as one large branch.
  let nodes = 0;
  let isCut = false;

  function properties(node: Schema, depth: number): Schema[] {
    const declared = isPlainObject(node.properties) ? node.properties : {};
    // Sorted by code units, so the order in which a server lists its properties does not change
    // the snapshot.
    const names = Object.keys(declared).sort((one, other) => (one < other ? -1 : 1));
    const required = textsOf(node.required);
    const captured: Schema[] = [];
    for (const name of names.slice(0, MAX_PROPERTIES)) {
      // Checked before each property, because `capture` counts a node as soon as it is called.
      if (nodes >= MAX_NODES) break;
      const value = capture(declared[name], depth);
      captured.push({ name, required: required.includes(name), ...value });
    }
    // Covers both limits at once: of 250 properties 200 are kept, or fewer when the nodes run out,
    // and either way the tool counts as truncated.
    if (captured.length < names.length) isCut = true;
    return captured;
  }

  function capture(value: unknown, depth: number): Schema {
    nodes += 1;
    // A schema may also be a plain true or false; it uses up a node but has no facts to keep.
    if (!isPlainObject(value)) return {};
    const facts = plainFacts(value, redact);
    const variants = ["oneOf", "anyOf", "allOf"].flatMap((kind) => {
      const options = value[kind];
      return Array.isArray(options) ? [{ kind, options }] : [];
    });
    const hasItems = isPlainObject(value.items);
    const hasProperties = isPlainObject(value.properties);
    // A node without children returns before the limits are looked at, so a simple string at depth
    // 6 is complete and not marked as cut.
    if (!hasItems && !hasProperties && variants.length === 0) return facts;
    if (depth >= MAX_DEPTH || nodes >= MAX_NODES) {
      isCut = true;
      return { ...facts, cut: true };
    }
    // Of 15 options 12 are kept, and both the node and the whole tool are marked.
    const isLong = variants.some(({ options }) => options.length > MAX_OPTIONS);
    isCut ||= isLong;
    return {
      ...facts,
      ...(isLong && { cut: true }),
      ...(hasItems && { items: capture(value.items, depth + 1) }),
      ...(hasProperties && { properties: properties(value, depth + 1) }),
      ...(variants.length > 0 && {
        variants: variants.map(({ kind, options }) => ({
          kind,
          options: options.slice(0, MAX_OPTIONS).map((option) => capture(option, depth + 1)),
        })),
      }),
    };
  }

  const { additionalProperties } = schema;
  const type = typeOf(schema.type);
  // The root is not counted as a node. `properties` must have run before `isCut` is read for the
  // result.
  const captured = {
    properties: properties(schema, 1),
    ...(type && { type }),
    ...(Array.isArray(schema.required) && { required: textsOf(schema.required).sort() }),
    ...(typeof additionalProperties === "boolean" && { additionalProperties }),
  };
  return { captured, isCut };
}

function plainFacts(schema: Schema, redact: Redact): Schema {
  const { description, format, nullable, pattern, default: value, additionalProperties } = schema;
  const type = typeOf(schema.type);
  // A constraint of another type is left out, such as the boolean `exclusiveMinimum` of older JSON
  // Schema drafts.
  const constraints = [...NUMERIC_CONSTRAINTS, "uniqueItems"].flatMap((name) => {
    const wanted = name === "uniqueItems" ? "boolean" : "number";
    return typeof schema[name] === wanted ? [[name, schema[name]] as const] : [];
  });
  // Defaults that are texts, lists or objects are dropped, as they could hold anything.
  const isPlain = typeof value === "boolean" || typeof value === "number";
  return {
    ...(type && { type }),
    ...(isString(description) && { description: redact(description.slice(0, 1000)) }),
    ...(isString(format) && format.length <= 40 && { format }),
    ...(nullable === true && { nullable }),
    ...enumFacts(schema.enum),
    ...(constraints.length > 0 && { constraints: Object.fromEntries(constraints) }),
    ...(isString(pattern) && pattern.length <= 200 && { pattern: redact(pattern) }),
    ...(isPlain && { default: value }),
    ...(typeof additionalProperties === "boolean" && { additionalProperties }),
  };
}

/** Long lists, and values that could name somebody, are left out. */
function enumFacts(values: unknown): Schema {
  if (!Array.isArray(values)) return {};
  const texts = textsOf(values);
  // One text with an @, white space or more than 40 characters drops the whole list: `asc` and
  // `desc` stay, while a list with a mail address becomes `enumOmitted`.
  const isHarmless = texts.every((text) => /^[^@\s]{0,40}$/.test(text));
  return texts.length <= 50 && isHarmless ? { enum: texts } : { enumOmitted: true };
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(isString) : [];
}

function typeOf(type: unknown): string {
  // A list such as `["string", "null"]` becomes `string|null`. Without a usable type the result is
  // falsy, and the callers leave the key out.
  return isString(type) ? type : textsOf(type).join("|");
}

/**
 * Order matters, since each rule works on what the previous ones left. `Bearer` takes its token
 * along before the token rules could count it again, and the rule for long runs of characters
 * comes last, so that known forms get their more telling names.
 */
const REDACTIONS: readonly (readonly [pattern: RegExp, text: string])[] = [
  [/\bBearer\s+[\w.~+/=-]{8,}/g, "Bearer <redacted>"],
  [/\b[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/g, "<email>"],
  [/\b[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\b/gi, "<uuid>"],
  [/https?:\/\/[^\s)"'<>]+/g, "<url>"],
  [
    /\b(?:gh[pousr]_|github_pat_|glpat-|xox[abposr]-|lin_(?:api|oauth)_|ntn_|secret_|sk-|sntry[su]_|sbp_|ATATT)[\w-]{8,}/g,
    "<token>",
  ],
  [/\b[A-Za-z0-9+/_-]{32,}={0,2}(?![A-Za-z0-9+/_=-])/g, "<redacted>"],
];

/** Takes out what could be a secret or a person's, and counts. */
function createRedactor() {
  let count = 0;
  return {
    count: () => count,
    redact(text: string): string {
      return REDACTIONS.reduce(
        (rest, [pattern, replacement]) =>
          rest.replace(pattern, (found) => {
            const url = replacement === "<url>" ? parseUrl(found) : undefined;
            const plain = url && url.origin + url.pathname;
            const isWhole = url && !url.username && !url.password && !url.search && !url.hash;
            if (!isWhole) count += 1;
            return plain ?? replacement;
          }),
        text,
      );
    },
  };
}
