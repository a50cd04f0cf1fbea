import type { EditorState, StateEffect } from "@codemirror/state";
import { isRootId } from "../../common/checks";
import type { ProjectFileRef } from "../../common/projects";
import { isQuickOpenPath } from "../../common/quick-open";
import type { BrowserHost } from "./browser-toolbar";
import {
  type DocumentIdentity,
  type DocumentSession,
  isDirty,
  isSameRef,
  isUntitled,
} from "./document-session";

export type TabConflict = "changed" | "missing";

interface DiagramTab {
  source: string;
  /** Shown again when the diagram closes. */
  returnTab: EditorTab | undefined;
  /** Links in the diagram start from this document. */
  opener: ProjectFileRef | undefined;
}

export interface EditorTab {
  session: DocumentSession;
  /** What a view shows. While one does, the view's own state is the newer one. */
  state: EditorState;
  /** Where the text was scrolled to when a view last showed it. */
  scroll?: StateEffect<unknown>;
  /** The rendered document in place of its source, where there is one. */
  preview: boolean;
  /** Nothing that is saved or followed: plans, diffs, files of knowledge folders, web pages. */
  readOnly: boolean;
  /** As it is drawn around the text. */
  unsaved: boolean;
  /** The file went its own way, and the tab holds something else. */
  conflict?: TabConflict;
  diagram?: DiagramTab;
  /** A web page with its toolbar. */
  browser?: BrowserHost;
  /** While a save is under way. */
  saving?: Promise<unknown>;
}

type TabKind = "diagram" | "untitled" | "readonly" | "file";

export function tabKindOf({ diagram, session }: EditorTab): TabKind {
  if (diagram) return "diagram";
  if (isUntitled(session.identity)) return "untitled";
  return isRootId(session.identity.rootId) ? "file" : "readonly";
}

export function hasUnsavedText({ readOnly, session }: EditorTab): boolean {
  return !readOnly && isDirty(session);
}

const QUICK_OPEN_RECENT_CAP = 30;
const CLOSED_EDITOR_CAP = 20;

/** The open tabs in the order of the strip, and what was open before. */
export function createTabList() {
  const tabs: EditorTab[] = [];
  let active: EditorTab | undefined;
  let recent: readonly ProjectFileRef[] = [];
  let closed: readonly DocumentIdentity[] = [];

  return {
    all: tabs as readonly EditorTab[],
    get active() {
      return active;
    },
    find: (ref: ProjectFileRef) => tabs.find(({ session }) => isSameRef(session.identity, ref)),
    add(tab: EditorTab) {
      tabs.push(tab);
    },
    activate(tab: EditorTab) {
      if (tabs.includes(tab)) active = tab;
    },
    /** The tab to the right becomes active, or the last one. A diagram gives way to its opener. */
    remove(tab: EditorTab) {
      const at = tabs.indexOf(tab);
      if (at < 0) return;
      tabs.splice(at, 1);
      const returnTab = tab.diagram?.returnTab;
      if (active !== tab) return;
      active = returnTab && tabs.includes(returnTab) ? returnTab : (tabs[at] ?? tabs.at(-1));
    },

    recent: () => recent,
    /** Project files alone: a single granted file has no path that could be looked for. */
    rememberRecent({ rootId, relativePath }: ProjectFileRef) {
      if (!isQuickOpenPath(relativePath)) return;
      recent = firstOf({ rootId, relativePath }, recent, QUICK_OPEN_RECENT_CAP);
    },
    closedCount: () => closed.length,
    rememberClosed(tab: EditorTab) {
      // Neither could be opened again.
      if (tab.readOnly || tabKindOf(tab) === "untitled") return;
      closed = firstOf(tab.session.identity, closed, CLOSED_EDITOR_CAP);
    },
    takeClosed() {
      const [latest, ...others] = closed;
      closed = others;
      return latest;
    },

    /** For Go to File. */
    openRefs: () =>
      tabs
        .filter((tab) => ["file", "untitled"].includes(tabKindOf(tab)))
        .map(refOf)
        .filter(({ relativePath }) => isQuickOpenPath(relativePath)),
    /** The files that a Save As of this tab must not overwrite. */
    writableRefs: (except: EditorTab) =>
      tabs
        .filter((tab) => tab !== except && !tab.readOnly && !isUntitled(tab.session.identity))
        .map(refOf),
  };
}

function refOf({ session }: EditorTab): ProjectFileRef {
  const { rootId, relativePath } = session.identity;
  return { rootId, relativePath };
}

function firstOf<Ref extends ProjectFileRef>(ref: Ref, refs: readonly Ref[], cap: number) {
  return [ref, ...refs.filter((other) => !isSameRef(other, ref))].slice(0, cap);
}
