/*
 * Connects two bridge channels to the plug-in manager. What a page sends is unknown data, so a
 * parser rebuilds it field by field before the manager gets it, and fields that aren't listed here
 * are dropped. A query is always answered, while an action without a name is refused.
 */
import {
  PLUGIN_MANAGER_ACTION_CHANNEL,
  PLUGIN_MANAGER_SNAPSHOT_CHANNEL,
} from "../../bridge/channels";
import { isPlainObject } from "../../common/checks";
import type { PluginActionPayload, PluginManagerQuery } from "../../common/plugins";
import { handle } from "../core/requests";
import type { Services } from "../services";
import { textOr } from "./plugin-listing";

/** Registers every request channel of this subsystem. */
export function registerPluginRequests({ requirePlugins }: Services): void {
  // `requirePlugins` is called inside the handler, so registering the channels doesn't create the
  // manager yet.
  handle(PLUGIN_MANAGER_SNAPSHOT_CHANNEL, parsePluginManagerQuery, (query) =>
    requirePlugins().snapshot(query),
  );
  handle(PLUGIN_MANAGER_ACTION_CHANNEL, parsePluginManagerAction, ({ action, payload }) =>
    requirePlugins().action(action, payload),
  );
}

/** Never refuses: what is missing is empty. */
export function parsePluginManagerQuery(value: unknown): PluginManagerQuery {
  // A value that is no object asks for the browse tab. An object without a tab gives "", which the
  // snapshot reads as browse as well.
  const query = isPlainObject(value) ? value : { tab: "browse" };
  const text = (key: keyof PluginManagerQuery) => textOr(query[key], "");
  return {
    tab: text("tab"),
    search: text("search"),
    filter: text("filter"),
    detail_id: text("detail_id"),
    connection_id: text("connection_id"),
  };
}

export function parsePluginManagerAction(value: unknown): {
  action: string;
  payload: PluginActionPayload;
} {
  const request = isPlainObject(value) ? value : {};
  const action = textOr(request.action, "");
  // A request that is no object ends here too, as its action is empty. Whether the name is a known
  // one isn't checked here.
  if (action === "") throw new Error("Rejected plugin action");
  return { action, payload: readPayload(isPlainObject(request.payload) ? request.payload : {}) };
}

function readPayload(payload: Record<string, unknown>): PluginActionPayload {
  const text = (key: keyof PluginActionPayload) => textOr(payload[key], "");
  // Only a literal true counts, so "true" or 1 leaves a flag such as `confirm` off. `notify` works
  // the other way: it is on unless it is exactly false.
  const flag = (key: keyof PluginActionPayload) => payload[key] === true;
  return {
    id: text("id"),
    plugin_id: text("plugin_id"),
    connection_id: text("connection_id"),
    type: text("type"),
    name: text("name"),
    auth: text("auth"),
    values: payload.values,
    scope: text("scope"),
    environment: text("environment"),
    confirm: flag("confirm"),
    acknowledge: flag("acknowledge"),
    notify: payload.notify !== false,
    auto_patch: flag("auto_patch"),
    preferences: flag("preferences"),
    connections: flag("connections"),
    resources: flag("resources"),
    bindings: flag("bindings"),
    storage: flag("storage"),
  };
}
