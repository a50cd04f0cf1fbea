/*
 * Holds what is known of the user's sign-in to Claude Code and offers status, sign-in, sign-out
 * and turns on top of it. The view is worked out afresh from auth, signIn and state, and publish
 * hands it to onStatus. Status reads and logouts go through one queue, so each begins with the
 * result of the one before. Turns get the command line only while auth says logged in.
 */
import { createSerialQueue } from "../../../base/serial-queue";
import type { ClaudeAccountConnection } from "../../../common/provider-snapshots";
import type { ClaudeAccountSession } from "./acp-sessions";
import { watchSignIn } from "./acp-sign-in";
import {
  type ClaudeAuthStatus,
  claudeEnvironment,
  findClaude,
  homeOf,
  parseClaudeAuthStatus,
  runClaude,
} from "./claude-account-cli";
import { type ClaudeChoice, createClaudeTurns } from "./claude-account-turns";
import type { AdapterPlace } from "./claude-adapter";
import { createClaudeRecords } from "./claude-records";
import { openLoginProcess } from "./claude-sign-in";

interface ClaudeAccountInput {
  /** Where the adapter is looked for, apart from what the environment tells. */
  adapter: Pick<AdapterPlace, "appFolder" | "resourcesFolder" | "applicationExecutable">;
  /** The model and effort that the user has chosen. */
  choice(): Promise<ClaudeChoice>;
  /** Of its own, for the sign-in. */
  signInFolder: string;
  /** Of its own, for which sessions of Claude Code belong to which chat. */
  sessionsFile: string;
  openExternal(url: string): void;
  /** After every change. */
  onStatus(view: ClaudeAccountConnection): void;
  env?: NodeJS.ProcessEnv;
}

/**
 * The object also serves as an identity: a login that ends late compares its own with signIn to
 * see whether it is still the current one.
 */
interface SignIn {
  stop(): void;
}

/** The user's Claude subscription, used through Claude Code. Vantor never sees its credentials. */
export function createClaudeAccountSession(input: ClaudeAccountInput): ClaudeAccountSession {
  const { env = process.env, signInFolder: folder, openExternal, onStatus } = input;
  // The answer of a status that began before a sign-out must not undo it.
  const inTurn = createSerialQueue();
  const state = { installed: false, selected: false, notice: "" };
  let override: string | null = null;
  let auth: ClaudeAuthStatus | null = null;
  let signIn: SignIn | undefined;

  const isConnected = () => auth?.loggedIn === true;
  const turns = createClaudeTurns({
    env,
    adapter: input.adapter,
    choice: input.choice,
    records: createClaudeRecords(input.sessionsFile, homeOf(env)),
    // find is declared further down, which works because this runs only once a turn asks for it.
    claude: async () => (isConnected() ? find() : undefined),
  });

  const find = () => findClaude(override, env);

  function view(): ClaudeAccountConnection {
    const { installed, selected, notice } = state;
    const connected = isConnected();
    const pending = signIn !== undefined;
    const authLabel = authText(auth, { connected, pending, installed });
    return {
      id: "claude",
      installed,
      connected,
      pending,
      selected,
      authLabel,
      stateLabel: headerState(connected, authLabel, notice),
      detail: notice || (connected ? claudeAccountDetail(auth) : ""),
    };
  }

  // Without an argument the last notice stays; an empty one clears it.
  function publish(notice = state.notice) {
    state.notice = notice;
    const current = view();
    onStatus(current);
    return current;
  }

  function endSignIn() {
    signIn?.stop();
    signIn = undefined;
  }

  // Has to run inside inTurn, as it writes auth after waiting. Finding no command line clears auth
  // outright.
  async function refreshAuth() {
    const file = await find();
    state.installed = file !== undefined;
    if (file === undefined) {
      auth = null;
      return;
    }
    const { code, stdout } = await runClaude(file, ["auth", "status"], env);
    const status = parseClaudeAuthStatus(stdout);
    // Signed out, the command fails too, but says so. One that only fails says nothing.
    const isTold = status !== null && (code === 0 || (code !== null && !status.loggedIn));
    // With exit code 1, loggedIn false is taken over, while loggedIn true is not and leaves a
    // connected account connected. A null code is no answer either way.
    if (isTold) auth = status;
    else if (!isConnected()) auth = null;
    if (isTold && status.loggedIn) {
      state.notice = "";
      endSignIn();
    }
  }

  async function status() {
    try {
      await inTurn(refreshAuth);
    } catch {
      return publish("Claude Code status could not be read.");
    }
    return publish();
  }

  // Returns while the login still runs; the outcome comes later through onStatus. An earlier
  // sign-in is ended first, so the new one replaces it.
  async function connect() {
    const file = await find();
    state.installed = file !== undefined;
    if (file === undefined) return publish("Claude Code CLI not detected.");
    if (isConnected()) return publish();
    endSignIn();
    signIn = startSignIn(file);
    return publish("Complete Claude Code login in the browser.");
  }

  function startSignIn(file: string): SignIn {
    const loginEnv = claudeEnvironment(env, file);
    const login = openLoginProcess({ file, env: loginEnv, folder, openExternal });
    // The sign-in is cleared before publishing, or the view would still say pending.
    const fail = (notice: string) => {
      endSignIn();
      publish(notice);
    };
    const started = watchSignIn(login, status, () =>
      fail("Claude Code login timed out. Try again."),
    );
    // The process can end before the watcher has seen the sign-in, so the status is read once
    // more. A replaced or stopped login is ignored, and this is checked again after the wait
    // because signIn may have changed meanwhile.
    void login.ended.then(async () => {
      if (signIn !== started) return;
      await inTurn(refreshAuth).catch(() => undefined);
      // Asked first because a successful refresh has already cleared signIn, so the comparison
      // below would not match.
      if (isConnected()) publish();
      else if (signIn === started) {
        fail("Claude Code login ended before sign-in completed. Try again.");
      }
    });
    return started;
  }

  // Turns are stopped before the logout. If the logout fails, auth is kept and the account stays
  // connected; if no command line is found, auth is cleared all the same.
  async function disconnect() {
    endSignIn();
    state.notice = "";
    turns.stop();
    return inTurn(async () => {
      const file = await find();
      if (file !== undefined && isConnected()) {
        const { code } = await runClaude(file, ["auth", "logout"], env);
        if (code !== 0) return publish("Could not disconnect Claude Code.");
      }
      auth = null;
      return publish("");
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
    // Takes effect with the next search for the command line; by itself it refreshes neither
    // installed nor auth.
    setOverride(path) {
      override = path;
    },
    adapter: {
      active: () => state.selected,
      usable: () => state.selected && isConnected(),
      blockedText: () =>
        state.installed
          ? "Connect Claude Account in Settings."
          : "Install Claude Code and ensure `claude` is on PATH.",
      sendTurn: turns.sendTurn,
      release: turns.release,
      forget: turns.forget,
      stop,
    },
  };
}

/**
 * Connected wins over pending, so a login still open does not hide a working account.
 */
function authText(
  auth: ClaudeAuthStatus | null,
  { connected, pending, installed }: { connected: boolean; pending: boolean; installed: boolean },
) {
  if (connected) return auth?.authMethod ? `Claude Code · ${auth.authMethod}` : "Claude Code";
  if (pending) return "Waiting for browser sign-in";
  return installed ? "Claude Code CLI found — sign in to connect" : "Not connected";
}

/**
 * Signed out, the state is read from the words of the label and notice, so rewording a notice can
 * change it. "Claude Code status could not be read." gives Error, while "Claude Code login timed
 * out. Try again." gives Not connected.
 */
function headerState(connected: boolean, authLabel: string, notice: string): string {
  if (connected) return "Connected";
  const text = `${authLabel} ${notice}`.toLowerCase();
  if (/reauth|expired|unauthorized/.test(text)) return "Reauthenticate";
  return /error|failed|could not/.test(text) ? "Error" : "Not connected";
}

/**
 * Absent parts are dropped along with their separator: an email and an organisation without a
 * subscription are joined by a single dot.
 */
function claudeAccountDetail(auth: ClaudeAuthStatus | null): string {
  return [auth?.email, auth?.orgName, auth?.subscription].filter(Boolean).join(" · ");
}
