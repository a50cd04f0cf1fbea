import { redo, undo } from "@codemirror/commands";
import {
  findNext,
  findPrevious,
  getSearchQuery,
  replaceAll,
  replaceNext,
  SearchQuery,
  setSearchQuery,
} from "@codemirror/search";
import type { EditorState, StateCommand, Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { shortcutKey } from "../../common/shortcut-key";
import { elements } from "../shell/elements";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";

type FindDirection = "forward" | "backward";

interface FindBarViews {
  /** The one to find and replace in. */
  focused(): EditorView | undefined;
  /** Every one that marks the matches. */
  all(): EditorView[];
  stepInHistory(view: EditorView, step: StateCommand): unknown;
}

/** Finds and replaces in the editor that has the focus. The fields keep what was last looked for. */
export function mountEditorFindBar(views: FindBarViews) {
  requireRegion(SINGLE_REGIONS.findBar);
  const parts = elements({
    bar: "#editor-find-bar",
    query: "input#editor-find-query",
    replaceHost: "#editor-replace-host",
    replace: "input#editor-replace-value",
    status: "#editor-find-status",
    matchCase: "button#editor-find-case",
    wholeWord: "button#editor-find-word",
    regexp: "button#editor-find-regex",
    findButton: "button#editor-find-next",
    replaceButton: "button#editor-find-replace",
    replaceAllButton: "button#editor-find-replace-all",
    closeButton: "button#editor-find-close",
  });
  const { bar, query, replace, status, matchCase, wholeWord, regexp } = parts;
  const toggles = [matchCase, wholeWord, regexp];
  const matchesOf = createMatchList();

  /** Nothing is looked for in a read-only text, which may have got the focus since the bar opened. */
  function searchable() {
    const view = views.focused();
    return view?.state.readOnly ? undefined : view;
  }

  /** The editors look for exactly what the fields show. */
  function sync(): SearchQuery {
    const isOn = (toggle: HTMLButtonElement) => toggle.ariaPressed === "true";
    const wanted = new SearchQuery({
      search: query.value,
      replace: replace.value,
      caseSensitive: isOn(matchCase),
      wholeWord: isOn(wholeWord),
      regexp: isOn(regexp),
      // Only patterns know of "\n" and its like.
      literal: !isOn(regexp),
    });
    for (const view of views.all()) {
      if (getSearchQuery(view.state).eq(wanted)) continue;
      view.dispatch({ effects: setSearchQuery.of(wanted) });
    }
    return wanted;
  }

  /** The selected match, counted from 1, and how many there are. */
  function position(view: EditorView, wanted: SearchQuery) {
    const { from } = view.state.selection.main;
    const matches = matchesOf(view.state, wanted);
    const current = matches.findLastIndex((match) => match.from <= from && from <= match.to);
    return { current: Math.max(1, current + 1), count: matches.length };
  }

  function find(direction: FindDirection = "forward") {
    const view = searchable();
    if (!view) return;
    const wanted = sync();
    if (!wanted.valid) {
      status.textContent = wanted.search === "" ? "Enter text" : "Invalid pattern";
      return;
    }
    const step = direction === "forward" ? findNext : findPrevious;
    step(view);
    const { current, count } = position(view, wanted);
    status.textContent = count === 0 ? "No matches" : ratio(current, count);
  }

  function replaceOne() {
    const view = searchable();
    if (!view) return;
    const wanted = sync();
    if (wanted.search === "") return showStatus("Enter text");
    const { current, count } = position(view, wanted);
    if (count === 0) return showStatus("No matches");
    const before = view.state.doc;
    replaceNext(view);
    // With no match selected, the first step has only selected one.
    if (view.state.doc === before) replaceNext(view);
    showStatus(`Replaced ${ratio(current, count)}`);
  }

  function replaceEach() {
    const view = searchable();
    if (!view) return;
    const wanted = sync();
    if (wanted.search === "") return showStatus("Enter text");
    const { count } = position(view, wanted);
    if (count > 0) {
      replaceAll({
        state: view.state,
        dispatch: ({ changes, ...rest }: { changes: Replacement[] }) =>
          view.dispatch({ ...rest, changes: joinedInLines(view.state.doc, changes) }),
      } as unknown as EditorView);
    }
    showStatus(`Replaced ${count.toLocaleString()}`);
  }

  function showStatus(text: string) {
    status.textContent = text;
  }

  function open(withReplace: boolean) {
    if (!views.focused()) return;
    bar.hidden = false;
    bar.dataset.mode = withReplace ? "replace" : "find";
    for (const part of [parts.replaceHost, parts.replaceButton, parts.replaceAllButton]) {
      part.hidden = !withReplace;
    }
    showStatus("");
    sync();
    query.focus();
    query.select();
  }

  /** On a button nothing is typed: what can be taken back there is what it has done to the text. */
  function stepInText(step: StateCommand) {
    const view = searchable();
    if (view) views.stepInHistory(view, step);
  }

  /** Without a word to the keyboard, which is elsewhere. */
  function hide() {
    if (bar.hidden) return;
    bar.hidden = true;
    showStatus("");
    // They draw their marks anew.
    for (const view of views.all()) view.dispatch({});
  }

  function close() {
    hide();
    views.focused()?.focus();
  }

  query.addEventListener("input", () => {
    showStatus("");
    sync();
  });
  replace.addEventListener("input", sync);
  for (const toggle of toggles) {
    toggle.addEventListener("click", () => {
      toggle.ariaPressed = String(toggle.ariaPressed !== "true");
      sync();
    });
  }
  parts.findButton.addEventListener("click", () => find());
  parts.replaceButton.addEventListener("click", replaceOne);
  parts.replaceAllButton.addEventListener("click", replaceEach);
  parts.closeButton.addEventListener("click", close);
  bar.addEventListener("keydown", (event) => {
    if (event.isComposing) return;
    const { key, shiftKey, target } = event;
    const letter = shortcutKey(event);
    const direction = shiftKey ? "backward" : "forward";
    const withMod = (event.ctrlKey || event.metaKey) && !event.altKey;
    const isMod = withMod && !shiftKey;
    const isOnButton = target instanceof HTMLButtonElement;
    if (key === "Escape") close();
    else if (key === "Enter" && target === query) find(direction);
    else if (key === "Enter" && target === replace) shiftKey ? replaceEach() : replaceOne();
    else if (key === "F3") find(direction);
    else if (isMod && (letter === "f" || letter === "h")) open(letter === "h");
    else if (isOnButton && isMod && letter === "z") stepInText(undo);
    else if (isOnButton && withMod && letter === (shiftKey ? "z" : "y")) stepInText(redo);
    else return;
    event.preventDefault();
  });

  return {
    open,
    close,
    hide,
    isOpen: () => !bar.hidden,
    find,
    /** Another text may be shown now. */
    sync,
  };
}

function ratio(current: number, count: number) {
  return `${current.toLocaleString()}/${count.toLocaleString()}`;
}

interface Match {
  from: number;
  to: number;
}

interface Replacement extends Match {
  insert: string;
}

/** Each change rebuilds its line, and a file may have all its matches in a single one. */
function joinedInLines(doc: Text, changes: readonly Replacement[]): Replacement[] {
  const joined: (Match & { inserts: string[] })[] = [];
  let lineEnd = -1;
  for (const { from, to, insert } of changes) {
    const last = joined.at(-1);
    if (last && from <= lineEnd) {
      last.inserts.push(doc.sliceString(last.to, from), insert);
      last.to = to;
    } else joined.push({ from, to, inserts: [insert] });
    if (to > lineEnd) lineEnd = doc.lineAt(to).to;
  }
  return joined.map(({ from, to, inserts }) => ({ from, to, insert: inserts.join("") }));
}

/** All matches in a text, kept while nothing changes: going through them one by one is quick. */
function createMatchList() {
  let known: { doc: Text; wanted: SearchQuery; letters: string; matches: Match[] } | undefined;
  return (state: EditorState, wanted: SearchQuery): Match[] => {
    const { doc, selection } = state;
    // What else counts as a letter of a word: "-" in style sheets.
    const letters = state.languageDataAt<string>("wordChars", selection.main.head).join("");
    if (known?.doc === doc && known.letters === letters && known.wanted.eq(wanted)) {
      return known.matches;
    }
    const matches: Match[] = [];
    if (wanted.valid) {
      const cursor = wanted.getCursor(state);
      for (let next = cursor.next(); !next.done; next = cursor.next()) {
        const { from, to } = next.value;
        matches.push({ from, to });
      }
    }
    known = { doc, wanted, letters, matches };
    return matches;
  };
}
