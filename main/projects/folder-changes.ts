import type { Services } from "../services";
import { followFocus } from "./agent-focus";

/** What became of the registered folders. All of it may be left out when folders only joined. */
interface FolderChange {
  removedProjects: readonly string[];
  removedKnowledge: readonly string[];
  /** The project that was the primary one before. */
  primaryBefore: string | undefined;
}

type FollowUp = (services: Services, change: FolderChange) => unknown;

/** What has to follow a change of the registered folders, in this order. */
const FOLLOW_UPS: Record<string, FollowUp> = {
  "project access": ({ requireProjectAccess }, { removedProjects }) =>
    Promise.all(removedProjects.map((id) => requireProjectAccess().revoke(id))),
  "language server consent": ({ forgetServerConsent }, { removedProjects }) =>
    removedProjects.length > 0 ? forgetServerConsent(removedProjects) : undefined,
  "running task": ({ projectTasks }, { removedProjects }) =>
    removedProjects.map(projectTasks.cancelIfProject),
  "knowledge documents": ({ fileDocumentGrants }, { removedKnowledge }) =>
    removedKnowledge.map((id) => fileDocumentGrants.revokeScope(knowledgeScope(id))),
  "agent focus": (services, { primaryBefore }) => followFocus(services, primaryBefore),
  "folder watch": ({ syncGrantFilesystemWatchers }) => syncGrantFilesystemWatchers(),
  // The steps from here on take their time, and nobody waits for them.
  "language servers": ({ followProjectsWithLanguages }) => void followProjectsWithLanguages(),
  "shared documents": ({ reconcileAppVantor }) => void reconcileAppVantor(),
  "credential scan": ({ triggerSafeguardRescan }) => triggerSafeguardRescan(),
};

/** The stores are written by now: a step that fails is logged and keeps no other from its turn. */
export async function followFolderChange(
  services: Services,
  change: Partial<FolderChange> = {},
): Promise<void> {
  const all = { removedProjects: [], removedKnowledge: [], primaryBefore: undefined, ...change };
  for (const [name, followUp] of Object.entries(FOLLOW_UPS)) {
    try {
      await followUp(services, all);
    } catch (error) {
      console.warn(`${name} could not follow a change of folders:`, error);
    }
  }
}

/** The file grants of one knowledge folder's documents. */
export function knowledgeScope(id: string): string {
  return `knowledge:${id}`;
}
