/** What the menus need to know of the editor to tell what can be done now. */
export interface MenuBatchContext {
  /** A command of the editor runs, and until its end no other starts. */
  commandRunning: boolean;
  tabCount: number;
  /** The focused pane shows a text that can be changed. */
  editable: boolean;
  selectionEmpty: boolean;
  undoDepth: number;
  redoDepth: number;
  closedStackSize: number;
}

/** The items whose state follows the editor, with the very labels that the menus show. */
export const EDITOR_MENU_BATCH_LABELS = {
  newFile: "New File",
  newWindow: "New Window",
  openFile: "Open File…",
  saveAs: "Save As…",
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pastePlain: "Paste Plain Text",
  delete: "Delete",
  selectAll: "Select All",
  replace: "Replace…",
  goToLine: "Go to Line…",
  saveAll: "Save All",
  closeAll: "Close All Files",
  exit: "Exit",
  goToFile: "Go to File…",
  reopenClosed: "Reopen Closed Editor",
} as const;

type EditorMenuLabel = (typeof EDITOR_MENU_BATCH_LABELS)[keyof typeof EDITOR_MENU_BATCH_LABELS];

const always = () => true;
const editable = ({ editable }: MenuBatchContext) => editable;
const onSelection = (context: MenuBatchContext) => context.editable && !context.selectionEmpty;
const withTabs = ({ tabCount }: MenuBatchContext) => tabCount > 0;

const ENABLED: Record<EditorMenuLabel, (context: MenuBatchContext) => boolean> = {
  "New File": always,
  "New Window": always,
  "Open File…": always,
  "Go to File…": always,
  Exit: always,
  "Save As…": editable,
  Undo: (context) => context.editable && context.undoDepth > 0,
  Redo: (context) => context.editable && context.redoDepth > 0,
  Cut: onSelection,
  Copy: onSelection,
  Delete: onSelection,
  Paste: editable,
  "Paste Plain Text": editable,
  "Select All": editable,
  "Replace…": editable,
  "Go to Line…": editable,
  "Save All": withTabs,
  "Close All Files": withTabs,
  "Reopen Closed Editor": ({ closedStackSize }) => closedStackSize > 0,
};

/** False for a label that is none of the editor's. */
export function editorMenuBatchEnabled(label: string, context: MenuBatchContext): boolean {
  if (context.commandRunning || !Object.hasOwn(ENABLED, label)) return false;
  return ENABLED[label as EditorMenuLabel](context);
}

const IN_APP_MENU_COMMAND_BY_LABEL: Partial<Record<string, string>> = {
  "New File": "new-file",
  "New Window": "new-window",
  "Open File…": "open-file",
  "Save As…": "save-as",
  "Save All": "save-all",
  "Close All Files": "close-all",
  Exit: "exit",
  "Replace…": "replace",
  "Go to Line…": "go-to-line",
  "Go to File…": "go-to-file",
  "Reopen Closed Editor": "reopen-closed",
};

const IN_APP_MENU_EDIT_BY_LABEL: Partial<Record<string, string>> = {
  Undo: "undo",
  Redo: "redo",
  Cut: "cut",
  Copy: "copy",
  Paste: "paste",
  "Paste Plain Text": "paste-plain",
  Delete: "delete",
  "Select All": "select-all",
};

/** Gives the items of a menu bar the command or the editor action that their label stands for. */
export function bindInAppMenuBatchActions(root: HTMLElement): void {
  const items = root.querySelectorAll<HTMLElement>(
    "button[role=menuitem], button[role=menuitemcheckbox]",
  );
  for (const item of items) {
    const label = item.querySelector(".menu-label")?.textContent ?? "";
    const command = IN_APP_MENU_COMMAND_BY_LABEL[label];
    const action = IN_APP_MENU_EDIT_BY_LABEL[label];
    if (command) item.dataset.command = command;
    if (action) item.dataset.editorAction = action;
  }
}
