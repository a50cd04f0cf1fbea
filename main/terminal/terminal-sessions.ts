import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { PtyAdapter, PtyHandle } from "../../base/pseudo-terminal";
import type {
  TerminalEvent,
  TerminalSessionView,
  TerminalSize,
  TerminalState,
} from "../../common/terminal";
import { createPacedPush, type PacedPush } from "../core/paced-push";
import type { TerminalPreferencesStore } from "./preferences";
import { integrationLaunch, type ShellLaunch, terminalEnvironment } from "./shell-launch";
import type { ShellProfiles } from "./shell-profiles";
import type { TerminalTranscripts } from "./transcripts";

interface TerminalSession extends TerminalSessionView {
  /** Of the program that runs now, or ran last. */
  handle: PtyHandle;
  /** Its output on the way to the windows. */
  output: PacedPush;
}

/** What a program needs to start, found out before anything is changed. */
interface PreparedShell extends ShellLaunch {
  file: string;
  cwd: string;
  profileName: string;
}

type SessionStart = Pick<TerminalSessionView, "profileId" | "rootId"> & TerminalSize;

interface TerminalSessionsInput {
  adapter: PtyAdapter;
  profiles: Pick<ShellProfiles, "find">;
  preferences: Pick<TerminalPreferencesStore, "load">;
  transcripts: TerminalTranscripts;
  home(): string;
  /** The folder of a project; fails when there is none. */
  resolveCwd(rootId: string): Promise<string>;
  /** Settles when every window has taken it. */
  emit(event: TerminalEvent): Promise<void>;
}

export type TerminalSessions = ReturnType<typeof createTerminalSessions>;

/**
 * The windows take a piece when its text is on the screen. With fewer ones under way they would wait
 * for the next, and with more Ctrl+C would seem to do nothing.
 */
const PIECES_AT_ONCE = 4;

/** Makes an emulator forget all that it shows. */
const RESET = "\x1bc";

/** The running shells and those that ran since the start. Every window shares them. */
export function createTerminalSessions(input: TerminalSessionsInput) {
  const { adapter, profiles, preferences, transcripts, emit } = input;
  const sessions = new Map<string, TerminalSession>();

  function find(id: string, ...states: TerminalState[]): TerminalSession {
    const session = sessions.get(id);
    if (!session || !states.includes(session.state)) throw rejected();
    return session;
  }

  function change(id: string, changes: Partial<TerminalSession>): TerminalSessionView {
    const session = { ...find(id, "ready", "exited", "closed"), ...changes };
    sessions.set(id, session);
    return viewOf(session);
  }

  async function prepare({ profileId, rootId }: SessionStart, name?: string) {
    const profile = await profiles.find(profileId);
    if (!profile?.enabled || !isAbsolute(profile.executable) || !existsSync(profile.executable)) {
      throw rejected();
    }
    const { name: profileName, executable: file, args } = profile;
    const cwd = rootId === null ? input.home() : await input.resolveCwd(rootId);
    const launch = await integrationLaunch({
      executable: file,
      args,
      preferences: await preferences.load(),
      platform: process.platform,
      env: terminalEnvironment(process.env),
      terminalName: name ?? profileName,
    });
    return { ...launch, file, cwd, profileName };
  }

  /** From here on nothing waits, so that no other request comes in between. */
  function begin(shell: PreparedShell, session: Omit<TerminalSessionView, "state">) {
    const { id, cols, rows } = session;
    const { file, args, cwd, env, profileName } = shell;
    const handle = openTerminal({ file, args, cwd, env, cols, rows });
    const output = createPacedPush({
      deliver: (data) => emit({ kind: "data", sessionId: id, data }),
      piecesAtOnce: PIECES_AT_ONCE,
      onFull: handle.pause,
      onDrained: handle.resume,
    });
    const replaced = sessions.get(id);
    if (replaced) {
      end(replaced);
      // What its program said last may still be on the way.
      output.push(RESET);
    }
    sessions.set(id, { ...session, state: "ready", handle, output });
    transcripts.openSession({ ...session, shell: profileName, cwd });

    const isCurrent = () => {
      const current = sessions.get(id);
      return current?.handle === handle && current.state === "ready";
    };
    handle.onData((data) => {
      if (!isCurrent()) return;
      transcripts.appendOutput(id, data);
      output.push(data);
    });
    handle.onExit(({ exitCode }) => {
      if (!isCurrent()) return;
      change(id, { state: "exited" });
      transcripts.exitSession(id, exitCode);
      output.end(() => void emit({ kind: "exit", sessionId: id, exitCode }));
    });
    return viewOf(find(id, "ready"));
  }

  function openTerminal(launch: Parameters<PtyAdapter["open"]>[0]) {
    try {
      return adapter.open(launch);
    } catch (error) {
      console.warn("A shell could not be started:", error);
      throw new Error("Terminal failed to start");
    }
  }

  function end({ id, handle, output }: TerminalSession) {
    output.stop();
    try {
      handle.close();
    } catch {
      // Its program is gone already.
    }
    transcripts.closeSession(id);
  }

  return {
    list: () => [...sessions.values()].map(viewOf),
    get: (id: string): TerminalSessionView | undefined => {
      const session = sessions.get(id);
      return session && viewOf(session);
    },

    async open(start: SessionStart) {
      const shell = await prepare(start);
      return begin(shell, { ...start, id: randomUUID(), name: shell.profileName });
    },

    write(id: string, data: string) {
      find(id, "ready").handle.write(data);
    },

    resize(id: string, { cols, rows }: TerminalSize) {
      const { state, handle } = find(id, "ready", "exited", "closed");
      if (state !== "ready") return;
      handle.resize(cols, rows);
      change(id, { cols, rows });
      transcripts.resize(id, { cols, rows });
    },

    rename(id: string, name: string) {
      find(id, "ready", "exited");
      transcripts.rename(id, name);
      return change(id, { name });
    },

    /** A new program in the same session. One that can't start leaves everything as it was. */
    async restart(id: string) {
      const { name, ...session } = find(id, "ready", "exited");
      const shell = await prepare(session, name);
      // It may have been closed, renamed or resized in the meantime.
      return begin(shell, viewOf(find(id, "ready", "exited")));
    },

    async duplicate(id: string) {
      const session = viewOf(find(id, "ready", "exited"));
      const shell = await prepare(session, session.name);
      return begin(shell, { ...session, id: randomUUID() });
    },

    close(id: string) {
      const session = find(id, "ready", "exited", "closed");
      if (session.state === "closed") return viewOf(session);
      const view = change(id, { state: "closed" });
      end(session);
      void emit({ kind: "closed", sessionId: id });
      return view;
    },

    /** For quitting: nobody is told. */
    closeAll() {
      for (const session of sessions.values()) {
        if (session.state === "closed") continue;
        change(session.id, { state: "closed" });
        end(session);
      }
    },
  };
}

function viewOf(session: TerminalSessionView): TerminalSessionView {
  const { id, name, profileId, rootId, state, cols, rows } = session;
  return { id, name, profileId, rootId, state, cols, rows };
}

function rejected() {
  return new Error("Rejected terminal request");
}
