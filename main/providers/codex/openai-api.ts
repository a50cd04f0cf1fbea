/*
 * Keeps an OpenAI API key in the keyring and runs Codex turns with it. Connecting checks the key
 * against the model list before saving it, and the model found there is held in memory for the
 * turns; without one, a turn looks it up first. The view is worked out anew from the stored key,
 * the model and a small shared state. Aborting the current check is how a newer key or a
 * disconnect keeps an older check from changing anything.
 */
import { KEY_NOTICES } from "../../../common/api-key-notices";
import type { TurnOutcome } from "../../../common/conversations";
import type { OpenAiApiConnection } from "../../../common/provider-snapshots";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { createApiKeyStore, type KeyringPart } from "../api-key-store";
import { failTurn } from "../turn-failure";
import { signInWithKey } from "./codex-account";
import { removeCredential } from "./codex-home";
import { CODEX_OUTDATED, type CodexPlace, createCodexKeeper } from "./codex-keeper";
import type { CodexServer } from "./codex-server";
import { findChatModel, MODEL_LIST_FAILURES } from "./openai-api-models";

const NOTICES = {
  ...MODEL_LIST_FAILURES,
  none: "",
  ...KEY_NOTICES,
};
type Notice = keyof typeof NOTICES;

/**
 * "empty" is left out: the key works but has no chat model, so the view says "Not connected"
 * instead of "Error".
 */
const ERRORS: readonly Notice[] = ["unreachable", "keyRejected", "rejected", "invalid"];

const NOT_CONNECTED = "Connect OpenAI API in Settings.";
const TURN_FAILED = "OpenAI API request failed.";

/**
 * "sk-" and 16 to 296 letters, digits, underscores or hyphens, so 19 to 299 characters in all;
 * "secret" fails.
 */
const isApiKey = (text: string) => /^sk-[\w-]{16,296}$/.test(text);

interface OpenAiApiInput extends CodexPlace {
  keyring: KeyringPart;
  /** After each change of the view. */
  onStatus(view: OpenAiApiConnection): void;
}

export type OpenAiApiSession = ReturnType<typeof createOpenAiApiSession>;

/** Turns that the user pays for with an API key of their own. Codex runs them, signed in with it. */
export function createOpenAiApiSession({ keyring, onStatus, ...place }: OpenAiApiInput) {
  const store = createApiKeyStore(keyring, {
    name: "openai-api-key",
    description: "OpenAI API",
    isKey: isApiKey,
  });
  const state = { selected: false, pending: false, notice: "none" as Notice };
  /** Missing after a start, until the first turn. */
  let modelId: string | undefined;
  // The latest check. Its signal also tells an older `connect` after each wait that it has been
  // replaced.
  let checking: AbortController | undefined;
  /** Codex was missing at the last try. */
  let whyNot = "Codex could not start.";
  const codex = createCodexKeeper({
    ...place,
    login: "api-key",
    // A function, since the model may be found or changed long after the keeper is made.
    choice: () => ({ model: modelId ?? null, effort: null }),
    signIn,
    obstacle: (isReady) => (isReady ? undefined : whyNot),
    onLoss(loss) {
      whyNot = loss === "outdated" ? CODEX_OUTDATED : "Codex could not start.";
    },
  });

  async function signIn(server: CodexServer, home: string) {
    const key = store.copy();
    // The keyring can be locked between the start of a turn and this sign-in.
    if (!key) throw new Error("The key is gone");
    try {
      await signInWithKey(server, key);
    } finally {
      // Also runs when the sign-in fails, so that no credential stays behind in Codex's home
      // folder.
      await removeCredential(home);
    }
  }

  function view(): OpenAiApiConnection {
    const { selected, pending, notice } = state;
    const lastSigns = store.lastSigns();
    const common = { id: "openai-api", pending, selected } as const;
    // The stored key alone decides this, not the model: after a start the view can be connected
    // with `selectedModel` null.
    if (lastSigns !== undefined) {
      const labels = { stateLabel: "Connected", authLabel: "API key", detail: `sk-…${lastSigns}` };
      return { ...common, connected: true, ...labels, selectedModel: modelId ?? null };
    }
    // A notice goes before the hint about a locked keyring; "none" has an empty text and so lets
    // the hint through.
    return {
      ...common,
      connected: false,
      selectedModel: null,
      authLabel: "Not connected",
      stateLabel: ERRORS.includes(notice) ? "Error" : "Not connected",
      detail: NOTICES[notice] || (selected ? store.lockedText() : ""),
    };
  }

  function show(changes: Partial<typeof state>): OpenAiApiConnection {
    Object.assign(state, changes);
    const now = view();
    onStatus(now);
    return now;
  }

  async function connect(payload: unknown): Promise<OpenAiApiConnection> {
    const key = store.keyIn(payload);
    // Returns before the abort below, so a check already under way goes on.
    if (key === undefined) return show({ notice: "required" });
    checking?.abort();
    const check = new AbortController();
    checking = check;
    const hindrance = await store.hindrance();
    // Another key has come, or none is wanted any longer.
    if (check.signal.aborted) return view();
    if (hindrance) return show({ pending: false, notice: hindrance });

    show({ pending: true, notice: "none" });
    const found = await findChatModel(key, check.signal);
    // Leaves the state alone, because `pending` now belongs to whoever aborted this check.
    if (check.signal.aborted) return view();
    if ("failure" in found) return show({ pending: false, notice: found.failure });
    try {
      // Only a key that passed the check is stored. If saving fails, the earlier model and the
      // running Codex stay as they were.
      await store.save(key);
    } catch {
      return show({ pending: false, notice: "locked" });
    }
    // The next turn signs in with the new key.
    codex.stop();
    modelId = found.model;
    return show({ pending: false });
  }

  async function disconnect(): Promise<OpenAiApiConnection> {
    // Comes first, so that a check still waiting for the list returns instead of saving its key
    // after `forget`.
    checking?.abort();
    codex.stop();
    modelId = undefined;
    await store.forget();
    return show({ pending: false, notice: "none" });
  }

  async function sendTurn(turn: ProviderTurn): Promise<TurnOutcome> {
    if (modelId === undefined) {
      // Gives nothing when no key can be read. A failure leaves `modelId` unset, so the next turn
      // tries again.
      const found = await store.use((key) => findChatModel(key, turn.signal));
      // Must precede the failure tests, or a cancelled turn would be told as a failed one.
      if (turn.signal.aborted) return "cancelled";
      if (!found) return failTurn(turn, NOT_CONNECTED);
      if ("failure" in found) return failTurn(turn, NOTICES[found.failure]);
      modelId = found.model;
    } else if (store.lastSigns() === undefined) return failTurn(turn, NOT_CONNECTED);
    const outcome = await codex.sendTurn(turn);
    // Only a failure gets a text here; the other outcomes pass through unchanged.
    return outcome === "failed" ? failTurn(turn, TURN_FAILED) : outcome;
  }

  return {
    view,
    // Does not call `onStatus`; the change shows in the next view.
    setSelected(selected: boolean) {
      state.selected = selected;
    },
    /** Asks nobody. */
    status: async () => view(),
    /** Checks and keeps the key in `payload`, `{ key }`; a bad one becomes the view's notice. */
    connect,
    /** Forgets the key. */
    disconnect,
    sendTurn,
    release: codex.release,
    stop: codex.stop,
  };
}
