import { isString } from "./checks";

// Snake case throughout: packages and both plug-in stores spell their fields so.

/** In the order in which they are offered. The two that others work with must be confirmed. */
export const CONNECTION_ENVIRONMENTS = [
  "local",
  "development",
  "test",
  "staging",
  "production",
  "unknown",
] as const;
export type ConnectionEnvironment = (typeof CONNECTION_ENVIRONMENTS)[number];

export const UNINSTALL_BODY = [
  "This will remove the plugin package, runtime state, connection configuration, cached resources, and scope bindings.",
  "This will not remove shared Keyring credentials, historical Jobs, or audit history.",
].join("\n\n");

const REFERENCE_MARKS = ["keyring://", "1password://", "$"];

/** Names a credential that is kept elsewhere. Nothing behind the mark is looked at. */
export function isCredentialReference(value: unknown): value is string {
  return isString(value) && REFERENCE_MARKS.some((mark) => value.startsWith(mark));
}

export const PLUGIN_TABS = ["browse", "installed", "attention"] as const;
export type PluginTab = (typeof PLUGIN_TABS)[number];

export interface PluginManagerQuery {
  /** Any other text than a tab's serves the installed plug-ins, and an empty one "browse". */
  tab: string;
  search: string;
  filter: string;
  /** The plug-in whose detail is open, or none. */
  detail_id: string;
  /** The connection whose form is open, or none. */
  connection_id: string;
}

/** Each action reads its own few of these; what is missing counts as empty or as not set. */
export interface PluginActionPayload {
  id: string;
  plugin_id: string;
  connection_id: string;
  type: string;
  name: string;
  auth: string;
  values: unknown;
  scope: string;
  environment: string;
  /** The user has agreed to what the first answer asked. */
  confirm: boolean;
  /** The user has read why the plug-in was disabled. */
  acknowledge: boolean;
  /** Set unless it is false. */
  notify: boolean;
  auto_patch: boolean;
  /** What a reset clears. */
  preferences: boolean;
  connections: boolean;
  resources: boolean;
  bindings: boolean;
  storage: boolean;
}

export interface PluginActionRequest {
  action: string;
  payload: Partial<PluginActionPayload>;
}

export interface PluginActionResult {
  ok: boolean;
  code?: string;
  message: string;
  /** Of the connection that was added. */
  id?: string;
}

/** The labels of a plug-in's main button. The page knows by them what it does. */
export type PluginPrimary =
  | "Install"
  | "Enable"
  | "Configure"
  | "Repair"
  | "Update"
  | "Review Update"
  | "View"
  | "View Security Event";

export interface PluginCard {
  id: string;
  name: string;
  publisher: string;
  verification_label: string;
  description: string;
  categories: readonly string[];
  status: string;
  primary: PluginPrimary;
  version: string;
  connection_count: number;
  managed_by: string;
}

export interface PluginAttentionItem {
  plugin_id: string;
  title: string;
  happened: string;
  affected: string;
  /** The label of the button that opens the plug-in. */
  action: string;
}

export interface PluginCapabilityView {
  id: string;
  title: string;
  group: string;
  risk: string;
  state: string;
}

interface PluginFieldView {
  id: string;
  label: string;
  secret: boolean;
  required: boolean;
}

export interface PluginConnectionView {
  id: string;
  name: string;
  state: string;
  environment: ConnectionEnvironment;
  health: string;
  /** How many of them the provider has granted. */
  capabilities: number;
  open: boolean;
  scopes: readonly string[];
  credentials: readonly { ref: string; label: string }[];
  auth_method: string;
  auth_methods: readonly string[];
  fields: readonly PluginFieldView[];
}

export interface PluginDetail extends PluginCard {
  installed: boolean;
  latest: string;
  source_label: string;
  minimum_vantor: string;
  api: string;
  channel: string;
  support_url: string;
  local_path: string;
  signature: string;
  changelog: string;
  surfaces: readonly string[];
  connection_type_count: number;
  capability_count: number;
  capabilities: readonly PluginCapabilityView[];
  permissions: readonly { label: string; value: string }[];
  /** What an offered update would reach in addition. */
  review: readonly string[];
  danger: readonly "Uninstall"[];
  connection_types: readonly { id: string; title: string }[];
  connections: readonly PluginConnectionView[];
}

interface PluginUpdatePolicy {
  notify: boolean;
  auto_patch: boolean;
  never_permission_expanding: true;
}

export interface PluginManagerSnapshot {
  tab: string;
  default_tab: "browse";
  offline: boolean;
  registry_available: boolean;
  attention_count: number;
  browse_message: string;
  installed_message: string;
  attention_message: string;
  plugins: readonly PluginCard[];
  attention: readonly PluginAttentionItem[];
  update_policy: PluginUpdatePolicy;
  last_action: PluginActionResult;
  detail: PluginDetail | null;
}
