/*
 * Answers questions about stored transcripts: facts, readable text, a list, and raw output for a
 * review. It keeps no state of its own and joins the transcript's metadata with the live session
 * and the profile catalog. Each call that takes an id passes `authorize` before it reads or
 * deletes anything, while `list` makes the same project check item by item. Text for a view and
 * for a review both come from `outputOf`, but only the view has its control sequences removed.
 */
import {
  TERMINAL_REVIEW_MAX_INPUT_BYTES,
  type TerminalDetails,
  type TerminalHistoryItem,
  type TerminalProfileCatalog,
  type TerminalTranscriptView,
} from "../../common/terminal";
import { settleRedrawnLines } from "./redrawn-lines";
import type { ShellProfiles } from "./shell-profiles";
import type { TerminalSessions } from "./terminal-sessions";
import type { TerminalSessionMetadata } from "./transcript-records";
import { formatTerminalTranscriptText } from "./transcript-text";
import type { TerminalTranscripts } from "./transcripts";

/**
 * Counts events of every type, not only output, and applies together with the byte limit:
 * whichever runs out first ends the reading.
 */
const MOST_EVENTS = 200;
const VIEW_BYTES = 1024 * 1024;

/** What a terminal has shown, for a review by an agent: as it came from the shell. */
export interface TerminalReviewSource {
  rootId: string | null;
  name: string;
  output: string;
}

interface TerminalHistoryInput {
  sessions: Pick<TerminalSessions, "get">;
  transcripts: TerminalTranscripts;
  profiles: Pick<ShellProfiles, "catalog" | "agentPolicy">;
  resolveCwd(rootId: string): Promise<string>;
}

export type TerminalHistory = ReturnType<typeof createTerminalHistory>;

/** The stored transcripts, of this run's terminals and of earlier ones. */
export function createTerminalHistory(input: TerminalHistoryInput) {
  const { sessions, transcripts, profiles, resolveCwd } = input;

  /** A transcript goes with its project: when that was removed, nobody reads it any more. */
  async function authorize(id: string): Promise<TerminalSessionMetadata> {
    const metadata = transcripts.inspect(id);
    if (!metadata) throw new Error("Rejected terminal request");
    // The folder itself is not used. The call is made because it fails when the project is gone,
    // which ends the request here; a terminal in the home folder has no project to ask for.
    if (metadata.rootId !== null) await resolveCwd(metadata.rootId);
    return metadata;
  }

  function storedFacts(metadata: TerminalSessionMetadata, catalog: TerminalProfileCatalog) {
    const { profileId, shell, createdAt, lastActivityAt, terminalSessionId } = metadata;
    // The profile's present name is preferred. When the profile has dropped out of the catalog,
    // the name recorded at the start stands in.
    const profileName = catalog.profiles.find(({ id }) => id === profileId)?.name ?? shell;
    const transcriptBytes = transcripts.size(terminalSessionId);
    return { profileName, createdAt, lastActivityAt, transcriptBytes };
  }

  // The width is handed on with the text, since where a redrawn line wraps depends on the columns.
  function outputOf({ terminalSessionId, cols }: TerminalSessionMetadata, bytes: number) {
    const { text, truncated } = transcripts.output(terminalSessionId, {
      events: MOST_EVENTS,
      bytes,
    });
    return { text: settleRedrawnLines(text, cols), truncated };
  }

  function viewOf(metadata: TerminalSessionMetadata): TerminalTranscriptView {
    const { terminalSessionId: sessionId, name, state, createdAt, lastActivityAt } = metadata;
    const { text, truncated } = outputOf(metadata, VIEW_BYTES);
    return {
      sessionId,
      name,
      state,
      createdAt,
      lastActivityAt,
      truncated,
      text: formatTerminalTranscriptText(text),
    };
  }

  return {
    async details(id: string): Promise<TerminalDetails> {
      const metadata = await authorize(id);
      // The live session comes first; the stored metadata serves for terminals of earlier runs,
      // which have no session.
      const { name, profileId, rootId, state, cols, rows } = sessions.get(id) ?? metadata;
      const facts = storedFacts(metadata, await profiles.catalog());
      return { id, name, profileId, rootId, state, cols, rows, ...facts };
    },

    transcript: async (id: string) => viewOf(await authorize(id)),

    async list(): Promise<TerminalHistoryItem[]> {
      const catalog = await profiles.catalog();
      const items = transcripts.list().map(async (metadata) => {
        const { terminalSessionId: sessionId, name, state, rootId } = metadata;
        if (rootId !== null) await resolveCwd(rootId);
        return { sessionId, name, state, rootId, ...storedFacts(metadata, catalog) };
      });
      // One project that is gone must not fail the whole list. With three transcripts of which the
      // second is refused, the first and third are returned in their order.
      const settled = await Promise.allSettled(items);
      return settled.flatMap((item) => (item.status === "fulfilled" ? [item.value] : []));
    },

    async clear(id: string) {
      await authorize(id);
      if (!transcripts.clear(id)) throw new Error("Terminal transcript could not be cleared");
      // Asked for again because the metadata read before the clearing may no longer hold.
      return viewOf(await authorize(id));
    },

    /** A shell that is running goes on, and so does its transcript, from the start. */
    async remove(id: string) {
      await authorize(id);
      if (!transcripts.deleteHistory(id)) {
        throw new Error("Terminal transcript could not be deleted");
      }
    },

    async reviewSource(id: string, selection?: string): Promise<TerminalReviewSource> {
      const metadata = await authorize(id);
      // A profile that no longer exists also answers "block", so its old transcripts can't be
      // reviewed. "ask" passes here.
      if ((await profiles.agentPolicy(metadata.profileId)) === "block") {
        throw new Error("Terminal review is not allowed for this profile");
      }
      // Only a missing selection falls back to the transcript. An empty one is kept and then
      // refused below, so a review never covers more than was selected.
      const output = selection ?? outputOf(metadata, TERMINAL_REVIEW_MAX_INPUT_BYTES).text;
      if (output.trim() === "") throw new Error("No terminal output is available to review");
      return { rootId: metadata.rootId, name: sessions.get(id)?.name ?? metadata.name, output };
    },
  };
}
