/*
 * Keeps the state of the memory graph in a JSON file and makes a full session of whatever is read
 * back. Reading has two stages: `parseStoredSession` throws for a value that is no object or has
 * another schema version, then `parseMemoryGraphSession` mends the fields one by one without
 * throwing. Only the first stage can lead to a file being treated as broken.
 */
import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { isPlainObject, isString } from "../../../common/checks";
import { lazy } from "../../../common/lazy";
import { emptyMemoryGraphSession, type MemoryGraphSession } from "../../../common/memory-graph";

/** Nodes that open and close a project are placed anew each time. */
const UNKEPT_NODE = "toggle:";

export type MemoryGraphSessions = ReturnType<typeof createMemoryGraphSession>;

/** How the user left the memory graph, in `memory-graph.json`. */
export function createMemoryGraphSession(userDataRoot: string) {
  const store = createJsonStore<MemoryGraphSession>({
    path: join(userDataRoot, "memory-graph.json"),
    parse: parseStoredSession,
    empty: emptyMemoryGraphSession,
    // Both lists are sorted as copies, so the file does not depend on the order in which nodes
    // were opened, and the caller's session stays as it was.
    serialize: ({ hours, expanded, hiddenKinds, positions, scale, panX, panY }) => ({
      schemaVersion: 1,
      hours,
      expanded: expanded.toSorted(collator().compare),
      hiddenKinds: hiddenKinds.toSorted(collator().compare),
      positions,
      scale,
      panX,
      panY,
    }),
    broken: "keep",
  });
  return {
    get: store.load,
    // Replaces the whole session; nothing of the stored one is merged in.
    async set(session: MemoryGraphSession): Promise<void> {
      await store.update(() => session);
    },
  };
}

const collator = lazy(() => new Intl.Collator(undefined, { sensitivity: "accent" }));

function parseStoredSession(value: unknown): MemoryGraphSession {
  if (!isPlainObject(value)) throw new Error("Not a session of the memory graph");
  // A file without a version counts as version 1.
  const { schemaVersion = 1 } = value;
  if (schemaVersion !== 1) throw new Error("A later version's session of the memory graph");
  return parseMemoryGraphSession(value);
}

/** Refuses nothing: what is missing or wrong gets its default. */
export function parseMemoryGraphSession(value: unknown): MemoryGraphSession {
  const fields = isPlainObject(value) ? value : {};
  const { scale, panX, panY } = emptyMemoryGraphSession();
  // Cut before the check below: 36.9 gives 36, while 0.5 gives 0 and so ends as null, like -5.
  const hours = Math.trunc(numberOr(fields.hours, 0));
  return {
    expanded: textsIn(fields.expanded),
    hiddenKinds: textsIn(fields.hiddenKinds),
    hours: hours > 0 ? hours : null,
    positions: pointsIn(fields.positions),
    scale: numberOr(fields.scale, scale),
    panX: numberOr(fields.panX, panX),
    panY: numberOr(fields.panY, panY),
  };
}

function numberOr(value: unknown, otherwise: number): number {
  // `Number.isFinite` converts nothing, so the text "168" gets the default, as do NaN and
  // infinity.
  return Number.isFinite(value) ? (value as number) : otherwise;
}

function textsIn(value: unknown): string[] {
  const list = Array.isArray(value) ? value : [];
  return list.filter(isString).filter((text) => text.trim() !== "");
}

function pointsIn(value: unknown): MemoryGraphSession["positions"] {
  const points = Object.entries(isPlainObject(value) ? value : {}).flatMap(([id, point]) => {
    const { x, y } = isPlainObject(point) ? point : {};
    // A point needs both coordinates. It is built anew from them, so further fields such as `z`
    // are dropped.
    const isKept = Number.isFinite(x) && Number.isFinite(y) && !id.startsWith(UNKEPT_NODE);
    return isKept ? [[id, { x: x as number, y: y as number }] as const] : [];
  });
  return Object.fromEntries(points);
}
