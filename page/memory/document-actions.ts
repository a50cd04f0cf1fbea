import type { MemoryObject } from "../../common/memory-documents";
import { memoryRemoteSkipMessage } from "../../common/memory-engine";
import { askConfirm } from "../shell/dialogs";
import { userText } from "../shell/user-text";
import type { DocumentAction } from "./document-cards";
import { canRestore } from "./document-view";

interface ActionHooks {
  /** What comes of it, in one line. */
  setNote(text: string): void;
  /** The list is to be read again, and the document that is open no longer stands. */
  reload(): Promise<void>;
  closeDocument(): void;
}

/** What can be done with a document, from its card and from its view. */
export function createDocumentActions({ setNote, reload, closeDocument }: ActionHooks) {
  async function share() {
    setNote("Syncing local Memory…");
    const pass = await vantor.memory.hostedSync().catch(() => undefined);
    const { skipReason, stopped } = pass ?? {};
    setNote(
      (skipReason && memoryRemoteSkipMessage(skipReason)) ||
        stopped ||
        "Memory sync requested. Automatic sync will retry any remote failure.",
    );
  }

  async function reindex({ origin }: MemoryObject) {
    if (origin === "shared") return setNote("No local file to re-index.");
    setNote("Re-indexing local files…");
    await reload();
    setNote("");
  }

  /** Archives all that may be archived of the project, once the user has seen which documents. */
  async function archive({ project: named }: MemoryObject) {
    const project = named.trim();
    if (project === "") return setNote("Archive failed: no project selected.");
    // The engine reads all files again first, which takes its time.
    setNote("Looking for documents to archive…");
    const preview = await vantor.memory.archivePreview({ project });
    if (!preview.ok) return setNote(preview.message || "Archive preview failed.");
    let { paths } = preview;
    while (paths.length > 0) {
      const isAccepted = await askConfirm(archiveQuestion(project, paths), "Archive", "danger");
      if (!isAccepted) return setNote("Archive canceled.");
      setNote("Archiving…");
      const result = await vantor.memory.archiveExecute({ project, paths });
      if (!result.changed) {
        if (result.ok) closeDocument();
        setNote(
          result.ok
            ? "Eligible documents archived locally. They remain searchable and can be restored."
            : result.message || "Archive failed.",
        );
        // A run that has failed may have come to half of them.
        return reload();
      }
      setNote(result.message || "The archive preview changed. Confirm the updated list.");
      paths = result.paths;
    }
    setNote(
      "No eligible documents to archive. Handoffs and revisions must be at least 24 hours old, and what git tracks stays.",
    );
  }

  async function restore(object: MemoryObject) {
    const { title, project, workspace, sourcePath: path } = object;
    if (!canRestore(object) || path === "") {
      return setNote("Only archived documents can be restored.");
    }
    if (!(await askConfirm(`Restore ${title} to the local workspace?`, "Restore"))) {
      return setNote("Restore canceled.");
    }
    // An index run that is under way goes first, and can take long.
    setNote("Restoring…");
    const { ok, message } = await vantor.memory.restore({ project, path, workspace });
    if (!ok) return setNote(userText(message) || "Restore failed.");
    closeDocument();
    setNote("Document restored to the local workspace.");
    return reload();
  }

  return async function run(action: DocumentAction, object: MemoryObject): Promise<void> {
    if (action === "share") return share();
    if (action === "reindex") return reindex(object);
    if (action === "access") {
      return setNote(
        `Memory access is inherited from the active project. ${object.project.trim()}`,
      );
    }
    const [task, failure] =
      action === "archive" ? [archive, "Archive failed."] : [restore, "Restore failed."];
    return task(object).catch(() => setNote(failure));
  };
}

function archiveQuestion(project: string, paths: readonly string[]): string {
  const what =
    paths.length === 1
      ? `Archive this document of ${project}?`
      : `Archive these ${paths.length} documents of ${project}?`;
  return `${what} Their files are removed from the disk. They can be restored.\n${listByFolder(paths)}`;
}

/** Each folder once, above the names of its documents. */
function listByFolder(paths: readonly string[]): string {
  let last: string | undefined;
  const lines = paths.flatMap((path) => {
    const nameAt = Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1;
    const [folder, name] = [path.slice(0, nameAt), path.slice(nameAt)];
    const isSame = folder === last;
    last = folder;
    return isSame ? [name] : ["", folder, name];
  });
  return lines.join("\n");
}
