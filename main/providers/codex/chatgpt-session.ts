import type { ChatGptConnection } from "../../../common/provider-snapshots";
import {
  type ChatGptState,
  CODEX_MISSING,
  CONNECTION_CLOSED,
  chatGptView,
  NO_NOTICE,
  NO_SIGN_IN_LINK,
  OUTDATED,
  SAVED_CODEX_MISSING,
  SIGN_IN_FAILED,
  SIGN_IN_OPEN,
  START_FAILED,
  signInCode,
} from "./chatgpt-view";
import { listModels, readAccount } from "./codex-account";
import { removeCredential } from "./codex-home";
import { type CodexLoss, type CodexPlace, createCodexKeeper } from "./codex-keeper";
import type { Params } from "./codex-protocol";
import { mergeCodexRateLimits, parseCodexRateLimits } from "./codex-rate-limits";
import {
  accountFromUpdate,
  chooseModel,
  EMPTY_ACCOUNT,
  loginTarget,
  type ModelPreferences,
} from "./codex-records";
import type { CodexServer } from "./codex-server";

export interface ChatGptSessionInput extends CodexPlace {
  /** Opens a page in the browser. */
  openExternal(url: string): Promise<unknown>;
  /** After each change of the view, and what it was about. */
  onStatus(change: ChatGptChange): void;
}

/** "signed-in" and "signed-out" tell that the user has just finished that. */
export type ChatGptChange = "ready" | "signed-in" | "signed-out";

export type ChatGptSession = ReturnType<typeof createChatGptSession>;

const SIGNED_OUT = { account: EMPTY_ACCOUNT, pending: false, usage: undefined, models: [] };

/** The account with ChatGPT, for which Codex works. */
export function createChatGptSession({ openExternal, onStatus, ...place }: ChatGptSessionInput) {
  const state: ChatGptState = {
    ...SIGNED_OUT,
    notice: NO_NOTICE,
    selected: false,
    preferences: { enabled: {}, selected: null, effort: null },
  };
  let isLeaving = false;
  let newestPull = 0;
  let listing: Promise<void> = Promise.resolve();
  /** A new attempt to sign in ends the one before, which then reports its failure. */
  const attempts: { last: unknown; replaced: unknown } = { last: undefined, replaced: undefined };
  const codex = createCodexKeeper({
    ...place,
    login: "chatgpt",
    choice: () => chooseModel(state.models, state.preferences),
    signIn: takeAccount,
    obstacle,
    hear: hearOfAccount,
    onLoss: noteLoss,
  });

  const isSignedIn = () => state.account.signedIn;
  const view = (): ChatGptConnection => chatGptView(state, codex.program());

  function change(changes: Partial<ChatGptState>, what: ChatGptChange = "ready") {
    Object.assign(state, changes);
    onStatus(what);
  }

  /** A Codex that has just started knows who has signed in before. */
  async function takeAccount(server: CodexServer) {
    const account = await readAccount(server);
    if (!codex.isRunning(server)) return;
    change({ account, pending: false, notice: NO_NOTICE });
    if (isSignedIn()) void pullAccount(server);
  }

  function noteLoss(loss: CodexLoss) {
    if (loss === "missing") {
      const notice = place.codexPath() ? SAVED_CODEX_MISSING : CODEX_MISSING;
      return change({ pending: false, notice });
    }
    const wasInUse = isSignedIn() || state.pending;
    const notices = {
      outdated: OUTDATED,
      failed: START_FAILED,
      ended: wasInUse ? CONNECTION_CLOSED : state.notice,
    };
    change({ ...SIGNED_OUT, notice: notices[loss] });
  }

  /** False for what is not about the account. */
  function hearOfAccount(server: CodexServer, method: string, params: Params): boolean {
    if (method === "account/login/completed") {
      if (params.loginId && params.loginId === attempts.replaced) return true;
      if (params.success !== true) change({ pending: false, notice: SIGN_IN_FAILED });
      else void finishSignIn(server);
    } else if (method === "account/updated") {
      const account = accountFromUpdate(params);
      if (!account) return true;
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
      if (!codex.isRunning(server)) return;
      change({ account, notice: NO_NOTICE }, account.signedIn ? "signed-in" : "ready");
      if (account.signedIn) void pullAccount(server);
    } catch {
      if (codex.isRunning(server)) change({ notice: SIGN_IN_FAILED });
    }
  }

  /** The account's limits and models. A newer pull takes over from an older one. */
  async function pullAccount(server: CodexServer): Promise<void> {
    newestPull += 1;
    const pull = newestPull;
    const isNewest = () => pull === newestPull && codex.isRunning(server) && isSignedIn();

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
    const server = await codex.ready();
    if (!server || isSignedIn()) return;
    attempts.replaced = attempts.last;
    change({ pending: true, notice: SIGN_IN_OPEN });
    try {
      const request = { type: "chatgpt", useHostedLoginSuccessPage: true, appBrand: "chatgpt" };
      const target = loginTarget(await server.request("account/login/start", request));
      if (!target) return change({ pending: false, notice: NO_SIGN_IN_LINK });
      attempts.last = target.loginId;
      await openExternal(target.url);
      if (target.userCode && state.pending) change({ notice: signInCode(target.userCode) });
    } catch {
      change({ pending: false, notice: SIGN_IN_FAILED });
    }
  }

  async function signOut() {
    const running = codex.running();
    try {
      // The next Codex would find what the last one has left.
      await (running?.server.request("account/logout", {}) ?? removeCredential(codex.home));
    } catch {
      return change({ notice: SIGN_IN_FAILED });
    }
    running?.turns.releaseAll();
    change({ ...SIGNED_OUT, notice: NO_NOTICE }, "signed-out");
  }

  /** The running turn ends first, and those that wait behind it find nobody signed in. */
  async function leave(): Promise<ChatGptConnection> {
    isLeaving = true;
    codex.endTurn();
    try {
      await codex.inTurn(signOut);
    } finally {
      isLeaving = false;
    }
    return view();
  }

  async function obstacle(): Promise<string | undefined> {
    // The user's choice is one of them.
    if (state.models.length === 0) await modelsListed();
    if (isSignedIn() && !isLeaving) return undefined;
    return state.notice === OUTDATED ? OUTDATED.text : "Sign in to OpenAI ChatGPT in Settings.";
  }

  async function refresh(): Promise<ChatGptConnection> {
    const server = await codex.ready();
    if (server && isSignedIn()) await pullAccount(server);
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
    /** Codex has ended. The next turn starts it again, and may find the user signed in. */
    isLost: () => [CONNECTION_CLOSED, START_FAILED, OUTDATED].includes(state.notice),
    /** Starts Codex when it does not run. */
    async status(): Promise<ChatGptConnection> {
      if (!codex.running()) await codex.ensureReady();
      return view();
    },
    ensureReady: codex.ensureReady,
    /** Asks for the account's limits and models again. */
    refresh,
    /** Opens the browser. How it ends is told by `onStatus`. */
    signIn: () => codex.inTurn(signIn).then(view),
    signOut: leave,
    sendTurn: codex.sendTurn,
    release: codex.release,
    /** Ends Codex and its turn at once, and settles when it is gone. The next use starts it again. */
    stop(): Promise<void> {
      const gone = codex.stop();
      Object.assign(state, SIGNED_OUT, { notice: NO_NOTICE });
      return gone;
    },
  };
}
