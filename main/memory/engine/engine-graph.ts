/*
 * Turns the untyped graph that the engine answers with into a typed one that can be displayed.
 * Nodes are read first, because a link is kept only if both its ends name a node that was kept.
 * The totals are counted from what is left, so they agree with the lists beside them.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { REDACTED } from "../../../common/durable-text";
import { emptyMemoryGraph, type MemoryGraph } from "../../../common/memory-graph";
import { safeText } from "../../../common/safe-text";

type Fields = Record<string, unknown>;

const TEXT_LENGTH = 160;
const TYPE_LENGTH = 40;

/** The engine's graph, with texts that may be shown. Links that lead nowhere are left out. */
export function parseMemoryGraph(graph: unknown): MemoryGraph {
  if (!isPlainObject(graph)) return emptyMemoryGraph();
  const nodes = rows(graph.nodes).flatMap((node) => {
    const id = shown(node, "id");
    if (id === "") return [];
    return {
      id,
      type: shown(node, "type", TYPE_LENGTH) || "document",
      kind: shown(node, "kind"),
      project: shown(node, "project"),
      title: shown(node, "title") || id,
      status: shown(node, "status"),
      sourceType: shown(node, "source_type") || shown(node, "sourceType"),
      stale: node.stale === true,
      degree: count(node, "degree") ?? 0,
    };
  });
  // Link ends are cleaned and shortened by the same `shown` with the same length as these ids, so
  // both sides still match. An empty end never matches, as no node with an empty id gets this far.
  const ids = new Set(nodes.map(({ id }) => id));
  const links = rows(graph.links).flatMap((link) => {
    const source = shown(link, "source");
    const target = shown(link, "target");
    if (!ids.has(source) || !ids.has(target)) return [];
    const type = shown(link, "type", TYPE_LENGTH) || "document";
    return { source, target, type, weight: count(link, "weight") ?? 1 };
  });
  // Whatever isn't a project counts as a document, whatever its type: 5 nodes with 2 projects give
  // 3 documents.
  const projects = nodes.filter(({ type }) => type.toLowerCase() === "project").length;
  const documents = nodes.length - projects;
  return { nodes, links, documents, projects, linkCount: links.length };
}

function rows(list: unknown): Fields[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}

/** Empty for what must not be shown. */
function shown(fields: Fields, key: string, length = TEXT_LENGTH): string {
  const value = fields[key];
  const text = isString(value) ? safeText(value, length) : "";
  return text === REDACTED ? "" : text;
}

/**
 * Undefined instead of 0 for what is no finite number, so that the caller picks the default: 0 for
 * a degree, 1 for a weight. 2.9 becomes 2, and the text "3" gives undefined.
 */
function count(fields: Fields, key: string): number | undefined {
  return Number.isFinite(fields[key]) ? Math.trunc(fields[key] as number) : undefined;
}
