import { join } from "node:path";
import { createPluginFile } from "../plugin-file";
import { recordList } from "../plugin-listing";
import { fromStored, type PluginConnection, toStored } from "./connection-record";

export type PluginConnectionOutcome =
  { ok: true; id?: string } | { ok: false; error: string; mustConfirm?: true };

interface PluginConnectionEvent {
  name: `connection.${string}`;
  connection_id: string;
  message: string;
}

export type PluginConnectionStore = ReturnType<typeof createPluginConnectionStore>;
type Connections = ReadonlyMap<string, PluginConnection>;

export const OK = { ok: true } as const;
export const refused = (error: string) => ({ ok: false, error }) as const;
export const NOT_FOUND = refused("Connection was not found.");

/**
 * The connections of all plug-ins. A live one is one that was not removed: what was removed stays,
 * so that its id is never given again.
 */
export function createPluginConnectionStore(userDataRoot: string) {
  const file = createPluginFile<Connections>({
    path: join(userDataRoot, "plugin-connections.json"),
    title: "plugin connections",
    blankIsEmpty: true,
    read({ connections }) {
      const known = recordList(connections).flatMap((stored) => fromStored(stored) ?? []);
      return new Map(known.map((connection) => [connection.id, connection]));
    },
    write: (all) => ({ connections: [...all.values()].map(toStored) }),
  });
  const events: PluginConnectionEvent[] = [];

  function all(): Connections {
    if (file.isLoaded()) return file.current();
    throw new Error("Plugin connections were read before the store loaded.");
  }

  function live(id: string): PluginConnection | undefined {
    const connection = all().get(id);
    return connection?.removed ? undefined : connection;
  }

  /** What the user has disabled stays so, whatever a test finds out. */
  function put(connection: PluginConnection): void {
    const isHeld = connection.disabled && !connection.removed;
    const next = isHeld ? { ...connection, state: "disabled" } : connection;
    file.replace(new Map(all()).set(next.id, next));
  }

  function record(name: PluginConnectionEvent["name"], id: string, message: string): void {
    events.push({ name, connection_id: id, message });
  }

  return {
    load: file.load,
    save: file.save,
    get: (id: string) => all().get(id),
    live,
    list: (pluginId?: string): PluginConnection[] =>
      [...all().values()].filter(
        ({ plugin_id, removed }) => !removed && (pluginId ?? plugin_id) === plugin_id,
      ),
    put,
    record,

    /** Changes a live connection. With a name, it is also an event. */
    change(
      id: string,
      apply: (connection: PluginConnection) => PluginConnection,
      event?: PluginConnectionEvent["name"],
      message?: string,
    ): PluginConnectionOutcome {
      const connection = live(id);
      if (!connection) return NOT_FOUND;
      put(apply(connection));
      if (event) record(event, id, message ?? connection.name);
      return OK;
    },

    nextId(): string {
      const numbers = [...all().keys()].map((id) => Number(/^conn_(\d{1,15})$/.exec(id)?.[1] ?? 0));
      return `conn_${Math.max(0, ...numbers) + 1}`;
    },

    /** What has happened to connections since Vantor started, the oldest first. */
    audit: (): readonly PluginConnectionEvent[] => [...events],
  };
}
