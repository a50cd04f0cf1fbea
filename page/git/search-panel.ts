/*
 * Sends a search with the focused project's id and draws the hits in groups, one for each file.
 * After the first `paint`, changes to the state go through `update`, which replaces the state
 * object, repaints, and rebuilds the list only if the result is another object. `running` holds a
 * token for the search under way, and an answer counts only while its own token is still there and
 * the same project is focused. `heldFor` settles how long hits last: `setProject` drops them when
 * the focus goes elsewhere, and `openHit` refuses to open them.
 */
import type { ProjectSummary } from "../../common/projects";
import type { SearchHit, SearchResult } from "../../common/search";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";
import {
  folderSearchGlob,
  searchIdleText,
  searchProductMessage,
  searchResultText,
  snippetOf,
} from "./search-texts";

interface SearchHooks {
  /** The focused project. */
  projectId(): string | null;
  onBack(): void;
  /**
   * The return value is awaited, so it may be a promise or a plain value; a rejection ends up as
   * the panel's error text.
   */
  openFile(rootId: string, relativePath: string, line: number): unknown;
}

interface SearchState {
  /** The search that is under way. */
  running: object | undefined;
  status: string;
  error: string;
  /**
   * Compared by identity in `update`. The previous result stays on screen while a new search runs,
   * and goes when that search answers or fails.
   */
  result: SearchResult | undefined;
  /**
   * With one of these focused the result holds: the project that was focused then, and those of the
   * hits that were opened, since opening a file moves the focus along.
   */
  heldFor: ReadonlySet<string | null>;
}

/** Finds text in the files of all projects. */
export function mountSearch(hooks: SearchHooks) {
  const parts = elements({
    pane: ".sidebar-pane.search",
    back: "button#search-back",
    empty: "#search-empty",
    query: "input#search-query",
    regex: "input#search-regex",
    matchCase: "input#search-match-case",
    wholeWord: "input#search-whole-word",
    include: "input#search-include",
    exclude: "input#search-exclude",
    run: "button#search-run",
    clear: "button#search-clear",
    cancel: "button#search-cancel",
    status: "#search-status",
    results: "ul#search-results",
    error: "#search-error",
  });
  const { query, regex, matchCase, wholeWord, include, exclude } = parts;
  const keepFocus = createFocusKeeper([parts.pane], query);
  const fields = [query, regex, matchCase, wholeWord, include, exclude];
  // Used to put names beside the hits. It is empty until `setProjects` is called.
  let projects: readonly ProjectSummary[] = [];
  // The focus as `setProject` last saw it, so that a call without a change of project can be
  // ignored.
  let focusedId = hooks.projectId();
  let state: SearchState = idle();

  function idle(): SearchState {
    const status = searchIdleText(hooks.projectId() !== null);
    return { running: undefined, status, error: "", result: undefined, heldFor: new Set() };
  }

  function update(change: Partial<SearchState>) {
    const { result } = state;
    state = { ...state, ...change };
    paint();
    // Skipped for changes of status or error alone, so the rows stay in place, along with the one
    // just clicked, when `openHit` reports something.
    if (state.result !== result) parts.results.replaceChildren(...groups(state.result?.hits ?? []));
    keepFocus();
  }

  function paint() {
    const hasProject = hooks.projectId() !== null;
    const isRunning = state.running !== undefined;
    for (const field of fields) field.disabled = !hasProject;
    parts.clear.disabled = !hasProject;
    parts.run.disabled = isRunning || !hasProject;
    parts.cancel.hidden = !isRunning;
    parts.empty.hidden = hasProject;
    parts.status.textContent = state.status;
    // During a new search the old result, perhaps a truncated one, is still held, so the mark is
    // kept off "Searching…".
    parts.status.classList.toggle("is-truncated", !isRunning && state.result?.truncated === true);
    parts.error.textContent = state.error;
  }

  async function runSearch() {
    const projectId = hooks.projectId();
    // Blanks at the ends are dropped for a regular expression too: " foo " searches for "foo".
    const text = query.value.trim();
    if (projectId === null) return update(idle());
    if (text === "") {
      // Clearing `running` also disowns a search still under way: its answer will no longer pass
      // `isCurrent`. The hits already shown stay.
      return update({ running: undefined, error: "", status: searchIdleText(true) });
    }
    // An empty object equals only itself, which makes it a unique token. Enter can start a second
    // search while the first is out, even though the button is disabled; the second token then
    // replaces the first, and the first answer is ignored whenever it arrives.
    const own = {};
    update({ running: own, error: "", status: "Searching…" });
    const isCurrent = () => state.running === own && hooks.projectId() === projectId;
    try {
      const result = await vantor.search.run({
        projectId,
        query: text,
        regex: regex.checked,
        matchCase: matchCase.checked,
        wholeWord: wholeWord.checked,
        include: include.value.trim() || null,
        exclude: exclude.value.trim() || null,
      });
      if (!isCurrent()) return;
      const { available, hits, truncated } = result;
      update({
        running: undefined,
        result,
        heldFor: new Set([projectId]),
        status: available ? searchResultText(hits.length, truncated) : "",
        error: available ? "" : "Search is unavailable",
      });
    } catch (failure) {
      // A failure that comes too late is dropped like a late answer, or it would wipe out the
      // state of the search that followed.
      if (!isCurrent()) return;
      const error = searchProductMessage(failure);
      // A cancelled search has an empty message and so returns to the idle text; any other failure
      // shows its error with the status left blank. Either way the old hits go.
      update({ ...idle(), error, status: error ? "" : searchIdleText(true) });
    }
  }

  /** One for each file, in the order of their first hits. */
  function groups(hits: readonly SearchHit[]) {
    // A Map keeps the order of insertion: hits in a, b, a give the group a with two rows, then b
    // with one.
    const files = new Map<string, SearchHit[]>();
    for (const hit of hits) {
      // The NUL cannot occur in a path, so an id and a path cannot run together into the key of
      // another pair.
      const key = `${hit.projectId}\0${hit.path}`;
      const group = files.get(key);
      if (group) group.push(hit);
      else files.set(key, [hit]);
    }
    return [...files.values()].map((group) => {
      // The cast holds because a group is created with its first hit and is never empty.
      const [{ projectId, path }] = group as [SearchHit];
      const name = projects.find(({ id }) => id === projectId)?.name;
      const shownPath = showDirectionControls(path);
      const heading = el(
        "div",
        { className: "search-file" },
        el(
          "span",
          { className: "search-path cut-start truncate", title: shownPath },
          el("bdi", { dir: "ltr" }, shownPath),
        ),
      );
      // The name is left out when there is just one project to choose from, or when the hit's
      // project is not in the list.
      if (name !== undefined && projects.length > 1) {
        heading.append(el("span", { className: "search-project truncate", title: name }, name));
      }
      return el("li", {}, heading, ...group.map(hitRow));
    });
  }

  function hitRow(hit: SearchHit) {
    const { before, found, after } = snippetOf(hit);
    // For "let x " this is "let x", and the slice from index 5 further down puts the blank into
    // the part with the match.
    const words = before.trimEnd();
    return el(
      "button",
      { type: "button", className: "search-hit", onclick: () => openHit(hit) },
      el("span", { className: "search-line" }, String(hit.line)),
      el(
        "span",
        { className: "search-text" },
        el(
          "span",
          { className: "search-before" },
          el(
            "span",
            { className: "cut-start truncate" },
            el("bdi", { dir: "ltr" }, showDirectionControls(words)),
          ),
        ),
        el(
          "span",
          { className: "search-match truncate" },
          // At the end of the part before it the blank would change sides.
          before.slice(words.length),
          el("mark", { className: "search-found" }, showDirectionControls(found)),
          showDirectionControls(after),
        ),
      ),
    );
  }

  async function openHit({ projectId, path, line }: SearchHit) {
    if (!state.heldFor.has(hooks.projectId())) {
      return update({ error: "This result is no longer available." });
    }
    // Has to happen before the file is opened: opening may move the focus to the hit's project
    // while this waits, and `setProject` would then drop the list. After a search from A, opening
    // a hit in B makes the set {A, B}.
    update({ error: "", heldFor: new Set([...state.heldFor, projectId]) });
    try {
      await hooks.openFile(projectId, path, line);
    } catch (failure) {
      update({ error: searchProductMessage(failure) });
    }
  }

  // Changes nothing on screen by itself: `runSearch` does that when its promise settles, or the
  // caller does with `idle`. A failure to cancel is ignored.
  const cancel = () => void vantor.search.cancel().catch(() => undefined);

  function clearSearch() {
    cancel();
    for (const field of [query, include, exclude]) field.value = "";
    for (const option of [regex, matchCase, wholeWord]) option.checked = false;
    update(idle());
    query.focus();
  }

  parts.back.addEventListener("click", hooks.onBack);
  parts.run.addEventListener("click", runSearch);
  parts.clear.addEventListener("click", clearSearch);
  parts.cancel.addEventListener("click", cancel);
  for (const field of [query, include, exclude]) {
    field.addEventListener("keydown", (event) => {
      // While text is being composed, Enter confirms the input method's suggestion and must not
      // start a search.
      if (event.key !== "Enter" || event.isComposing) return;
      event.preventDefault();
      void runSearch();
    });
  }
  paint();

  return {
    setProject() {
      const before = focusedId;
      focusedId = hooks.projectId();
      // A finished result survives a move to a project it is held for. A running search does not,
      // whatever `heldFor` says, since that set still belongs to the result before it.
      if (focusedId === before || (!state.running && state.heldFor.has(focusedId))) return;
      cancel();
      update(idle());
    },
    setProjects(list: readonly ProjectSummary[]) {
      // Hits that are already drawn keep their names; the new list is used when the next result is
      // built.
      projects = list.filter(({ visible, rootMissing }) => visible && !rootMissing);
    },
    focusFolder(relativePath: string, directory: boolean) {
      include.value = folderSearchGlob(relativePath, directory);
      const details = include.closest("details");
      // What narrows the search should be seen.
      if (details && include.value !== "") details.open = true;
      query.focus();
      query.select();
    },
  };
}
