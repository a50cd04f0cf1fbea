import { join } from "node:path";
import { request } from "../../base/http-request";
import { createJsonStore } from "../../base/json-store";
import { createSerialQueue } from "../../base/serial-queue";
import type { JevResult, JevSettings, JevSettingsView } from "../../common/augmentation";
import type { Keyring } from "../security/keyring";
import { isMcpCredentialChunkName } from "../security/keyring-payloads";
import { withSecrets } from "../security/with-secrets";
import { redactTask } from "./decision-context";
import {
  applyJevSave,
  DEFAULT_CONFIG,
  parseJevSavePayload,
  parseJevTestPayload,
  parseStoredJev,
  storedJev,
} from "./jev-settings";

const JEV_TIMEOUT_MS = 8000;
const SUCCESS = "TypeSafe responded. The credential was not logged.";
const INVALID = "Invalid augmentation settings.";
const NOT_SAVED = "Could not save augmentation settings.";

const QUESTIONS = {
  route: {
    type: "choice",
    instructions: "Choose one already-listed capability. Do not invent arguments.",
  },
  complete: { type: "bool", instructions: "Is the task complete?" },
};

interface AugmentationInputs {
  userDataRoot: string;
  keyring(): Pick<Keyring, "isUnlocked" | "list" | "copySecretForOperation">;
  /** Of TypeSafe, without a path. */
  address: string;
  openExternal(url: string): Promise<void>;
  timeoutMs?: number;
}

export type AugmentationSession = ReturnType<typeof createAugmentationSession>;

/**
 * Jev, a decision service of the firm TypeSafe. While it is switched on, it is told of every turn;
 * what it answers is only advice, and so far nobody takes it.
 */
export function createAugmentationSession(input: AugmentationInputs) {
  const { userDataRoot, keyring, address, openExternal, timeoutMs = JEV_TIMEOUT_MS } = input;
  const docsUrl = `${address}/introduction`;
  const inTurn = createSerialQueue();
  const store = createJsonStore<JevSettings>({
    path: join(userDataRoot, "agent-augmentations.json"),
    parse: parseStoredJev,
    empty: () => DEFAULT_CONFIG,
    serialize: storedJev,
    blankIsEmpty: true,
  });
  let known: JevSettings | undefined;
  /** Until the user switches Jev off: then what still waits is never sent. */
  let telling = new AbortController();

  async function read(): Promise<JevSettings> {
    known ??= await store.load();
    return known;
  }

  /** False when the disk doesn't take it. */
  async function write(config: JevSettings): Promise<boolean> {
    try {
      known = await store.update(() => config);
      return true;
    } catch (error) {
      console.warn("The settings of Jev were not saved:", error);
      return false;
    }
  }

  async function view(): Promise<JevSettingsView> {
    const { credentialRef, ...config } = await read();
    return {
      id: "jev",
      name: "Jev",
      ...config,
      credentialRef: credentialRef && `@${credentialRef}`,
      unlocked: keyring().isUnlocked(),
      credentialNames: await credentialNames(),
      docsUrl,
    };
  }

  async function credentialNames(): Promise<string[]> {
    // None while the keyring is locked.
    const entries = await keyring()
      .list()
      .catch(() => []);
    return entries
      .filter(({ name, scope }) => scope === "global" && !isMcpCredentialChunkName(name))
      .map(({ name }) => name);
  }

  const result = async (ok: boolean, message: string | null = null): Promise<JevResult> => ({
    ok,
    view: await view(),
    message,
  });

  async function save(payload: unknown): Promise<JevResult> {
    const patch = parseJevSavePayload(payload);
    const config = await read();
    if (!patch) return result(false, INVALID);
    const isSaved = await write(applyJevSave(config, patch));
    return isSaved ? result(true) : result(false, NOT_SAVED);
  }

  async function test(payload: unknown): Promise<JevResult> {
    const tested = parseJevTestPayload(payload);
    const config = await read();
    if (!tested) return result(false, INVALID);
    const next = applyJevSave(config, tested);
    if (next.credentialRef === "") return result(false, "Choose a Keyring credential first.");
    if (!keyring().isUnlocked()) {
      return result(false, "Unlock the app keyring in Settings → Security before testing.");
    }
    if (!(await write(next))) return result(false, NOT_SAVED);
    const failure = await callJev(next, { task: "Vantor connection check" });
    const isNoted = await write(
      failure === undefined ? { ...answered(next), enabled: true } : failed(next, failure),
    );
    return isNoted ? result(failure === undefined) : result(false, NOT_SAVED);
  }

  function stopTelling() {
    telling.abort();
    telling = new AbortController();
  }

  async function observe(text: string, signal: AbortSignal): Promise<void> {
    const config = await read();
    if (!config.enabled || signal.aborted) return;
    const state = { task: redactTask(text), provider: "", decision: "route", candidates: [] };
    const failure = await callJev(config, state, signal);
    if (signal.aborted) return;
    await write(failure === undefined ? answered(config) : failed(config, failure));
  }

  /** Answers why it failed, if it did. What Jev says is not read. */
  async function callJev(
    { credentialRef, model }: JevSettings,
    state: object,
    signal?: AbortSignal,
  ): Promise<string | undefined> {
    if (!keyring().isUnlocked()) return "Unlock the Keyring before using Jev.";
    const answer = await withSecrets(keyring(), [credentialRef], null, (secret) =>
      request({
        url: `${address}/v1/systemone`,
        method: "POST",
        headers: {
          "Content-Type": "application/json",
          Accept: "application/json",
          // A pasted key may end with a line break, which no header takes.
          Authorization: `Bearer ${secret.toString("utf8").trim()}`,
          "User-Agent": "Vantor-Jev/1.0",
        },
        body: JSON.stringify({ model, state, questions: QUESTIONS }),
        timeoutMs,
        maxBytes: 0,
        signal,
      }).catch(() => ({ failure: "network" }) as const),
    );
    if (!answer) return "Keyring item was not found.";
    if ("failure" in answer) {
      return answer.failure === "timeout"
        ? "TypeSafe did not respond."
        : "Could not connect to TypeSafe.";
    }
    const { status } = answer;
    if (status === 401 || status === 403) return "TypeSafe rejected the Keyring credential.";
    return status >= 200 && status <= 299 ? undefined : `TypeSafe returned HTTP ${status}.`;
  }

  return {
    view: () => inTurn(view),
    save(payload: unknown): Promise<JevResult> {
      const patch = parseJevSavePayload(payload);
      const isOff = patch && !applyJevSave({ ...DEFAULT_CONFIG, enabled: true }, patch).enabled;
      if (isOff) stopTelling();
      return inTurn(() => save(payload));
    },
    test: (payload: unknown) => inTurn(() => test(payload)),
    /** Told the text of each accepted turn. Nobody has to wait for it. */
    observe(text: string): Promise<void> {
      const { signal } = telling;
      return inTurn(() => observe(text, signal));
    },
    openDocs: () => openExternal(docsUrl),
  };
}

const answered = (config: JevSettings): JevSettings => ({
  ...config,
  status: "connected",
  detail: SUCCESS,
});

const failed = (config: JevSettings, detail: string): JevSettings => ({
  ...config,
  status: "error",
  detail,
});
