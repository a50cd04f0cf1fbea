/*
 * Holds the table of palette commands and picks the ones to offer for a query. An entry must first
 * be runnable: it names a command the window has, no other command is running, and its rule
 * accepts the current context. What remains is matched against the query, sorted and cut to a
 * maximum number of rows. A row carries an id, and paletteCommand turns that id back into the
 * command to run. No state is kept here, so the answer depends only on the arguments, the table,
 * the menu's own rules and the locale.
 */
import { editorMenuBatchEnabled, type MenuBatchContext } from "./editor-menu";

/** What the palette judges by. It is read anew with every letter that is typed. */
export interface CommandPaletteContext {
  /**
   * Passed on to the editor menu's rules, and read here for tabs, editability and whether a
   * command is running.
   */
  menuBatch: MenuBatchContext;
  hasProject: boolean;
  taskRunning: boolean;
  /**
   * Above 1 the editor counts as split; from MAX_SPLIT_GROUPS on it can't be split further.
   */
  splitGroupCount: number;
  /** Parts of Vantor that are not there leave their commands out. */
  hasCommand(command: string): boolean;
}

/**
 * One entry of the table. To be offered it needs both a command and a rule; with either missing it
 * stays out of the list.
 */
interface PaletteCommand {
  /**
   * Must be unique, as paletteCommand takes the first match. The query is searched in it too, so
   * "scm" finds "Show Source Control" through "showScm".
   */
  id: string;
  /**
   * More than a label: inMenu hands it to the menu's rules as the item's name, so rewording it
   * here alone can change whether the entry is offered.
   */
  title: string;
  /**
   * Searched like the title, and the first key of the sort order.
   */
  category: string;
  /** Only shown: the keys are bound elsewhere. */
  shortcut?: string;
  /** What the shell runs. Entries without one can't be done yet and are never offered. */
  command?: string;
  /**
   * The title is passed along so that a single rule, inMenu, can serve many entries.
   */
  when?: (context: CommandPaletteContext, title: string) => boolean;
}

/**
 * The part of an entry that a list needs. The command is not among these fields; it is found by id
 * through paletteCommand.
 */
export interface PickerRow {
  id: string;
  title: string;
  category: string;
  shortcut?: string;
}

/**
 * The field is optional in the table, so undefined is taken out of its type to describe a rule
 * itself.
 */
type Rule = NonNullable<PaletteCommand["when"]>;

/**
 * Applied after sorting, so what falls off is the end of the order by category and title, not the
 * end of the table.
 */
const MAX_ROWS = 50;
/**
 * With 3 groups another split is still offered, with 4 it is not.
 */
const MAX_SPLIT_GROUPS = 4;

/**
 * Accepts any context, but canRun still wants a command that exists and none running.
 */
const always: Rule = () => true;
/** As the menu item of that name. */
const inMenu: Rule = ({ menuBatch }, title) => editorMenuBatchEnabled(title, menuBatch);
/**
 * Asks for an open tab only, whether or not its text can be edited.
 */
const withTabs: Rule = ({ menuBatch }) => menuBatch.tabCount > 0;
/**
 * Asks for editable text; the number of tabs is not looked at.
 */
const editable: Rule = ({ menuBatch }) => menuBatch.editable;
const withProject: Rule = ({ hasProject }) => hasProject;
/**
 * The open tab need not be editable here, unlike in withProjectAndText.
 */
const withProjectAndTabs: Rule = ({ hasProject, menuBatch }) =>
  hasProject && menuBatch.tabCount > 0;
const withProjectAndText: Rule = ({ hasProject, menuBatch }) => hasProject && menuBatch.editable;
const taskRuns: Rule = ({ taskRunning }) => taskRunning;
/**
 * The opposite of taskRuns as far as the task goes, so "Run Task…" and "Cancel Running Task" are
 * never offered together.
 */
const canRunTask: Rule = ({ hasProject, taskRunning }) => hasProject && !taskRunning;
/**
 * A single group is no split, so there is nothing to close or to move the focus to.
 */
const isSplit: Rule = ({ splitGroupCount }) => splitGroupCount > 1;
/**
 * A split needs a tab to start from, and room for one more group.
 */
const canSplit: Rule = ({ menuBatch, splitGroupCount }) =>
  menuBatch.tabCount > 0 && splitGroupCount < MAX_SPLIT_GROUPS;

// biome-ignore format: a table is read by its columns
const CORVENDEX_COMMANDS: readonly PaletteCommand[] = [
  { id: "new", title: "New File", category: "Editor", shortcut: "Ctrl+N", command: "new-file", when: inMenu },
  { id: "quickOpen", title: "Go to File…", category: "File", shortcut: "Ctrl+P", command: "go-to-file", when: always },
  { id: "commandPalette", title: "Command Palette…", category: "View", shortcut: "Ctrl+Shift+P", command: "command-palette", when: always },
  { id: "openFile", title: "Open File…", category: "File", shortcut: "Ctrl+O", command: "open-file", when: inMenu },
  { id: "openFolder", title: "Open Folder…", category: "File", shortcut: "Ctrl+Shift+O", command: "add-project", when: always },
  { id: "save", title: "Save", category: "Editor", shortcut: "Ctrl+S", command: "save", when: withTabs },
  { id: "saveAs", title: "Save As…", category: "Editor", shortcut: "Ctrl+Shift+S", command: "save-as", when: inMenu },
  { id: "saveAll", title: "Save All", category: "Editor", command: "save-all", when: inMenu },
  { id: "close", title: "Close File", category: "Editor", shortcut: "Ctrl+W", command: "close-tab", when: withTabs },
  { id: "closeAll", title: "Close All Files", category: "Editor", command: "close-all", when: inMenu },
  { id: "reopenClosed", title: "Reopen Closed Editor", category: "Editor", shortcut: "Ctrl+Shift+T", command: "reopen-closed", when: inMenu },
  { id: "goToLine", title: "Go to Line…", category: "Editor", shortcut: "Ctrl+G", command: "go-to-line", when: inMenu },
  { id: "splitRight", title: "Split Editor Right", category: "Editor", shortcut: "Ctrl+\\", command: "split-editor-right", when: canSplit },
  { id: "splitDown", title: "Split Editor Down", category: "Editor", command: "split-editor-down", when: canSplit },
  { id: "closeSplit", title: "Close Active Split", category: "Editor", command: "close-split", when: isSplit },
  { id: "focusNextSplit", title: "Focus Next Split Group", category: "Editor", command: "focus-next-split", when: isSplit },
  { id: "closeOthers", title: "Close Other Editors", category: "Editor" },
  { id: "closeRight", title: "Close Editors to the Right", category: "Editor" },
  { id: "pinTab", title: "Pin Tab", category: "Editor" },
  { id: "unpinTab", title: "Unpin Tab", category: "Editor" },
  { id: "triggerCompletion", title: "Trigger Suggest", category: "Editor", shortcut: "Ctrl+Space" },
  { id: "toggleMinimap", title: "Toggle Minimap", category: "Editor" },
  { id: "undo", title: "Undo", category: "Editor", shortcut: "Ctrl+Z", command: "undo", when: inMenu },
  { id: "redo", title: "Redo", category: "Editor", shortcut: "Ctrl+Y", command: "redo", when: inMenu },
  { id: "cut", title: "Cut", category: "Editor", shortcut: "Ctrl+X", command: "cut", when: inMenu },
  { id: "copy", title: "Copy", category: "Editor", shortcut: "Ctrl+C", command: "copy", when: inMenu },
  { id: "paste", title: "Paste", category: "Editor", shortcut: "Ctrl+V", command: "paste", when: inMenu },
  { id: "pastePlain", title: "Paste Plain Text", category: "Editor", shortcut: "Ctrl+Shift+V", command: "paste-plain", when: inMenu },
  { id: "delete", title: "Delete", category: "Editor", command: "delete", when: inMenu },
  { id: "selectAll", title: "Select All", category: "Editor", shortcut: "Ctrl+A", command: "select-all", when: inMenu },
  { id: "find", title: "Find…", category: "Editor", shortcut: "Ctrl+F", command: "find", when: editable },
  { id: "replace", title: "Replace…", category: "Editor", shortcut: "Ctrl+H", command: "replace", when: inMenu },
  { id: "searchProject", title: "Search in Project", category: "View", shortcut: "Ctrl+Shift+F", command: "search-project", when: withProject },
  { id: "showDependencies", title: "Show Dependencies", category: "View", command: "show-dependencies", when: withProjectAndTabs },
  { id: "showScm", title: "Show Source Control", category: "View", command: "source-control", when: withProject },
  { id: "showOperations", title: "Show Operations", category: "View" },
  { id: "findDependents", title: "Find Dependents", category: "View" },
  { id: "showImpact", title: "Show Impact", category: "View", command: "show-impact", when: withProjectAndTabs },
  { id: "gitStatus", title: "Git: Status", category: "Git", command: "source-control", when: withProject },
  { id: "gitCommit", title: "Git: Commit", category: "Git" },
  { id: "gitPull", title: "Git: Pull", category: "Git" },
  { id: "gitPush", title: "Git: Push", category: "Git" },
  { id: "gitFetch", title: "Git: Fetch", category: "Git" },
  { id: "gitCreateBranch", title: "Git: Create Branch…", category: "Git" },
  { id: "runTask", title: "Run Task…", category: "Tasks", command: "run-task", when: canRunTask },
  { id: "cancelTask", title: "Cancel Running Task", category: "Tasks", command: "cancel-task", when: taskRuns },
  { id: "goToSymbol", title: "Go to Symbol in Workspace…", category: "View", shortcut: "Ctrl+T", command: "go-to-symbol", when: withProjectAndTabs },
  { id: "goToDefinition", title: "Go to Definition", category: "Edit", shortcut: "F12", command: "go-to-definition", when: withProjectAndText },
  { id: "findReferences", title: "Find All References", category: "Edit", shortcut: "Shift+F12", command: "find-references", when: withProjectAndText },
  { id: "renameSymbol", title: "Rename Symbol…", category: "Edit", shortcut: "F2" },
  { id: "formatDocument", title: "Format Document", category: "Edit", shortcut: "Shift+Alt+F", command: "format-document", when: withProjectAndText },
  { id: "codeAction", title: "Code Action", category: "Edit", shortcut: "Ctrl+." },
  { id: "rebuildWorkspaceIndex", title: "Rebuild Workspace Index", category: "View" },
  { id: "toggleFiles", title: "Toggle File Explorer", category: "View", command: "files", when: always },
  { id: "toggleChats", title: "Toggle Chat History", category: "View", command: "toggle-chats", when: always },
  { id: "toggleAgent", title: "Toggle Agent Chat", category: "View", command: "toggle-agent", when: always },
  { id: "toggleFocus", title: "Toggle Focus Editor", category: "View", command: "focus-editor", when: always },
  { id: "toggleTerminal", title: "Toggle Terminal", category: "View", shortcut: "Ctrl+`", command: "terminal", when: always },
  { id: "browser", title: "Browser", category: "View", command: "browser", when: always },
  { id: "estate", title: "Estate", category: "View", command: "estate", when: always },
  { id: "newChat", title: "New Chat", category: "Chat", shortcut: "Ctrl+Shift+L", command: "new-chat", when: always },
  { id: "settings", title: "Settings…", category: "File", command: "settings", when: always },
  { id: "security", title: "Project Security", category: "Access", command: "security", when: always },
  { id: "keyring", title: "Unlock Keyring", category: "Access", shortcut: "Ctrl+Shift+K", command: "security", when: always },
  { id: "newWindow", title: "New Window", category: "File", command: "new-window", when: always },
];

/** The command behind an entry of the palette; none for an entry that can't be done yet. */
export function paletteCommand(id: string): string | undefined {
  // Conditions are not checked again here: the command comes back even if the entry could not be
  // offered now. Several ids may share one command, as "showScm" and "gitStatus" both give
  // "source-control". An unknown id gives undefined.
  return CORVENDEX_COMMANDS.find((entry) => entry.id === id)?.command;
}

/**
 * A running command empties the whole palette, including entries whose rule is always true. An
 * entry without a rule counts as one that can't run.
 */
function canRun({ command, when, title }: PaletteCommand, context: CommandPaletteContext) {
  if (!command || !context.hasCommand(command) || context.menuBatch.commandRunning) return false;
  return when?.(context, title) ?? false;
}

/**
 * Returns the runnable entries that match the query, in display order. The rows are the table's
 * own objects, not copies, so a caller that changed one would change the table.
 */
export function filterCorvendexCommands(
  query: string,
  context: CommandPaletteContext,
): PickerRow[] {
  // Spaces around the query don't count: " GIT " becomes "git". An empty query is contained in
  // every text and so leaves all runnable entries in.
  const wanted = query.trim().toLowerCase();
  // Compares by the rules of the default locale and takes letters that differ only in case or
  // accent as equal.
  const { compare } = new Intl.Collator(undefined, { sensitivity: "base" });
  // Filtering makes a new array first, which matters because sort works in place and would
  // otherwise reorder the table. Titles are compared only when the categories are equal, that is,
  // when the first comparison gives 0.
  return CORVENDEX_COMMANDS.filter((entry) => canRun(entry, context))
    .filter(({ id, title, category }) =>
      [id, title, category].some((text) => text.toLowerCase().includes(wanted)),
    )
    .sort((a, b) => compare(a.category, b.category) || compare(a.title, b.title))
    .slice(0, MAX_ROWS);
}
