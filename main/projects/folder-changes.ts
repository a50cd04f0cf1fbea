import type { Services } from "../services";

/** What became of the registered folders. Both lists are empty when folders only joined. */
export interface FolderChange {
  removedProjects: readonly string[];
  removedKnowledge: readonly string[];
}

type FollowUp = (services: Services, change: FolderChange) => unknown;

/** What has to follow a change of the registered folders, in this order. */
const FOLLOW_UPS: Record<string, FollowUp> = {
  "project access": ({ requireProjectAccess }, { removedProjects }) =>
    Promise.all(removedProjects.map((id) => requireProjectAccess().revoke(id))),
  "knowledge documents": ({ fileDocumentGrants }, { removedKnowledge }) =>
    removedKnowledge.map((id) => fileDocumentGrants.revokeScope(knowledgeScope(id))),
  "folder watch": ({ syncGrantFilesystemWatchers }) => syncGrantFilesystemWatchers(),
  "credential scan": ({ triggerSafeguardRescan }) => triggerSafeguardRescan(),
};

/** The stores are written by now: a step that fails is logged and keeps no other from its turn. */
export async function followFolderChange(
  services: Services,
  { removedProjects = [], removedKnowledge = [] }: Partial<FolderChange> = {},
): Promise<void> {
  for (const [name, followUp] of Object.entries(FOLLOW_UPS)) {
    try {
      await followUp(services, { removedProjects, removedKnowledge });
    } catch (error) {
      console.warn(`${name} could not follow a change of folders:`, error);
    }
  }
}

/** The file grants of one knowledge folder's documents. */
export function knowledgeScope(id: string): string {
  return `knowledge:${id}`;
}
