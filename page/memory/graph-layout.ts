import type { MemoryGraphNode, MemoryGraphSession } from "../../common/memory-graph";
import { isProjectNode, projectSizes } from "./graph-model";

export interface GraphPoint {
  id: string;
  x: number;
  y: number;
}

export const GRAPH_WIDTH = 1600;
export const GRAPH_HEIGHT = 1000;
const MARGIN = 80;

/**
 * A place for every node, by nothing but its id and its project: it is the same on every day. Hubs
 * stand in the middle, and documents in a ring around theirs.
 */
export function layoutMemoryGraph(
  nodes: readonly MemoryGraphNode[],
  width = GRAPH_WIDTH,
  height = GRAPH_HEIGHT,
): GraphPoint[] {
  const sizes = projectSizes(nodes);
  const hubs = new Map<string, GraphPoint>();
  for (const node of nodes) {
    const key = node.project.toLowerCase();
    if (isProjectNode(node) && !hubs.has(key)) hubs.set(key, inTheMiddle(node.id));
  }

  function inTheMiddle(id: string): GraphPoint {
    const x = width * (0.3 + 0.4 * hash01(id, 1));
    return { id, x, y: height * (0.3 + 0.4 * hash01(id, 2)) };
  }

  function anywhere(id: string): GraphPoint {
    const along = (length: number, selector: number) =>
      MARGIN + hash01(id, selector) * Math.max(40, length - 2 * MARGIN);
    return { id, x: along(width, 1), y: along(height, 2) };
  }

  return nodes.map((node) => {
    const { id } = node;
    const key = node.project.toLowerCase();
    if (isProjectNode(node) || key === "") return inTheMiddle(id);
    const hub = hubs.get(key);
    if (!hub) return anywhere(id);
    const radius = 42 + 13 * Math.sqrt(sizes.get(key) ?? 0);
    const angle = hash01(id, 3) * 2 * Math.PI;
    const distance = radius * (0.48 + 0.52 * hash01(id, 4));
    return { id, x: hub.x + Math.cos(angle) * distance, y: hub.y + Math.sin(angle) * distance };
  });
}

/** Where a node has once stood, it stays. */
export function graphNodePoints(
  nodes: readonly MemoryGraphNode[],
  stored: MemoryGraphSession["positions"],
): GraphPoint[] {
  return layoutMemoryGraph(nodes).map((point) => ({ ...point, ...stored[point.id] }));
}

/** A number from 0 to 1 that looks random but depends on nothing else: 32-bit FNV-1a. */
export function hash01(text: string, selector: number): number {
  let hash = 0x811c9dc5 ^ selector;
  for (const character of text) {
    hash = Math.imul(hash ^ character.charCodeAt(0), 0x01000193);
  }
  return (hash >>> 0) / 2 ** 32;
}
