import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { isPlainObject, isUuid } from "../../../common/checks";

/** By conversation, the sessions of Claude Code in which it went on. */
type Sessions = Readonly<Record<string, readonly string[]>>;

export type ClaudeRecords = ReturnType<typeof createClaudeRecords>;

/**
 * Claude Code writes every word of a chat into a file of its own, one for each session, among those
 * of the user's other sessions. This remembers which are Vantor's, so that they go with their chat.
 */
export function createClaudeRecords(path: string, home: string | undefined) {
  const store = createJsonStore<Sessions>({ path, parse: parseSessions, empty: () => ({}) });
  const projects = join(home ?? "", ".claude", "projects");

  async function removeSession(id: string) {
    // One folder for each folder that Claude Code has worked in.
    for (const project of await readdir(projects).catch(() => [])) {
      await rm(join(projects, project, `${id}.jsonl`), { force: true });
      await rm(join(projects, project, id), { recursive: true, force: true });
    }
  }

  return {
    async note(conversationId: string, session: string): Promise<void> {
      if (!isUuid(session)) return;
      await store.update((all) => {
        const known = all[conversationId] ?? [];
        return known.includes(session) ? all : { ...all, [conversationId]: [...known, session] };
      });
    },

    /** Call it when no agent works on the conversation any more. */
    async remove(conversationId: string): Promise<void> {
      if (home === undefined) return;
      const known = (await store.load())[conversationId] ?? [];
      for (const id of known) await removeSession(id);
      if (known.length > 0)
        await store.update(({ [conversationId]: _removed, ...others }) => others);
    },
  };
}

/** Only what can name no other file. */
function parseSessions(value: unknown): Sessions {
  if (!isPlainObject(value)) throw new Error("No list of sessions");
  return Object.fromEntries(
    Object.entries(value).map(([id, sessions]) => [
      id,
      Array.isArray(sessions) ? sessions.filter(isUuid) : [],
    ]),
  );
}
