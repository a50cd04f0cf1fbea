/*
 * Shows the reference folders as a tree that can be browsed, with a menu on its rows, and keeps it
 * in step with the changes it is told of. `folders` and `listings` are the state behind the tree,
 * and `paint` draws both. Every new list of folders goes through `show`, whether it comes from
 * listing, removing or a change of visibility. Change events take another path: their ids gather
 * in `changed`, and `catchUp` reads the open folders and files again in rounds.
 */
import type {
  KnowledgeFileRef,
  KnowledgeOpenResult,
  KnowledgeSummary,
} from "../../common/knowledge";
import { askConfirm } from "../shell/dialogs";
import { elements } from "../shell/elements";
import { createErrorLine } from "../shell/error-line";
import { openPopupMenu, type PopupMenuEntry } from "../shell/popup-menu";
import { createTreeListings, type FolderRef } from "../shell/tree-listings";
import { type TreeRow, treeRows } from "../shell/tree-rows";
import { createTreeView } from "../shell/tree-view";
import { createOpenedFiles, type OpenedFilesHooks } from "./opened-files";

interface KnowledgeHooks extends OpenedFilesHooks {
  onChange(folders: KnowledgeSummary[]): void;
  /** Settles when the file is shown. */
  openFile(file: KnowledgeFileRef, reading: Promise<KnowledgeOpenResult>): unknown;
}

/** Reference folders beside the projects: to browse and read, never to change. */
export function mountKnowledge(hooks: KnowledgeHooks) {
  const parts = elements({
    empty: "#knowledge-empty",
    list: "ul#knowledge-list",
    error: "#knowledge-error",
  });
  const { knowledge } = vantor;
  // Replaced as a whole by `show`, never changed in place, so rows and menus look folders up by
  // id.
  let folders: KnowledgeSummary[] = [];
  const attempt = createErrorLine(parts.error);
  const listings = createTreeListings((id, relativePath) => knowledge.files({ id, relativePath }));
  const openedFiles = createOpenedFiles(hooks);
  const tree = createTreeView({
    host: parts.list,
    look: (row) => (row.kind === "root" ? { tooltip: availability(row.rootId) } : {}),
    onActivate: (row) => attempt(() => (row.kind === "file" ? openFile(row) : toggle(row))),
    onToggle: (row) => attempt(() => toggle(row)),
    onMenu: openMenu,
  });

  const folderById = (id: string) => folders.find((folder) => folder.id === id);
  const availability = (id: string) =>
    folderById(id)?.agentVisible ? "Available to Agent" : "Hidden from Agent";

  function paint() {
    parts.empty.hidden = folders.length > 0;
    parts.list.hidden = folders.length === 0;
    tree.show(treeRows(folders, listings));
  }

  function show(next: KnowledgeSummary[]) {
    const kept = new Set(next.map(({ id }) => id));
    // Compares with the old list, so this has to run before `folders` is replaced. With a and b
    // before and b and c now, only a is forgotten and has its files closed.
    for (const { id } of folders) {
      if (kept.has(id)) continue;
      listings.forget(id, "");
      openedFiles.close(id);
    }
    folders = next;
    paint();
    hooks.onChange(folders);
  }

  async function toggle(row: TreeRow) {
    // Opening may have to read the folder first; closing needs no read and paints at once.
    if (!row.open) return open(row);
    listings.setOpen(row.rootId, row.relativePath, false);
    paint();
  }

  async function open({ rootId, relativePath }: FolderRef) {
    // Loads before the folder is marked open: if the load rejects, the folder is neither opened
    // nor painted. A listing that is already there is used as it is.
    if (!listings.get(rootId, relativePath)) await listings.load(rootId, relativePath);
    listings.setOpen(rootId, relativePath, true);
    paint();
  }

  async function openFile({ rootId: id, relativePath }: TreeRow) {
    const file = { id, relativePath };
    // The read starts before the hook is called and is handed over unfinished, so the hook needn't
    // wait for the content.
    const reading = knowledge.open(file);
    await hooks.openFile(file, reading);
    // Only a file that was shown and read is recorded for later refreshes. A failed read rejects
    // here and adds nothing.
    openedFiles.add(file, await reading);
  }

  function openMenu(row: TreeRow, x: number, y: number) {
    // Undefined for files, for inner folders and for a root that has left the list; their menus
    // then hold only the common entries.
    const folder = row.kind === "root" ? folderById(row.rootId) : undefined;
    openPopupMenu({
      label: `${row.name} actions`,
      entries: [...entryMenu(row), ...(folder ? folderMenu(folder) : [])],
      x,
      y,
      attempt,
      returnFocus: tree.focus,
    });
  }

  function entryMenu(row: TreeRow): PopupMenuEntry[] {
    const entry = { id: row.rootId, relativePath: row.relativePath };
    const isFile = row.kind === "file";
    // A folder's first entry calls `open`, not `toggle`, so it never closes a folder that is open
    // already.
    return [
      isFile
        ? { label: "Open", run: () => openFile(row) }
        : { label: "Open Folder", run: () => open(row) },
      { label: isFile ? "Copy Path to File" : "Copy Path", run: () => knowledge.copyPath(entry) },
      { label: "Reveal in Explorer", run: () => knowledge.reveal(entry) },
      { label: "Open in Browser", run: () => knowledge.openInBrowser(entry) },
    ];
  }

  function folderMenu({ id, name, agentVisible }: KnowledgeSummary): PopupMenuEntry[] {
    const setVisible = async () =>
      show(await knowledge.setVisible({ id, agentVisible: !agentVisible }));
    return [
      "separator",
      { label: agentVisible ? "Hide from Agent" : "Show to Agent", run: setVisible },
      { label: "Remove", run: () => remove(id, name) },
    ];
  }

  async function remove(id: string, name: string) {
    const question = `Remove ${name} from Vantor? The folder stays on disk.`;
    if (await askConfirm(question, "Remove", "danger")) show(await knowledge.remove({ id }));
  }

  /** Folders that changed while others were being read again are taken in the next round. */
  const changed = new Set<string>();
  // Lets one loop run at a time. A call in the meantime can return at once, because the running
  // loop finds the new ids in `changed`.
  let isCatchingUp = false;

  async function catchUp() {
    if (isCatchingUp) return;
    isCatchingUp = true;
    try {
      while (changed.size > 0) {
        const ids = [...changed];
        // Emptied before the first await: an id reported again during the reads then stays in the
        // set and brings another round.
        changed.clear();
        for (const id of ids) listings.forgetClosed(id);
        const open = listings.openFolders().filter(({ rootId }) => ids.includes(rootId));
        await Promise.all([listings.reload(open), openedFiles.refresh(ids)]);
        paint();
      }
    } finally {
      // Also reset when a read fails, or else no later change would be taken in.
      isCatchingUp = false;
    }
  }

  knowledge.onChanged(({ sourceIds }) => {
    for (const id of sourceIds) changed.add(id);
    catchUp();
  });

  const refresh = () => attempt(async () => show(await knowledge.list()));
  refresh();
  return { refresh };
}
