import { createSerialQueue } from "../../../base/serial-queue";
import type { TurnOutcome } from "../../../common/conversations";
import type { ChatGptConnection } from "../../../common/provider-snapshots";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { isProgramPath, selectCodexFile } from "../cli-discovery";
import {
  type ChatGptState,
  CODEX_MISSING,
  CONNECTION_CLOSED,
  chatGptView,
  NO_NOTICE,
  NO_SIGN_IN_LINK,
  SAVED_CODEX_MISSING,
  SIGN_IN_FAILED,
  SIGN_IN_OPEN,
  START_FAILED,
  signInCode,
} from "./chatgpt-view";
import { greetCodex, listModels, readAccount, signInWithKey } from "./codex-account";
import {
  appServerArgs,
  type CodexLogin,
  codexEnvironment,
  codexHome,
  prepareCodexHome,
  removeCodexHome,
  removeCredential,
} from "./codex-home";
import type { Params } from "./codex-protocol";
import { mergeCodexRateLimits, parseCodexRateLimits } from "./codex-rate-limits";
import {
  API_KEY_ACCOUNT,
  accountFromUpdate,
  chooseModel,
  EMPTY_ACCOUNT,
  loginTarget,
  type ModelPreferences,
} from "./codex-records";
import { type CodexServer, startCodexServer } from "./codex-server";
import { type CodexTurnSettings, type CodexTurns, createCodexTurns } from "./codex-turns";

export interface ChatGptSessionInput extends Pick<CodexTurnSettings, "approveUnnamedChange"> {
  userDataRoot: string;
  /** Opens a page in the browser. */
  openExternal(url: string): Promise<unknown>;
  /** After each change of the view, and what it was about. */
  onStatus(change: ChatGptChange): void;
  /** As the user has set it; null when Codex is to be looked for. */
  codexPath(): string | null;
  /** Turns are paid for with an API key in place of a ChatGPT account. */
  apiKey?: {
    /** A copy, which is wiped after use. */
    readKey(): Buffer | undefined;
    model(): string | null;
  };
}

/** "signed-in" and "signed-out" tell that the user has just finished that. */
export type ChatGptChange = "ready" | "signed-in" | "signed-out";

export type ChatGptSession = ReturnType<typeof createChatGptSession>;

/** The account with ChatGPT and the agent that works for it: one Codex, kept running. */
export function createChatGptSession(input: ChatGptSessionInput) {
  const { userDataRoot, openExternal, onStatus, codexPath, apiKey } = input;
  const login: CodexLogin = apiKey ? "api-key" : "chatgpt";
  const home = codexHome(userDataRoot, login);
  const subagentsCapable = !apiKey;
  const signedOut = { account: EMPTY_ACCOUNT, pending: false, usage: undefined, models: [] };
  const state: ChatGptState = {
    ...signedOut,
    notice: NO_NOTICE,
    selected: false,
    installed: false,
    preferences: { enabled: {}, selected: null, effort: null },
  };
  /** A turn holds it from its start to its end. */
  const inTurn = createSerialQueue();
  let codex: { server: CodexServer; turns: CodexTurns } | undefined;
  let starting: Promise<boolean> | undefined;
  /** The last Codex may still be writing into its home. */
  let lastIsGone: Promise<void> = Promise.resolve();
  let newestPull = 0;
  let listing: Promise<void> = Promise.resolve();
  /** A new attempt to sign in ends the one before, which then reports its failure. */
  const attempts: { last: unknown; replaced: unknown } = { last: undefined, replaced: undefined };

  const isSignedIn = () => state.account.signedIn;

  function change(changes: Partial<ChatGptState>, what: ChatGptChange = "ready") {
    Object.assign(state, changes);
    onStatus(what);
  }

  // Finding and starting Codex

  function savedCodex(): string | null {
    const path = codexPath();
    return path && isProgramPath(path) ? path : null;
  }

  function view(): ChatGptConnection {
    const file = selectCodexFile(codexPath());
    const saved = savedCodex();
    const codexMode = file === undefined ? "missing" : file === saved ? "override" : "default";
    return chatGptView(state, { codexPath: saved, codexMode });
  }

  /** At once while Codex runs, also during a turn. */
  function ensureReady(): Promise<boolean> {
    if (starting) return starting;
    if (codex) return Promise.resolve(true);
    const attempt: Promise<boolean> = start(() => starting === attempt).finally(() => {
      if (starting === attempt) starting = undefined;
    });
    starting = attempt;
    return attempt;
  }

  async function start(isWanted: () => boolean): Promise<boolean> {
    const file = selectCodexFile(codexPath());
    if (file === undefined) {
      const notice = codexPath() ? SAVED_CODEX_MISSING : CODEX_MISSING;
      change({ installed: false, pending: false, notice });
      return false;
    }
    state.installed = true;
    let server: CodexServer | undefined;
    try {
      await lastIsGone;
      await prepareCodexHome(home, login);
      if (!isWanted()) return false;
      server = open(file);
      const account = await signedInAccount(server);
      if (!isWanted()) return false;
      change({ account, pending: false, notice: NO_NOTICE });
    } catch {
      if (!isWanted()) return false;
      codex = undefined;
      server?.stop();
      change({ ...signedOut, notice: START_FAILED });
      return false;
    }
    void server.ended.then(() => noteEnd(server));
    if (isSignedIn() && !apiKey) void pullAccount(server);
    return true;
  }

  function open(file: string): CodexServer {
    const args = appServerArgs({ subagentsCapable });
    const server = startCodexServer(
      { file, args, home, env: codexEnvironment(home) },
      { onNotification: hear, onRequest: (...question) => turns.answer(...question) },
    );
    const turns = createCodexTurns(server, {
      subagentsCapable,
      choice: () =>
        apiKey
          ? { model: apiKey.model(), effort: null }
          : chooseModel(state.models, state.preferences),
      approveUnnamedChange: input.approveUnnamedChange,
    });
    codex = { server, turns };
    lastIsGone = server.ended
      .then(() => (apiKey ? removeCodexHome(home) : undefined))
      .catch(() => undefined);

    function hear(method: string, params: Params) {
      if (codex?.server === server && !hearOfAccount(server, method, params)) {
        turns.hear(method, params);
      }
    }
    return server;
  }

  async function signedInAccount(server: CodexServer) {
    await greetCodex(server);
    if (!apiKey) return readAccount(server);
    const key = apiKey.readKey();
    if (!key) throw new Error("The key is gone");
    try {
      await signInWithKey(server, key);
    } finally {
      await removeCredential(home);
    }
    return API_KEY_ACCOUNT;
  }

  /** Codex has ended by itself. */
  function noteEnd(server: CodexServer) {
    if (codex?.server !== server) return;
    codex = undefined;
    const notice = isSignedIn() || state.pending ? CONNECTION_CLOSED : state.notice;
    change({ ...signedOut, notice });
  }

  // The account

  /** False for what is not about the account. */
  function hearOfAccount(server: CodexServer, method: string, params: Params): boolean {
    if (method === "account/login/completed") {
      if (params.loginId && params.loginId === attempts.replaced) return true;
      if (params.success !== true) change({ pending: false, notice: SIGN_IN_FAILED });
      else if (apiKey) change({ pending: false, account: API_KEY_ACCOUNT });
      else void finishSignIn(server);
    } else if (method === "account/updated") {
      const account = accountFromUpdate(params);
      if (!account || apiKey) return true;
      const { email } = state.account;
      const done = account.signedIn && { pending: false, notice: NO_NOTICE };
      change({ account: { ...account, email }, ...done });
      if (account.signedIn) void pullAccount(server);
    } else if (method === "account/rateLimits/updated") {
      const usage = mergeCodexRateLimits(state.usage, params);
      if (usage) change({ usage });
    } else return false;
    return true;
  }

  async function finishSignIn(server: CodexServer) {
    state.pending = false;
    try {
      const account = await readAccount(server);
      if (codex?.server !== server) return;
      change({ account, notice: NO_NOTICE }, account.signedIn ? "signed-in" : "ready");
      if (account.signedIn) void pullAccount(server);
    } catch {
      if (codex?.server === server) change({ notice: SIGN_IN_FAILED });
    }
  }

  /** The account's limits and models. A newer pull takes over from an older one. */
  async function pullAccount(server: CodexServer): Promise<void> {
    newestPull += 1;
    const pull = newestPull;
    const isNewest = () => pull === newestPull && codex?.server === server && isSignedIn();

    async function pullLimits() {
      const limits = await server.request("account/rateLimits/read", {});
      if (isNewest()) state.usage = parseCodexRateLimits(limits) ?? state.usage;
    }
    async function pullModels() {
      state.models = (await listModels(server, isNewest)) ?? state.models;
    }
    // What is known stays when one of them fails.
    const limits = pullLimits().catch(() => undefined);
    listing = pullModels().catch(() => undefined);
    await Promise.all([limits, listing]);
    if (isNewest()) change({});
  }

  /** Settles when the models are known, or can't be had. */
  async function modelsListed(): Promise<void> {
    const last = listing;
    await last;
    if (last !== listing) await modelsListed();
  }

  async function signIn() {
    if (!(await ensureReady()) || !codex || isSignedIn()) return;
    attempts.replaced = attempts.last;
    change({ pending: true, notice: SIGN_IN_OPEN });
    try {
      const request = { type: "chatgpt", useHostedLoginSuccessPage: true, appBrand: "chatgpt" };
      const target = loginTarget(await codex.server.request("account/login/start", request));
      if (!target) return change({ pending: false, notice: NO_SIGN_IN_LINK });
      attempts.last = target.loginId;
      await openExternal(target.url);
      if (target.userCode && state.pending) change({ notice: signInCode(target.userCode) });
    } catch {
      change({ pending: false, notice: SIGN_IN_FAILED });
    }
  }

  async function signOut() {
    try {
      // The next Codex would find what the last one has left.
      await (codex ? codex.server.request("account/logout", {}) : removeCredential(home));
    } catch {
      return change({ notice: SIGN_IN_FAILED });
    }
    codex?.turns.releaseAll();
    change({ ...signedOut, notice: NO_NOTICE }, "signed-out");
  }

  async function sendTurn(turn: ProviderTurn): Promise<TurnOutcome> {
    if (turn.signal.aborted) return "cancelled";
    // Codex may still be ending a cancelled turn.
    await codex?.turns.idle();
    const isReady = await ensureReady();
    // The user's choice is one of them.
    if (state.models.length === 0) await modelsListed();
    if (turn.signal.aborted) return "cancelled";
    if (!isReady || !codex || !isSignedIn()) {
      turn.onText(apiKey ? "Codex could not start." : "Sign in to OpenAI ChatGPT in Settings.");
      return "failed";
    }
    turn.openTools?.();
    return codex.turns.run(turn);
  }

  async function refresh(): Promise<ChatGptConnection> {
    if ((await ensureReady()) && codex && isSignedIn() && !apiKey) await pullAccount(codex.server);
    return view();
  }

  return {
    /** Without any side effect. */
    view,
    setSelected(selected: boolean) {
      state.selected = selected;
    },
    setPreferences(preferences: ModelPreferences) {
      state.preferences = preferences;
    },
    /** Codex has ended by itself. The next turn starts it again, and may find the user signed in. */
    isLost: () => state.notice === CONNECTION_CLOSED || state.notice === START_FAILED,
    /** Starts Codex when it does not run. */
    async status(): Promise<ChatGptConnection> {
      if (!codex) await ensureReady();
      return view();
    },
    ensureReady,
    /** Asks for the account's limits and models again. */
    refresh,
    /** Opens the browser. How it ends is told by `onStatus`. */
    signIn: () => inTurn(signIn).then(view),
    signOut: () => inTurn(signOut).then(view),
    sendTurn: (turn: ProviderTurn) => inTurn(() => sendTurn(turn)),
    release: (conversationId: string) => codex?.turns.release(conversationId),
    /** Ends Codex and its turn at once, and settles when it is gone. The next use starts it again. */
    stop(): Promise<void> {
      const last = codex;
      codex = undefined;
      starting = undefined;
      last?.turns.stop();
      last?.server.stop();
      Object.assign(state, signedOut, { notice: NO_NOTICE });
      return lastIsGone;
    },
  };
}
