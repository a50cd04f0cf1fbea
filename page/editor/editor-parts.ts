/*
 * Looks up the elements of the editor's page by id and hands them out with their exact types. Each
 * of the two lookup functions makes a finder with its own error text and calls it once per
 * element, so callers need no null checks. The markup has to be in the document before either is
 * called.
 */
import type { FindBarParts } from "./find-bar";

/** What the page's start-up hands in. */
export interface EditorParts {
  crumb: HTMLElement;
  tabs: HTMLElement;
  /** Switches the file overview. */
  previewToggle: HTMLButtonElement;
  empty: HTMLElement;
  emptyDefault: HTMLElement;
  unlock: HTMLElement;
  brokerLock: HTMLElement;
  host: HTMLElement;
  preview: HTMLElement;
  status: HTMLElement;
}

/**
 * All or nothing: the first element that is absent or of another kind throws, and no partial set
 * is returned.
 */
export function findSurfaceElements() {
  const find = finder("Missing editor split layout");
  return {
    source: find("editor-source", HTMLElement),
    splitRoot: find("editor-split-root", HTMLElement),
    divider: find("editor-split-divider", HTMLElement),
    secondaryPane: find("editor-pane-secondary", HTMLElement),
    secondaryHost: find("editor-host-secondary", HTMLElement),
    minimap: find("editor-minimap", HTMLElement),
    /** Outside of the panes, which would cut off a list of completions. */
    tooltips: find("editor-tooltips", HTMLElement),
    /** Switches between the source and the rendered document. */
    markdownToggle: find("markdown-toggle", HTMLButtonElement),
    previousTabs: find("editor-tabs-prev", HTMLButtonElement),
    nextTabs: find("editor-tabs-next", HTMLButtonElement),
  };
}

export function queryEditorFindBar(): FindBarParts {
  const find = finder("Missing editor find bar");
  return {
    bar: find("editor-find-bar", HTMLElement),
    query: find("editor-find-query", HTMLInputElement),
    replaceHost: find("editor-replace-host", HTMLElement),
    replace: find("editor-replace-value", HTMLInputElement),
    status: find("editor-find-status", HTMLElement),
    matchCase: find("editor-find-case", HTMLButtonElement),
    wholeWord: find("editor-find-word", HTMLButtonElement),
    regexp: find("editor-find-regex", HTMLButtonElement),
    findButton: find("editor-find-next", HTMLButtonElement),
    replaceButton: find("editor-find-replace", HTMLButtonElement),
    replaceAllButton: find("editor-find-replace-all", HTMLButtonElement),
    closeButton: find("editor-find-close", HTMLButtonElement),
  };
}

/**
 * The message names the group and not the id, so it is the same whichever element failed.
 */
function finder(problem: string) {
  return <E extends HTMLElement>(id: string, kind: new () => E): E => {
    const element = document.getElementById(id);
    // This covers two cases at once: null for an unknown id is no instance of anything, and a div
    // under a button's id fails as well. It also narrows the type to the one asked for.
    if (element instanceof kind) return element;
    throw new Error(problem);
  };
}
