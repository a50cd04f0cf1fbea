import type {
  PluginActionRequest,
  PluginActionResult,
  PluginManagerQuery,
  PluginManagerSnapshot,
} from "../../common/plugins";

export interface PluginRequests {
  "vantor:plugins:snapshot": (query: PluginManagerQuery) => PluginManagerSnapshot;
  /** A refusal is an answer. Some ask for a confirmation and want to be sent again with it. */
  "vantor:plugins:action": (request: PluginActionRequest) => PluginActionResult;
}
