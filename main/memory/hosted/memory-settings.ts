/*
 * Joins the stored memory file, the general settings and the account status into one view for the
 * settings page, and takes the page's changes. Each setter checks its untyped payload first, then
 * either answers through `refuse`, with the settings as they stand, or writes and answers with a
 * new view. `change` writes the memory file and then signals `onChange`, whereas the agent context
 * goes to the general settings. No settings are held between calls, so an answer is built from the
 * sources each time.
 */
import { type AccountStatus, isSignedIn } from "../../../common/account";
import { hasExactKeys, isBoolean, isOneOf, isString } from "../../../common/checks";
import {
  MEMORY_MODES,
  type MemoryBinding,
  type MemorySettingsAnswer,
  type MemorySettingsView,
} from "../../../common/memory-settings";
import type { Settings } from "../../core/settings";
import { type MemoryKeyring, probeMemoryVault } from "./hosted-client";
import {
  normalizeMemoryItem,
  normalizeQuorleEndpoint,
  type QuorleFile,
  type QuorleStore,
} from "./quorle-file";

const SAVED = "Saved.";
const SAVE_FAILED = "Could not save.";
const CONNECTION_DETAIL =
  "Remote Memory is connected automatically by Vantor account login. No endpoint, token, or local configuration file is required.";

interface MemorySettingsInput {
  file: QuorleStore;
  settings: Settings;
  /**
   * Asked for at each connection test, not once at creation.
   */
  keyring(): MemoryKeyring;
  accountStatus(): Promise<Pick<AccountStatus, "state" | "organizationName">>;
  /** Something has changed that other services go by. */
  onChange?(): void;
}

export type MemorySettings = ReturnType<typeof createMemorySettings>;

/**
 * The user's choices about memory, for the settings page. Payloads are checked here: a wrong one is
 * answered with a message, and with the settings as they are.
 */
export function createMemorySettings(input: MemorySettingsInput) {
  const { file, settings, keyring, accountStatus } = input;

  // `mode` is reported as "team" whatever `stored.mode` says, so the page sees no "local" that a
  // file still names. If the account status or the settings can't be read, the view rejects.
  async function view(stored: QuorleFile): Promise<MemorySettingsView> {
    const [account, { memoryAgentContext }] = await Promise.all([accountStatus(), settings.load()]);
    const { enabled, apiEndpoint, memoryItem } = stored;
    return {
      enabled,
      mode: "team",
      accountAuthenticated: isSignedIn(account),
      connectionStatus: connectionStatus(account),
      connectionDetail: CONNECTION_DETAIL,
      organizationName: account.organizationName,
      memoryAgentContext,
      apiEndpoint,
      memoryItem,
    };
  }

  /** There is only one mode left; files may still name the other one. */
  async function get(): Promise<MemorySettingsView> {
    // `defaultQuorleFile` has "local" as its mode, so a stored default is moved to "team" here as
    // well.
    const stored = await file
      .update((current) => (current.mode === "team" ? current : { ...current, mode: "team" }))
      // A full disk is no reason not to show the settings.
      .catch(file.load);
    return view(stored);
  }

  // Goes through `get`, so even a refused change can move the stored mode to "team".
  async function refuse(message: string): Promise<MemorySettingsAnswer> {
    return { ok: false, message, settings: await get() };
  }

  async function change(fields: Partial<QuorleFile>): Promise<MemorySettingsAnswer> {
    // Merging within the update keeps the fields that aren't named: `{ enabled: true }` leaves the
    // endpoint and the item alone. If the write rejects, so does `change`, and `onChange` is not
    // called.
    const stored = await file.update((current) => ({ ...current, ...fields }));
    input.onChange?.();
    return { ok: true, message: SAVED, settings: await view(stored) };
  }

  return {
    get,

    async setEnabled(payload: unknown): Promise<MemorySettingsAnswer> {
      const enabled = enabledIn(payload);
      // Compared with `undefined`, because `false` is a valid choice and must reach `change`.
      return enabled === undefined ? refuse(SAVE_FAILED) : change({ enabled });
    },

    async setMode(payload: unknown): Promise<MemorySettingsAnswer> {
      const mode = hasExactKeys(payload, ["mode"]) ? payload.mode : undefined;
      if (!isOneOf(mode, MEMORY_MODES)) return refuse(SAVE_FAILED);
      // Only "team" needs an account, so its status is asked for after the payload has passed.
      if (mode === "team" && !isSignedIn(await accountStatus())) {
        return refuse("Sign in to an active Vantor account to use hosted Memory.");
      }
      return change({ mode });
    },

    /** Call it within the global queue, like every change of the settings. */
    async setAgentContext(payload: unknown): Promise<MemorySettingsAnswer> {
      const memoryAgentContext = enabledIn(payload);
      if (memoryAgentContext === undefined) {
        return refuse("Could not save agent context preference.");
      }
      // This goes to the general settings; the memory file is loaded afterwards only to fill the
      // view.
      await settings.change({ memoryAgentContext });
      const message = memoryAgentContext
        ? "Saved. Bounded project Memory may now be sent to the selected model provider."
        : "Saved. Memory will not be sent to model providers.";
      return { ok: true, message, settings: await view(await file.load()) };
    },

    async saveBinding(payload: unknown): Promise<MemorySettingsAnswer> {
      const binding = bindingIn(payload);
      if (!binding) return refuse(SAVE_FAILED);
      // Both values are normalized and judged before anything is written, so the pair is stored
      // together or not at all. An item given as "$ memory_key" is stored as "memory_key". If both
      // are wrong, the message is about the endpoint.
      const apiEndpoint = normalizeQuorleEndpoint(binding.apiEndpoint);
      const memoryItem = normalizeMemoryItem(binding.memoryItem);
      if (apiEndpoint === undefined) return refuse("QUORLE endpoint is invalid");
      if (memoryItem === undefined) return refuse("Vault item name is invalid");
      return change({ apiEndpoint, memoryItem });
    },

    async testConnection(payload: unknown): Promise<MemorySettingsAnswer> {
      // The test takes no input: even `null` or an empty object is refused.
      if (payload !== undefined) return refuse(SAVE_FAILED);
      // One loaded binding serves both the probe and the view, so the answer shows the settings
      // that were tested, even if the file changes meanwhile.
      const binding = await file.load();
      const { ok, message } = await probeMemoryVault({
        keyring: keyring(),
        binding,
        path: "/v1/whoami",
      });
      return { ok, message, settings: await view(binding) };
    },
  };
}

function enabledIn(payload: unknown): boolean | undefined {
  const enabled = hasExactKeys(payload, ["enabled"]) ? payload.enabled : undefined;
  return isBoolean(enabled) ? enabled : undefined;
}

/**
 * Lengths are measured before trimming. The 80 is wider than the 64 characters that
 * `normalizeMemoryItem` lets a name have, which leaves room for a dollar sign and blanks around
 * it.
 */
function bindingIn(payload: unknown): MemoryBinding | undefined {
  if (!hasExactKeys(payload, ["apiEndpoint", "memoryItem"])) return undefined;
  const { apiEndpoint, memoryItem } = payload;
  return isString(apiEndpoint) &&
    isString(memoryItem) &&
    apiEndpoint.length <= 200 &&
    memoryItem.length <= 80
    ? { apiEndpoint, memoryItem }
    : undefined;
}

function connectionStatus(account: Pick<AccountStatus, "state" | "organizationName">): string {
  const { organizationName } = account;
  // `||` also catches a blank name: "  " is trimmed to "", and the text says "Vantor account"
  // instead.
  return isSignedIn(account)
    ? `Connected through ${organizationName?.trim() || "Vantor account"} · local Memory available`
    : "Vantor account sign-in required · local Memory available";
}
