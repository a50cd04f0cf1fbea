import type { MemoryGraphNode, MemoryGraphSession } from "../../common/memory-graph";
import { isProjectNode, projectSizes } from "./graph-model";

export interface GraphPoint {
  id: string;
  x: number;
  y: number;
}

type Place = Omit<GraphPoint, "id">;

export const GRAPH_WIDTH = 1600;
export const GRAPH_HEIGHT = 1000;
const MARGIN = 80;

/** From one hub to the next, and from one document to the next. */
const HUB_DISTANCE = 90;
const DOCUMENT_DISTANCE = 16;
const ATTEMPTS = 12;

/**
 * A place for every node. Hubs stand in the middle, and documents in a ring around theirs. Where a
 * node has once stood, it stays.
 */
export function layoutMemoryGraph(
  nodes: readonly MemoryGraphNode[],
  stored: MemoryGraphSession["positions"] = {},
): GraphPoint[] {
  const sizes = projectSizes(nodes);
  const points = new Map<string, Place>();
  const hubs = new Map<string, Place>();
  /** By project; empty for what belongs to none. */
  const taken = new Map<string, Place[]>();

  function put(id: string, group: string, distance: number, placeOf: (id: string) => Place) {
    const others = taken.get(group) ?? [];
    const place = stored[id] ?? freePlace(id, others, distance, placeOf);
    others.push(place);
    taken.set(group, others);
    points.set(id, place);
    return place;
  }

  for (const node of nodes.filter(isProjectNode)) {
    const place = put(node.id, "", HUB_DISTANCE, inTheMiddle);
    const key = node.project.toLowerCase();
    if (!hubs.has(key)) hubs.set(key, place);
  }
  for (const node of nodes) {
    if (isProjectNode(node)) continue;
    const key = node.project.toLowerCase();
    const hub = hubs.get(key);
    const placeOf = hub ? around(hub, sizes.get(key) ?? 0) : key === "" ? inTheMiddle : anywhere;
    put(node.id, key, DOCUMENT_DISTANCE, placeOf);
  }
  return nodes.map(({ id }) => ({ id, ...(points.get(id) ?? inTheMiddle(id)) }));
}

/**
 * Names that differ in their last letter alone would lie upon each other: others are tried for them.
 * Where there is no place with enough room, the roomiest is taken.
 */
function freePlace(
  id: string,
  taken: readonly Place[],
  distance: number,
  placeOf: (id: string) => Place,
): Place {
  // Squares, since there may be thousands of documents.
  const roomAt = ({ x, y }: Place) =>
    taken.reduce(
      (room, other) => Math.min(room, (other.x - x) ** 2 + (other.y - y) ** 2),
      Infinity,
    );
  let best = placeOf(id);
  let room = roomAt(best);
  for (let attempt = 1; attempt <= ATTEMPTS && room < distance ** 2; attempt += 1) {
    const next = placeOf(`${attempt}${id}`);
    const nextRoom = roomAt(next);
    if (nextRoom > room) [best, room] = [next, nextRoom];
  }
  return best;
}

function inTheMiddle(id: string): Place {
  return {
    x: GRAPH_WIDTH * (0.3 + 0.4 * hash01(id, 1)),
    y: GRAPH_HEIGHT * (0.3 + 0.4 * hash01(id, 2)),
  };
}

function anywhere(id: string): Place {
  return {
    x: MARGIN + hash01(id, 1) * (GRAPH_WIDTH - 2 * MARGIN),
    y: MARGIN + hash01(id, 2) * (GRAPH_HEIGHT - 2 * MARGIN),
  };
}

function around(hub: Place, size: number) {
  const radius = 42 + 13 * Math.sqrt(size);
  return (id: string): Place => {
    const angle = hash01(id, 3) * 2 * Math.PI;
    const distance = radius * (0.48 + 0.52 * hash01(id, 4));
    return { x: hub.x + Math.cos(angle) * distance, y: hub.y + Math.sin(angle) * distance };
  };
}

/** A number from 0 to 1 that depends on nothing but the text: 32-bit FNV-1a. */
export function hash01(text: string, selector: number): number {
  let hash = 0x811c9dc5 ^ selector;
  for (const character of text) {
    hash = Math.imul(hash ^ character.charCodeAt(0), 0x01000193);
  }
  return (hash >>> 0) / 2 ** 32;
}
