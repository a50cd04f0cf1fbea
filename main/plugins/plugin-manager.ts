/*
 * Ties the store, the connections and the marketplace together behind two calls, `snapshot` and
 * `action`. Both first wait for one shared load. An action is looked up by name, run, remembered
 * as the last one and, if it succeeded, saved; a snapshot is built from what is in memory at that
 * moment. The catalogue is held here alone and is replaced as a whole on each refresh.
 */
import type {
  PluginActionPayload,
  PluginActionResult,
  PluginManagerQuery,
  PluginManagerSnapshot,
} from "../../common/plugins";
import { connectionActions, type PluginAction } from "./connection-actions";
import { createPluginConnections } from "./connections/connections";
import { NO_PROBE, type PluginProbe } from "./connections/probe";
import { EMPTY_CATALOG, readMarketplace } from "./marketplace";
import { createPluginActions } from "./plugin-actions";
import { createPluginStore } from "./plugin-store";
import { snapshotOf } from "./plugin-views";

interface PluginManagerInput {
  userDataRoot: string;
  hostVersion: string;
  /** Holds the marketplace that Vantor brings along. */
  bundledRoot: string;
  probe?: PluginProbe;
}

export type PluginManager = ReturnType<typeof createPluginManager>;

/** Everything about plug-ins: what is offered, what is installed, and their connections. */
export function createPluginManager(input: PluginManagerInput) {
  const { userDataRoot, hostVersion, bundledRoot, probe = NO_PROBE } = input;
  const store = createPluginStore(userDataRoot, hostVersion);
  const installed = (id: string) => store.current().installed.get(id);
  const connections = createPluginConnections({
    userDataRoot,
    probe,
    // Asked anew on each call, so the types follow an update or a rollback. A plug-in that isn't
    // installed has none.
    typesOf: (pluginId) => installed(pluginId)?.listing.connection_types ?? [],
  });
  let catalog = EMPTY_CATALOG;
  let lastAction: PluginActionResult = { ok: true, message: "" };
  let ready: Promise<void> | undefined;

  // The catalogue goes in as a function because a refresh assigns a new one. Passed as a value, it
  // would stay EMPTY_CATALOG for good.
  const plugins = createPluginActions({ store, connections, catalog: () => catalog });
  // A Map finds just the names entered here, whereas a plain object would also find inherited ones
  // such as "toString".
  const actions = new Map<string, PluginAction>([
    ["install", ({ id }) => plugins.install(id)],
    ["enable", ({ id, acknowledge }) => plugins.enable(id, acknowledge)],
    ["disable", ({ id }) => plugins.disable(id)],
    ["uninstall", ({ id, confirm }) => plugins.uninstall(id, confirm)],
    ["update", ({ id, confirm }) => plugins.applyUpdate(id, confirm)],
    ["rollback", ({ id }) => plugins.rollback(id)],
    ["reset", plugins.reset],
    ["update-policy", ({ notify, auto_patch }) => plugins.changePolicy(notify, auto_patch)],
    ["refresh-marketplace", refreshMarketplace],
    ...Object.entries(connectionActions(connections, (id) => installed(id) !== undefined)),
  ]);

  async function refreshMarketplace(): Promise<PluginActionResult> {
    catalog = await readMarketplace(userDataRoot, bundledRoot);
    const nothing = catalog.listings.size === 0;
    const message = `Plugin marketplace refreshed.${nothing ? " No local marketplace manifest is available." : ""}`;
    return { ok: true, message };
  }

  async function load() {
    // Both at once: where both files are broken, the user has to start Vantor again but once.
    await Promise.all([store.load(), connections.load()]);
    // Reached only when both stores have loaded, so with a broken file the catalogue stays empty.
    await refreshMarketplace();
  }

  function ensureLoaded(): Promise<void> {
    // Requests that come in during the load share its promise, and after success it is kept, so
    // loading happens once. After a failure it is forgotten, and the next request tries again.
    ready ??= load().catch((error) => {
      ready = undefined;
      throw error;
    });
    return ready;
  }

  return {
    async snapshot(query: PluginManagerQuery): Promise<PluginManagerSnapshot> {
      await ensureLoaded();
      return snapshotOf(query, { state: store.current(), catalog, connections, lastAction });
    },

    async action(name: string, payload: PluginActionPayload): Promise<PluginActionResult> {
      await ensureLoaded();
      const run = actions.get(name);
      // An unknown name leaves `run` undefined and gives the answer below. If an action throws,
      // neither `lastAction` nor the files are touched here.
      const result = (await run?.(payload)) ?? {
        ok: false,
        message: `Unsupported plugin action: ${name}`,
      };
      lastAction = result;
      // A refusal is remembered but writes nothing. Both files are written after any success,
      // since an action may change plug-ins and connections alike.
      if (result.ok) {
        await store.save();
        await connections.save();
      }
      return result;
    },
  };
}
