import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isUuid } from "../../common/checks";
import type { TerminalSize } from "../../common/terminal";
import {
  createLineWriter,
  ensureFolder,
  readStoredFile,
  replaceStoredFile,
  requireFolder,
  sizeOfStoredFile,
} from "./transcript-files";
import {
  inPieces,
  newestOutput,
  type OutputLimit,
  parseMetadata,
  type TerminalSessionMetadata,
  type TranscriptEvent,
} from "./transcript-records";

interface TranscriptFailure {
  operation: string;
  sessionId: string | null;
  message: string;
}

export interface TranscriptsInput {
  userDataRoot: string;
  /** Told once of each kind of failure for each session. */
  reportFailure?(failure: TranscriptFailure): void;
  now?(): Date;
  limits?: Partial<typeof LIMITS>;
}

const LIMITS = {
  /** Of one event's output. */
  eventBytes: 64 * 1024,
  /** A longer transcript is cut to half of it. */
  sessionBytes: 8 * 1024 * 1024,
  /** Of closed sessions; 0 keeps them for ever. */
  retentionDays: 30,
};

const DAY_MS = 24 * 60 * 60 * 1000;
/** While a shell only writes, its record follows this often. */
const RECORD_EVERY_MS = 1000;

type NewSession = Pick<
  TerminalSessionMetadata,
  "profileId" | "rootId" | "shell" | "name" | "cwd" | "cols" | "rows"
> & { id: string };

export type TerminalTranscripts = ReturnType<typeof createTerminalTranscripts>;

/**
 * Keeps what every terminal has shown, a folder for each session. It never disturbs a shell: no
 * operation throws, and one that fails answers with nothing.
 */
export function createTerminalTranscripts(input: TranscriptsInput) {
  const { userDataRoot, reportFailure = () => undefined, now = () => new Date() } = input;
  const { eventBytes, sessionBytes, retentionDays } = { ...LIMITS, ...input.limits };
  const root = join(userDataRoot, "terminal-sessions");
  /** The sessions that are being recorded. */
  const live = new Map<string, TerminalSessionMetadata>();
  const recordedAt = new Map<string, number>();
  const writers = new Map<string, ReturnType<typeof createLineWriter>>();
  const reported = new Set<string>();

  const folderOf = (id: string) => join(root, id);
  const recordFile = (id: string) => join(root, id, "session.json");
  const transcriptFile = (id: string) => join(root, id, "transcript.jsonl");
  const time = () => now().toISOString();

  function attempt<T>(operation: string, sessionId: string | null, failed: T, run: () => T): T {
    try {
      return run();
    } catch {
      const key = `${operation} ${sessionId}`;
      if (!reported.has(key)) {
        reported.add(key);
        const message = `Terminal transcript ${operation} failed`;
        reportFailure({ operation, sessionId, message });
      }
      return failed;
    }
  }

  function requireSession(id: string) {
    requireFolder(root);
    requireFolder(folderOf(id));
  }

  function ensureSession(id: string) {
    ensureFolder(root);
    ensureFolder(folderOf(id));
  }

  function writerOf(id: string) {
    const writer = writers.get(id) ?? createLineWriter(transcriptFile(id), () => ensureSession(id));
    writers.set(id, writer);
    return writer;
  }

  function writeRecord(record: TerminalSessionMetadata): boolean {
    const id = record.terminalSessionId;
    return attempt("metadata", id, false, () => {
      ensureSession(id);
      replaceStoredFile(recordFile(id), `${JSON.stringify(record, undefined, 2)}\n`);
      recordedAt.set(id, now().getTime());
      return true;
    });
  }

  /** Of a running or an earlier session, whatever its project. */
  function inspect(id: string): TerminalSessionMetadata | undefined {
    if (!isUuid(id)) return undefined;
    return (
      live.get(id) ??
      attempt("read", id, undefined, () => {
        if (!existsSync(recordFile(id))) return undefined;
        requireSession(id);
        return parseMetadata(id, JSON.parse(readStoredFile(recordFile(id)).toString()));
      })
    );
  }

  function append(id: string, event: Pick<TranscriptEvent, "type" | "content" | "exitCode">) {
    const size = attempt("append", id, 0, () => {
      const line = { timestamp: time(), terminalSessionId: id, ...event };
      return writerOf(id).append(JSON.stringify(line));
    });
    if (size > sessionBytes) attempt("rotate", id, undefined, () => cutTranscript(id));
  }

  function replaceTranscript(id: string, data: string | Uint8Array) {
    // Windows replaces no file that is open.
    writers.get(id)?.stop();
    replaceStoredFile(transcriptFile(id), data);
  }

  /** Keeps whole lines from the newer half. */
  function cutTranscript(id: string) {
    const bytes = readStoredFile(transcriptFile(id));
    const lineEnd = bytes.indexOf("\n", bytes.length - Math.floor(sessionBytes / 2));
    replaceTranscript(id, lineEnd < 0 ? "" : bytes.subarray(lineEnd + 1));
  }

  function update(id: string, change: Partial<TerminalSessionMetadata>, atOnce = true) {
    const current = inspect(id);
    if (!current) return;
    const next = { ...current, ...change, lastActivityAt: time() };
    if (live.has(id)) live.set(id, next);
    const isDue = now().getTime() - (recordedAt.get(id) ?? 0) >= RECORD_EVERY_MS;
    if (atOnce || isDue) writeRecord(next);
  }

  /** The text goes first: without its record nobody would find what is left of it. */
  function removeSession(id: string) {
    rmSync(transcriptFile(id), { force: true });
    rmSync(folderOf(id), { recursive: true, force: true });
  }

  function close(id: string) {
    append(id, { type: "session_closed" });
    update(id, { state: "closed", closedAt: time() });
    live.delete(id);
    recordedAt.delete(id);
    writers.get(id)?.stop();
    writers.delete(id);
  }

  function storedSessions(): TerminalSessionMetadata[] {
    ensureFolder(root);
    return readdirSync(root, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && isUuid(entry.name))
      .map(({ name }) => inspect(name))
      .filter((record) => record !== undefined);
  }

  // What an earlier run left open has ended with it; what closed long ago goes.
  attempt("initialize", null, undefined, () => {
    const limit = now().getTime() - retentionDays * DAY_MS;
    for (const { terminalSessionId: id, state, closedAt } of storedSessions()) {
      if (state !== "closed") close(id);
      else if (retentionDays > 0 && Date.parse(closedAt ?? "") < limit) {
        attempt("retention", id, undefined, () => removeSession(id));
      }
    }
  });

  return {
    inspect,

    /** A session that was recorded before as another's is not recorded. */
    openSession({ id, profileId, rootId, shell, name, cwd, cols, rows }: NewSession) {
      attempt("metadata", isUuid(id) ? id : null, undefined, () => {
        const stored = inspect(id);
        const record = parseMetadata(id, {
          schemaVersion: 1,
          terminalSessionId: id,
          profileId,
          rootId,
          shell,
          name,
          cwd,
          createdAt: stored?.createdAt ?? time(),
          lastActivityAt: time(),
          closedAt: null,
          state: "ready",
          cols,
          rows,
        });
        const isOthers = stored && (stored.rootId !== rootId || stored.profileId !== profileId);
        if (!record || live.has(id) || isOthers) throw new Error("Not to be recorded");
        live.set(id, record);
        if (writeRecord(record)) append(id, { type: "session_started" });
      });
    },

    appendOutput(id: string, output: string) {
      if (!live.has(id) || output === "") return;
      for (const content of inPieces(output, eventBytes)) append(id, { type: "output", content });
      update(id, {}, false);
    },

    resize(id: string, { cols, rows }: TerminalSize) {
      update(id, { cols, rows });
    },

    rename(id: string, name: string) {
      update(id, { name });
    },

    exitSession(id: string, exitCode: number) {
      if (!live.has(id)) return;
      append(id, { type: "exit", exitCode });
      update(id, { state: "exited" });
    },

    closeSession(id: string) {
      if (live.has(id)) close(id);
    },

    /** The newest output, and whether there is older. */
    output(id: string, limit: OutputLimit) {
      const nothing = { text: "", truncated: false };
      return attempt("read", id, nothing, () => {
        if (!inspect(id)) return nothing;
        requireSession(id);
        const lines = readStoredFile(transcriptFile(id)).toString().split("\n");
        return newestOutput(id, lines, limit);
      });
    },

    /** Every session that can be read, the one that was used last first. */
    list: () =>
      attempt("read", null, [], () =>
        storedSessions().sort(
          ({ lastActivityAt: one }, { lastActivityAt: other }) =>
            Number(one < other) - Number(one > other),
        ),
      ),

    /** Of the transcript, in bytes. */
    size(id: string): number {
      try {
        requireSession(id);
        return sizeOfStoredFile(transcriptFile(id));
      } catch {
        return 0;
      }
    },

    /** Empties the transcript; a running session goes on in it. */
    clear: (id: string) =>
      attempt("clear", id, false, () => {
        requireSession(id);
        replaceTranscript(id, "");
        update(id, {});
        return true;
      }),

    /** Removes all that is stored; a running session starts anew. */
    deleteHistory: (id: string) =>
      attempt("delete", id, false, () => {
        requireSession(id);
        writers.get(id)?.stop();
        removeSession(id);
        const record = live.get(id);
        if (!record) return true;
        if (!writeRecord(record)) return false;
        replaceTranscript(id, "");
        return true;
      }),
  };
}
