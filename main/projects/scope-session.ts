import { createCommonChange } from "./change-together";
import type { KnowledgeFolders } from "./knowledge-folders";
import type { ProjectRoots } from "./project-roots";
import { resolveScopeDraft } from "./scope-apply";
import { beginScopeDraft, type ScopeDraft, type ScopeStores } from "./scope-draft";
import { createScopePrefsStore } from "./scope-prefs";

interface ScopeSessionInput {
  userDataRoot: string;
  projectRoots: Pick<ProjectRoots, "loadProjects" | "replaceProjectRoots">;
  knowledgeFolders: Pick<KnowledgeFolders, "loadKnowledgeSources" | "replaceKnowledgeSources">;
  /** Whether any chat is running: its project must not go away under it. */
  anyRunning(): boolean;
}

export type ScopeSession = ReturnType<typeof createScopeSession>;

/** The one draft of the registered folders that the application holds, whatever window began it. */
export function createScopeSession(input: ScopeSessionInput) {
  const { userDataRoot, projectRoots, knowledgeFolders, anyRunning } = input;
  const prefs = createScopePrefsStore(userDataRoot);
  const stored = createCommonChange(
    userDataRoot,
    ["projects.json", "knowledge.json", "scope.json"],
    "scope-undo.json",
  );
  stored.undoHalfDone();
  let current: ScopeDraft | undefined;

  async function loadStores(): Promise<ScopeStores> {
    const [projects, knowledge, scopePrefs] = await Promise.all([
      projectRoots.loadProjects(),
      knowledgeFolders.loadKnowledgeSources(),
      prefs.load(),
    ]);
    return { projects, knowledge, prefs: scopePrefs };
  }

  /** All three stores change or none does. A failure has a text for the user and stays in the draft. */
  async function applyScopeDraft(draft: ScopeDraft) {
    const before = await loadStores();
    try {
      const { stores, projectsChange, ...removed } = await resolveScopeDraft(draft, before);
      if (projectsChange && anyRunning()) {
        throw new Error("Finish or stop running chats before changing project folders.");
      }
      await save(stores);
      if (current === draft) current = undefined;
      return { error: null, ...removed };
    } catch (error) {
      draft.error = (error as Error).message;
      return { error: draft.error, removedProjects: [], removedKnowledge: [] };
    }
  }

  async function save({ projects, knowledge, prefs: scopePrefs }: ScopeStores) {
    const change = stored.change(async () => {
      await projectRoots.replaceProjectRoots(projects);
      await knowledgeFolders.replaceKnowledgeSources(knowledge);
      await prefs.update(() => scopePrefs);
    });
    await change.catch((error) => {
      console.warn("The scope could not be saved:", error);
      throw new Error("Could not apply scope.");
    });
  }

  return {
    /** Replaces a draft that is open already. */
    async begin(): Promise<ScopeDraft> {
      const draft = await beginScopeDraft(await loadStores());
      current = draft;
      return draft;
    },
    requireScopeDraft(draftId: string): ScopeDraft {
      if (current?.id !== draftId) throw new Error("Rejected scope request");
      return current;
    },
    cancel(draftId: string): void {
      if (current?.id === draftId) current = undefined;
    },
    applyScopeDraft,
  };
}
