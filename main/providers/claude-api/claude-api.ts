import { KEY_NOTICES } from "../../../common/api-key-notices";
import type { TurnOutcome } from "../../../common/conversations";
import { type ClaudeApiConnection, KEY_SAVED } from "../../../common/provider-snapshots";
import type { ProviderTurn, SeedTurn } from "../../agent/turns/provider-adapter";
import { createApiKeyStore, type KeyringPart } from "../api-key-store";
import { failTurn } from "../turn-failure";
import { safeReplyLines } from "./claude-api-message";
import { type ClaudeApiModel, listModels } from "./claude-api-models";
import { ClaudeApiFailure } from "./claude-api-request";
import { runClaudeApiTurn } from "./claude-api-turn";

const HISTORY_LIMIT = 12;
const KEPT_TURNS = 48;

const LIST_FAILED = "Claude model list failed.";
const TURN_FAILED = "Claude chat request failed.";
const CUT_OFF = "The reply was cut off: it reached the model's length limit.";

const isKey = (text: string) => /^[^\s\p{Cc}]{8,500}$/u.test(text);

interface ClaudeApiInput {
  keyring: KeyringPart;
  /** After each change of the view. */
  onStatus(view: ClaudeApiConnection): void;
}

export type ClaudeApiSession = ReturnType<typeof createClaudeApiSession>;

/** Turns on the Anthropic Messages API, with the user's own key. Vantor runs the model's tools. */
export function createClaudeApiSession({ keyring, onStatus }: ClaudeApiInput) {
  const store = createApiKeyStore(keyring, {
    name: "claude-api-key",
    description: "Claude API",
    isKey,
  });
  const state = { selected: false, pending: false, notice: "", models: [] as ClaudeApiModel[] };
  let preferences = { enabled: {} as Record<string, boolean>, selected: null as string | null };
  const histories = new Map<string, SeedTurn[]>();
  const running = new Map<string, AbortController>();
  let loading: Promise<void> | undefined;
  /** The newest attempt to sign in. */
  let checking: AbortController | undefined;

  const isEnabled = ({ id }: ClaudeApiModel) => preferences.enabled[id] === true;

  function selectedModel(): string | null {
    const enabled = state.models.filter(isEnabled);
    return (enabled.find(({ id }) => id === preferences.selected) ?? enabled[0])?.id ?? null;
  }

  function view(): ClaudeApiConnection {
    const { pending, selected, notice, models } = state;
    const detail = maskedKey();
    if (detail === undefined) {
      const isError = /rejected|could not|invalid|not available|failed/i.test(notice);
      const reason = notice || (selected ? store.lockedText() : "");
      return {
        id: "claude-api",
        connected: false,
        pending,
        selected,
        detail: reason,
        stateLabel: isError ? "Error" : "Not connected",
        authLabel: "Not connected",
        models: [],
        selectedModel: null,
      };
    }
    return {
      id: "claude-api",
      connected: true,
      pending,
      selected,
      detail,
      stateLabel: "Connected",
      authLabel: "API key",
      models: models.map((model) => ({
        id: model.id,
        label: model.label,
        enabled: isEnabled(model),
      })),
      selectedModel: selectedModel(),
    };
  }

  /** Nothing without a key. */
  function maskedKey(): string | undefined {
    const key = store.copy();
    const signs = key?.toString("utf8");
    key?.fill(0);
    return signs && (signs.length > 8 ? `sk-ant-…${signs.slice(-4)}` : KEY_SAVED);
  }

  function show(changes: Partial<typeof state>): ClaudeApiConnection {
    Object.assign(state, changes);
    const now = view();
    onStatus(now);
    return now;
  }

  /** Loads the models unless some are known already. */
  async function loadModels(key: string, signal?: AbortSignal) {
    if (state.models.length === 0) state.models = await listModels(key, signal);
  }

  async function refresh() {
    if (state.models.length > 0 || maskedKey() === undefined) return;
    show({ pending: true });
    const failure = await store.use((key) => loadModels(key)).then(() => "", textOf);
    show({ pending: false, notice: failure });
  }

  async function connect(payload: unknown): Promise<ClaudeApiConnection> {
    const key = store.keyIn(payload);
    if (key === undefined) return show({ notice: KEY_NOTICES.required });
    checking?.abort();
    const attempt = new AbortController();
    const { signal } = attempt;
    checking = attempt;
    const hindrance = await store.hindrance();
    // Another key has come, or none is wanted any longer.
    if (signal.aborted) return view();
    if (hindrance) return show({ pending: false, notice: KEY_NOTICES[hindrance] });
    show({ pending: true, notice: "" });
    let models: ClaudeApiModel[];
    try {
      models = await listModels(key, signal);
    } catch (error) {
      return signal.aborted ? view() : show({ pending: false, notice: textOf(error) });
    }
    try {
      await store.save(key);
    } catch {
      return show({ pending: false, notice: KEY_NOTICES.locked });
    }
    return show({ pending: false, models });
  }

  function stop() {
    checking?.abort();
    for (const turn of running.values()) turn.abort();
  }

  async function sendTurn(turn: ProviderTurn): Promise<TurnOutcome> {
    const { conversationId } = turn;
    const own = new AbortController();
    running.set(conversationId, own);
    const signal = AbortSignal.any([turn.signal, own.signal]);
    try {
      const outcome = await store.use((key) => answer(turn, key, signal, own.signal));
      if (outcome) return outcome;
      throw new ClaudeApiFailure(
        keyring.isUnlocked() ? "Claude API key is not configured." : KEY_NOTICES.locked,
      );
    } catch (error) {
      if (signal.aborted) return "cancelled";
      return failTurn(turn, error instanceof ClaudeApiFailure ? error.message : TURN_FAILED);
    } finally {
      if (running.get(conversationId) === own) running.delete(conversationId);
    }
  }

  async function answer(
    turn: ProviderTurn,
    key: string,
    signal: AbortSignal,
    released: AbortSignal,
  ) {
    signal.throwIfAborted();
    await loadModels(key, signal);
    const model = selectedModel();
    if (model === null) {
      throw new ClaudeApiFailure(
        state.models.length === 0
          ? "No Claude API model selected."
          : "Enable at least one model for this API provider",
      );
    }
    const history = histories.get(turn.conversationId) ?? turn.earlierTurns ?? [];
    const earlier = spokenTurns(history.slice(-HISTORY_LIMIT));
    const remember = (text: string) => {
      const said: SeedTurn[] = [
        { role: "user", text: turn.text, pictures: turn.pictures ?? [] },
        { role: "assistant", text },
      ];
      histories.set(turn.conversationId, [...history, ...said].slice(-KEPT_TURNS));
    };
    const notes: string[] = [];
    const note = (line: string) => notes.push(line);
    const { reply, usage } = await runClaudeApiTurn({
      key,
      model,
      earlier,
      turn,
      signal,
      note,
    }).catch((error) => {
      // The next message may be "Go on", and files may have changed.
      const done = safeReplyLines(notes.join("\n"), key).join("\n");
      const isRefusal = error instanceof ClaudeApiFailure && error.isRefusal;
      if (!released.aborted && (done !== "" || !isRefusal)) remember(done);
      throw error;
    });

    turn.onActivity({ op: "phase", phase: "Writing response" });
    const lines = safeReplyLines(reply.text, key);
    const text = lines.join("\n");
    remember(text);
    if (reply.text !== "" && text.trim() === "") throw new ClaudeApiFailure(TURN_FAILED);
    for (const line of lines) turn.onText(line);
    turn.onUsage({ ...usage, modelId: model });
    return reply.isCutOff ? failTurn(turn, CUT_OFF) : "completed";
  }

  return {
    view,
    setSelected(selected: boolean) {
      state.selected = selected;
    },
    setPreferences({ enabled, selected }: typeof preferences) {
      preferences = { enabled: { ...enabled }, selected };
    },
    /** Loads the models when there is a key and none are loaded. */
    async status(): Promise<ClaudeApiConnection> {
      loading ??= refresh().finally(() => {
        loading = undefined;
      });
      await loading;
      return view();
    },
    /** Checks and keeps the key in `payload`, `{ key }`; a bad one becomes the view's notice. */
    connect,
    /** Forgets the key. */
    async disconnect(): Promise<ClaudeApiConnection> {
      stop();
      histories.clear();
      await store.forget();
      return show({ pending: false, notice: "", models: [] });
    },
    sendTurn,
    release(conversationId: string) {
      running.get(conversationId)?.abort();
      histories.delete(conversationId);
    },
    stop,
  };
}

/** The service wants the user's words first, and none that are empty. */
function spokenTurns(turns: readonly SeedTurn[]): readonly SeedTurn[] {
  const spoken = turns.filter(({ text }) => text.trim() !== "");
  const first = spoken.findIndex(({ role }) => role === "user");
  return first < 0 ? [] : spoken.slice(first);
}

function textOf(error: unknown): string {
  return error instanceof ClaudeApiFailure ? error.message : LIST_FAILED;
}
