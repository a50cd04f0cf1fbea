import { createSerialQueue } from "../../../base/serial-queue";
import {
  CURSOR_INSTALL_NOTES,
  type CursorConnection,
  type CursorFamily,
  type CursorModelRow,
} from "../../../common/provider-snapshots";
import { cachedLoginShellPath } from "../login-shell-path";
import type { CursorAccountSession } from "./acp-sessions";
import { watchSignIn } from "./acp-sign-in";
import { homeOf } from "./claude-account-cli";
import {
  cursorEnvironment,
  findCursor,
  isCursorAgent,
  MODELS_MS,
  runCursor,
  STATUS_ARGS,
  STATUS_MS,
  startLiveLogin,
} from "./cursor-account-cli";
import { createCursorTurns } from "./cursor-account-turns";
import type { CursorLaunch } from "./cursor-cli";
import { provenCursorIsolation } from "./cursor-isolation";
import {
  type CursorIdentity,
  cursorModelFamily,
  NOBODY,
  parseCursorModels,
  parseCursorStatus,
} from "./cursor-output";

const KEPT_MS = 15_000;

interface CursorAccountInput {
  /** For the module that is loaded into the agent. */
  isolationFolder: string;
  openExternal(url: string): void;
  /** After every change. */
  onStatus(view: CursorConnection): void;
  env?: NodeJS.ProcessEnv;
}

/** The user's Cursor account, used through Cursor's command line. */
export function createCursorAccountSession(input: CursorAccountInput): CursorAccountSession {
  const { isolationFolder, openExternal, onStatus, env: parent = process.env } = input;
  /** As it was when the command line was looked for: the user's search path may come late. */
  let env = cursorEnvironment(parent);
  // The answer of a status that began before a sign-out must not undo it.
  const inTurn = createSerialQueue();
  const olderFiles = new Set<string>();

  const state = {
    selected: false,
    identity: NOBODY,
    probedAt: Number.NEGATIVE_INFINITY,
    /** Why the account can't be used. */
    fault: "",
    /** The two texts below say nothing against the account. */
    pathError: "",
    signOutError: "",
  };
  let override: string | null = null;
  let launch: CursorLaunch | undefined;
  let catalog: { id: string; label: string }[] = [];
  let preferences = { enabled: {} as Record<string, boolean>, selected: null as string | null };
  let isolation: Promise<string | null> | undefined;
  let signIn: { stop(): void } | undefined;

  const turns = createCursorTurns({
    env: () => env,
    cursor: () => (state.identity.loggedIn ? launch : undefined),
    model: () => view().selectedModel,
    isolation() {
      isolation ??= launch
        ? provenCursorIsolation(isolationFolder, launch, env)
        : Promise.resolve(null);
      return isolation;
    },
    onFailure(error) {
      state.fault = error;
      publish();
      // It may have been about this turn alone.
      void status(true);
    },
  });

  function view(): CursorConnection {
    const { selected, identity, pathError } = state;
    const fault = state.fault || state.signOutError;
    const models = catalog.map(
      ({ id, label }): CursorModelRow => ({
        id,
        label,
        family: cursorModelFamily(id).id,
        enabled: preferences.enabled[id] !== false,
      }),
    );
    const offered = models.filter(({ enabled }) => enabled);
    const chosen = offered.find(({ id }) => id === preferences.selected) ?? offered[0];
    const installed = launch !== undefined;
    const pending = signIn !== undefined;
    const connected = installed && identity.loggedIn && state.fault === "";
    const texts = viewTexts({ installed, connected, pending, fault, identity });
    return {
      id: "cursor",
      installed,
      connected,
      pending,
      selected,
      models,
      ...texts,
      note: pathError || texts.note,
      cliPath: launch?.file ?? null,
      families: familiesOf(models),
      selectedModel: chosen?.id ?? null,
    };
  }

  function publish() {
    const current = view();
    onStatus(current);
    return current;
  }

  async function refresh(force: boolean) {
    const isFresh = performance.now() - state.probedAt < KEPT_MS;
    if (!force && isFresh && (launch || override === null)) return;
    Object.assign(state, { probedAt: performance.now(), pathError: "", signOutError: "" });
    env = cursorEnvironment(parent);
    const place = { home: homeOf(env), appData: env.APPDATA, override };
    const find = (searchPath = "") => findCursor({ ...place, searchPath }, env, olderFiles);
    const found = (await find(parent.PATH)) ?? (await cachedLoginShellPath().then(find));
    launch = found;
    isolation = undefined;
    if (!found) {
      state.fault = "";
      if (!state.identity.loggedIn) state.identity = NOBODY;
      return;
    }
    const { code, output } = await runCursor(found, STATUS_ARGS, STATUS_MS, env);
    if (code !== 0) {
      // A failure says nothing about an account that was signed in.
      state.fault = state.identity.loggedIn ? "" : "Cursor Agent status failed.";
      return;
    }
    const about = await runCursor(found, ["about", "--format", "json"], STATUS_MS, env);
    state.identity = parseCursorStatus(output, about.code === 0 ? about.output : "");
    state.fault = "";
    if (!state.identity.loggedIn) return;
    endSignIn();
    const listed = await runCursor(found, ["models"], MODELS_MS, env);
    const models = listed.code === 0 ? parseCursorModels(listed.output) : [];
    if (models.length > 0) catalog = models;
  }

  async function status(force = false) {
    await inTurn(() => refresh(force));
    return publish();
  }

  function endSignIn() {
    signIn?.stop();
    signIn = undefined;
  }

  async function connect() {
    await inTurn(() => refresh(true));
    state.fault = "";
    if (launch && !state.identity.loggedIn) {
      endSignIn();
      const login = startLiveLogin(launch, env, openExternal);
      signIn = watchSignIn(
        login,
        () => status(true),
        () => {
          endSignIn();
          publish();
        },
      );
    }
    return publish();
  }

  async function disconnect() {
    endSignIn();
    return inTurn(async () => {
      if (launch && state.identity.loggedIn) {
        const { code } = await runCursor(launch, ["logout"], STATUS_MS, env);
        if (code !== 0) {
          state.signOutError = "Cursor sign-out failed.";
          return publish();
        }
      }
      Object.assign(state, { identity: NOBODY, fault: "", signOutError: "" });
      catalog = [];
      turns.stop();
      return publish();
    });
  }

  function stop() {
    endSignIn();
    turns.stop();
  }

  return {
    view,
    status,
    connect,
    disconnect,
    stop,
    setSelected(selected) {
      state.selected = selected;
    },
    setPreferences(chosen) {
      preferences = chosen;
    },
    setOverride(path) {
      override = path;
      state.probedAt = Number.NEGATIVE_INFINITY;
    },
    acceptPath: (file) => isCursorAgent({ file, args: [], source: "custom" }, env),
    rejectPath() {
      state.pathError = "That path is not a working Cursor Agent CLI";
      return publish();
    },
    adapter: {
      active: () => state.selected,
      usable() {
        const { connected, pending } = view();
        return state.selected && connected && !pending;
      },
      blockedText: () =>
        launch ? "Sign in with Cursor in Settings." : "Cursor Agent CLI was not found.",
      sendTurn: turns.sendTurn,
      release: turns.release,
      stop,
    },
  };
}

function familiesOf(models: readonly CursorModelRow[]): CursorFamily[] {
  return [...new Set(models.map(({ family }) => family))].map((id) => {
    const own = models.filter(({ family }) => family === id);
    const { label } = cursorModelFamily(own[0]?.id ?? "");
    return { id, label, modelCount: own.length, enabled: own.every(({ enabled }) => enabled) };
  });
}

interface Account {
  installed: boolean;
  connected: boolean;
  pending: boolean;
  fault: string;
  identity: CursorIdentity;
}

const SIGNED_IN = "Cursor account";
const SIGNED_OUT = "Cursor Agent CLI found — sign in to connect";
const MISSING = "Cursor Agent CLI not detected";

/** What the user reads about the account. */
function viewTexts({ installed, connected, pending, fault, identity }: Account) {
  const { email, plan, message } = identity;
  if (fault !== "") {
    const signedOut = installed ? SIGNED_OUT : MISSING;
    const authLabel = connected ? SIGNED_IN : signedOut;
    return { stateLabel: "Error", authLabel, detail: fault, note: "" };
  }
  if (pending) {
    const detail = "Complete Cursor sign-in in the browser.";
    return { stateLabel: "Authenticating", authLabel: SIGNED_OUT, detail, note: "" };
  }
  if (connected) {
    return {
      stateLabel: "Connected",
      authLabel: SIGNED_IN,
      detail: [email, plan].filter(Boolean).join(" · "),
      note: "Models run as Cursor requests and use your Cursor plan's usage.",
    };
  }
  if (installed) {
    const note = "Sign in with Cursor to load models from your account.";
    const authLabel = SIGNED_OUT;
    return { stateLabel: "Not connected", authLabel, detail: message, note: message ? "" : note };
  }
  const { windows, others } = CURSOR_INSTALL_NOTES;
  const note = process.platform === "win32" ? windows : others;
  return { stateLabel: "Not connected", authLabel: MISSING, detail: "", note };
}
