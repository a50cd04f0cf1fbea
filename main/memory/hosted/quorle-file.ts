import { join } from "node:path";
import { createJsonStore, type JsonStore } from "../../../base/json-store";
import { isBoolean, isOneOf, isPlainObject, isString } from "../../../common/checks";
import { MEMORY_MODES, type MemoryMode } from "../../../common/memory-settings";

/** The user's choices about memory. */
export interface QuorleFile {
  /** Without it no engine runs. */
  enabled: boolean;
  mode: MemoryMode;
  /** The origin of the hosted service. */
  apiEndpoint: string;
  /** The name of the vault item that holds the key for it. */
  memoryItem: string;
}

export type QuorleStore = JsonStore<QuorleFile>;

export const defaultQuorleFile = (): QuorleFile => ({
  enabled: false,
  mode: "local",
  // Nobody can own this name. An invented one may be somebody's, who would get the user's key.
  apiEndpoint: "https://quorle.invalid",
  memoryItem: "memory_key",
});

export function createQuorleStore(userDataRoot: string): QuorleStore {
  return createJsonStore({
    path: join(userDataRoot, "quorle.json"),
    parse: parseQuorleFile,
    empty: defaultQuorleFile,
    serialize: ({ enabled, mode, apiEndpoint, memoryItem }) => ({
      enabled,
      mode,
      apiEndpoint,
      memoryItem,
    }),
    indent: 2,
  });
}

/** Any key may be missing; one that is wrong or unknown makes the whole file invalid. */
function parseQuorleFile(value: unknown): QuorleFile {
  if (!isPlainObject(value)) throw invalid();
  const defaults = defaultQuorleFile();
  if (Object.keys(value).some((key) => !Object.hasOwn(defaults, key))) throw invalid();
  const { enabled, mode, apiEndpoint, memoryItem } = { ...defaults, ...value };
  const endpoint = isString(apiEndpoint) && normalizeQuorleEndpoint(apiEndpoint);
  const item = isString(memoryItem) && normalizeMemoryItem(memoryItem);
  if (!isBoolean(enabled) || !isOneOf(mode, MEMORY_MODES) || !endpoint || !item) throw invalid();
  return { enabled, mode, apiEndpoint: endpoint, memoryItem: item };
}

const invalid = () => new Error("Invalid memory settings");

/** The origin of a service that is reached over TLS; nothing for any other address. */
export function normalizeQuorleEndpoint(text: string): string | undefined {
  const trimmed = text.trim();
  if (trimmed.length > 200 || /\s/.test(trimmed) || !URL.canParse(trimmed)) return undefined;
  const { protocol, username, password, hostname, pathname, search, hash, origin } = new URL(
    trimmed,
  );
  const isBare = [username, password, search, hash].every((part) => part === "");
  return protocol === "https:" && hostname !== "" && isBare && pathname === "/"
    ? origin
    : undefined;
}

/** The name of a vault item, which the user may write with a dollar sign as in a message. */
export function normalizeMemoryItem(text: string): string | undefined {
  const name = text.trim().replace(/^\$\s*/, "");
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(name) ? name : undefined;
}
