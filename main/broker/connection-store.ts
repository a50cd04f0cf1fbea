/*
 * Ties the file connections.json to the record parser, which checks what is read, and to
 * `storedRecord`, which shapes what is written. Reading is strict: one bad entry fails the whole
 * list.
 */
import { join } from "node:path";
import { createJsonStore, type JsonStore } from "../../base/json-store";
import { isPlainObject } from "../../common/checks";
import type { ConnectionRecord } from "../../common/connections";
import { hasSecretKey, parseConnectionRecord, storedRecord } from "./connection-record";

export type BrokerConnectionStore = JsonStore<ConnectionRecord[]>;

/** The saved connections. One that is wrong sets the whole file aside: none is loaded by half. */
export function createBrokerConnectionStore(userDataRoot: string): BrokerConnectionStore {
  return createJsonStore<ConnectionRecord[]>({
    path: join(userDataRoot, "connections.json"),
    parse: parseConnections,
    empty: () => [],
    serialize: (records) => ({ connections: records.map(storedRecord) }),
    indent: 2,
    ownerOnly: true,
  });
}

function parseConnections(value: unknown): ConnectionRecord[] {
  // Searched before the records are parsed, because parsing drops unknown keys and would hide a
  // secret in one of them.
  const listed = isPlainObject(value) && !hasSecretKey(value) ? value.connections : undefined;
  if (!Array.isArray(listed)) throw new Error("Not a list of connections");
  const records = listed.map(parseConnectionRecord).filter((record) => record !== undefined);
  const ids = new Set(records.map(({ id }) => id));
  // Compares with the unfiltered list, so one test finds both flaws: of three entries, an invalid
  // one or a repeated id leaves two ids. An empty list passes.
  if (ids.size < listed.length) throw new Error("A connection is invalid or stands twice");
  return records;
}
