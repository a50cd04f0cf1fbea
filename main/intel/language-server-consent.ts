import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys, isBoolean, isPlainObject, isRootId } from "../../common/checks";
import type { LanguageSlotId } from "../../common/language-slots";

/** Whether the server in a project may run, by the project's id. */
type Answers = Record<string, boolean>;

/** A server that a project brings along. */
export interface ProjectServer {
  projectId: string;
  slot: LanguageSlotId;
  path: string;
}

export type ServerConsent = ReturnType<typeof createServerConsent>;

/**
 * A language server in a project's own packages came with the project: whoever only wants to read a
 * cloned repository must not run its programs by opening a file. So the user is asked, once.
 */
export function createServerConsent(
  userDataRoot: string,
  /** Null when the question could not be put. */
  ask: (server: ProjectServer) => Promise<boolean | null>,
) {
  const store = createJsonStore<Answers>({
    path: join(userDataRoot, "language-server-consent.json"),
    parse: parseAnswers,
    empty: () => ({}),
    serialize: (projects) => ({ projects }),
    indent: 2,
  });
  const asked = new Map<string, Promise<boolean>>();

  async function askAndRemember(server: ProjectServer) {
    const answer = await ask(server);
    if (answer === null) return false;
    await store.update((answers) => ({ ...answers, [server.projectId]: answer }));
    return answer;
  }

  return {
    answers: store.load,
    /** Two files that are opened together ask one question. */
    ask(server: ProjectServer): Promise<boolean> {
      const { projectId } = server;
      const answer =
        asked.get(projectId) ?? askAndRemember(server).finally(() => asked.delete(projectId));
      asked.set(projectId, answer);
      return answer;
    },
    /** A folder that is added again has its old id, and may hold another repository by then. */
    forget: (projectIds: readonly string[]) =>
      store.update((answers) =>
        Object.fromEntries(Object.entries(answers).filter(([id]) => !projectIds.includes(id))),
      ),
  };
}

function parseAnswers(value: unknown): Answers {
  const answers = hasExactKeys(value, ["projects"]) && value.projects;
  const isValid =
    isPlainObject(answers) &&
    Object.entries(answers).every(([id, answer]) => isRootId(id) && isBoolean(answer));
  if (!isValid) throw new Error("Invalid language server consent");
  return answers as Answers;
}
