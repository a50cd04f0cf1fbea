import { createSerialQueue } from "../../../base/serial-queue";
import type { TurnOutcome } from "../../../common/conversations";
import type { ChatGptConnection } from "../../../common/provider-snapshots";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { isProgramPath, selectCodexFile } from "../cli-discovery";
import { greetCodex, leavesPicturesAlone } from "./codex-account";
import {
  appServerArgs,
  type CodexLogin,
  codexEnvironment,
  codexHome,
  leaveCodexHome,
  prepareCodexHome,
} from "./codex-home";
import type { Params } from "./codex-protocol";
import { type CodexServer, startCodexServer } from "./codex-server";
import { type CodexTurnSettings, type CodexTurns, createCodexTurns } from "./codex-turns";

/** What every Codex needs, whoever pays for its turns. */
export interface CodexPlace
  extends Pick<CodexTurnSettings, "approveUnnamedChange" | "approveDeletion"> {
  userDataRoot: string;
  /** As the user has set it; null when Codex is to be looked for. */
  codexPath(): string | null;
}

/**
 * Why there is no Codex: none was found, the one that was can't be kept from the user's pictures, it
 * could not start, or it has ended by itself.
 */
export type CodexLoss = "missing" | "outdated" | "failed" | "ended";

export const CODEX_OUTDATED =
  "This version of Codex can't be kept from reading pictures outside the project. Install the newest one.";

interface CodexKeeperInput extends CodexPlace, Pick<CodexTurnSettings, "choice"> {
  login: CodexLogin;
  /** Signs in a Codex that has just started. It is ready after that, and ended when this fails. */
  signIn(server: CodexServer, home: string): Promise<void>;
  /** Why a turn can't begin; nothing when it can. Without `isReady` there is no Codex. */
  obstacle(isReady: boolean): string | undefined | Promise<string | undefined>;
  /** What Codex tells while it runs. True for what no turn needs to hear. */
  hear?(server: CodexServer, method: string, params: Params): boolean;
  onLoss?(loss: CodexLoss): void;
}

interface RunningCodex {
  readonly server: CodexServer;
  readonly turns: CodexTurns;
}

/** Finds Codex, keeps one running, and gives it one turn after the other. */
export function createCodexKeeper(input: CodexKeeperInput) {
  const { login, codexPath } = input;
  const home = codexHome(input.userDataRoot, login);
  const subagentsCapable = login === "chatgpt";
  /** A turn holds it from its start to its end. */
  const inTurn = createSerialQueue();
  /** The running one and those behind it. */
  let turnsUnderWay = 0;
  let installed = false;
  let running: RunningCodex | undefined;
  let starting: Promise<boolean> | undefined;
  /** The last Codex may still be writing into its home. */
  let lastIsGone: Promise<void> = Promise.resolve();

  function program(): Pick<ChatGptConnection, "installed" | "codexPath" | "codexMode"> {
    const path = codexPath();
    const saved = path && isProgramPath(path) ? path : null;
    const file = selectCodexFile(path);
    const codexMode = file === undefined ? "missing" : file === saved ? "override" : "default";
    return { installed, codexPath: saved, codexMode };
  }

  /** At once while Codex runs, also during a turn. */
  function ensureReady(): Promise<boolean> {
    if (starting) return starting;
    if (running) return Promise.resolve(true);
    const attempt: Promise<boolean> = start(() => starting === attempt).finally(() => {
      if (starting === attempt) starting = undefined;
    });
    starting = attempt;
    return attempt;
  }

  async function start(isWanted: () => boolean): Promise<boolean> {
    const file = selectCodexFile(codexPath());
    installed = file !== undefined;
    if (file === undefined) {
      input.onLoss?.("missing");
      return false;
    }
    let server: CodexServer | undefined;
    let loss: CodexLoss = "failed";
    try {
      await lastIsGone;
      await prepareCodexHome(home, login);
      if (!isWanted()) return false;
      server = open(file);
      await greetCodex(server);
      if (!(await leavesPicturesAlone(server))) {
        loss = "outdated";
        throw new Error(CODEX_OUTDATED);
      }
      await input.signIn(server, home);
      if (!isWanted()) return false;
    } catch {
      if (!isWanted()) return false;
      running = undefined;
      server?.stop();
      input.onLoss?.(loss);
      return false;
    }
    void server.ended.then(() => noteEnd(server));
    return true;
  }

  function open(file: string): CodexServer {
    const args = appServerArgs({ subagentsCapable });
    const server = startCodexServer(
      { file, args, home, env: codexEnvironment(home) },
      { onNotification: hear, onRequest: (...question) => turns.answer(...question) },
    );
    const turns = createCodexTurns(server, { ...input, subagentsCapable });
    running = { server, turns };
    lastIsGone = server.ended.then(() => leaveCodexHome(home, login)).catch(() => undefined);

    function hear(method: string, params: Params) {
      if (isRunning(server) && !input.hear?.(server, method, params)) turns.hear(method, params);
    }
    return server;
  }

  const isRunning = (server: CodexServer) => running?.server === server;

  /** Codex has ended by itself. */
  function noteEnd(server: CodexServer) {
    if (!isRunning(server)) return;
    running = undefined;
    input.onLoss?.("ended");
  }

  function isCalledOff({ signal, conversationId }: ProviderTurn): boolean {
    if (signal.aborted) running?.turns.miss(conversationId);
    return signal.aborted;
  }

  async function sendTurn(turn: ProviderTurn): Promise<TurnOutcome> {
    if (isCalledOff(turn)) return "cancelled";
    // Codex may still be ending a cancelled turn.
    await running?.turns.idle();
    const isReady = await ensureReady();
    const obstacle = await input.obstacle(isReady);
    if (isCalledOff(turn)) return "cancelled";
    if (obstacle || !running) {
      turn.onText(obstacle ?? "Codex could not start.", "vantor");
      return "failed";
    }
    turn.openTools?.();
    return running.turns.run(turn);
  }

  /** The turn before may take long, and may itself wait for the user. */
  async function queueTurn(turn: ProviderTurn): Promise<TurnOutcome> {
    if (turnsUnderWay > 0) turn.onActivity({ op: "phase", phase: "Waiting for another chat" });
    turnsUnderWay += 1;
    try {
      return await inTurn(() => sendTurn(turn));
    } finally {
      turnsUnderWay -= 1;
    }
  }

  return {
    home,
    /** Where Codex is. Starts nothing. */
    program,
    ensureReady,
    /** Nothing when Codex can't be had. */
    ready: async () => ((await ensureReady()) ? running?.server : undefined),
    /** The one that runs, also while it starts. */
    running: () => running,
    isRunning,
    /** For what must not happen during a turn. */
    inTurn,
    sendTurn: queueTurn,
    endTurn: () => running?.turns.stop(),
    release: (conversationId: string) => running?.turns.release(conversationId),
    /** Ends Codex and its turn at once, and settles when it is gone. The next use starts it again. */
    stop(): Promise<void> {
      const last = running;
      running = undefined;
      starting = undefined;
      last?.turns.stop();
      last?.server.stop();
      return lastIsGone;
    },
  };
}
