/*
 * Builds the DOM for one tab of a scope draft: first the rows already in scope, then the
 * candidates that could be added, narrowed by list and search text. No state is kept here and the
 * view is not changed. Each control calls into ScopeActions, and a change shows once the caller
 * builds the section again from a new view or filter. The result is a flat array of siblings
 * without a wrapper, so the caller decides where they go.
 */
import type { ScopeCandidateView, ScopeDraftView, ScopeRow, ScopeTab } from "../../common/scope";
import { el } from "../shell/element";
import { icon } from "../shell/icons";
import { SCOPE_TEXTS } from "./scope-texts";

/** Which candidates a tab lists. */
export interface CandidateFilter {
  /**
   * True lists the view's `recent` candidates, false its `discovered` ones.
   */
  recent: boolean;
  /**
   * Held as typed; matching works on a trimmed, lowercased copy, so a redraw puts the user's own
   * text back in the field.
   */
  search: string;
}

/**
 * Rows and candidates are identified by token in these calls, because the name serves for display
 * and nothing here makes it unique.
 */
export interface ScopeActions {
  addFolders(): void;
  addCandidate(token: string): void;
  remove(token: string): void;
  setPrimary(token: string): void;
  changeRoot(): void;
  /**
   * The opener is the row's own menu button, handed over with the row so the callee knows which
   * element was pressed.
   */
  openRowMenu(row: ScopeRow, opener: HTMLElement): void;
  /**
   * Takes just the part that changed: the search field sends `search`, the two list buttons send
   * `recent`, and neither overwrites the other's setting.
   */
  filter(change: Partial<CandidateFilter>): void;
}

/** One tab of the dialog: what is in the scope, and what could be. */
export function scopeSection(
  view: ScopeDraftView,
  tab: ScopeTab,
  filter: CandidateFilter,
  actions: ScopeActions,
): HTMLElement[] {
  const texts = SCOPE_TEXTS[tab];
  const rows = view[tab];
  const addButton = textButton("Add Folder", "add-folder", actions.addFolders);
  addButton.title = texts.add;
  addButton.ariaLabel = `Add Folder: ${texts.add}`;
  return [
    el("h3", {}, texts.title),
    el("p", { className: "scope-description" }, texts.description),
    el("hr"),
    el("header", {}, el("h4", {}, `${texts.list} (${rows.length})`), addButton),
    rows.length === 0
      ? emptyList(texts.empty, texts.emptyHelp)
      : el(
          "ul",
          { className: "scope-rows" },
          ...rows.map((row) =>
            tab === "workspace" ? projectRow(row, actions) : knowledgeRow(row, actions),
          ),
        ),
    ...discovery(view, tab, filter, actions),
  ];
}

function projectRow(row: ScopeRow, actions: ScopeActions) {
  const { token, name, primary, missing } = row;
  // The radios share one name, so the browser keeps a single one checked. Its change event fires
  // on the radio that becomes checked, not on the one that loses the mark, so one click gives one
  // setPrimary call.
  const radio = el("input", { type: "radio", name: "scope-primary", checked: primary });
  radio.dataset.key = `primary-${token}`;
  radio.ariaLabel = primary ? `${name} is Primary` : `Set ${name} as Primary`;
  radio.addEventListener("change", () => actions.setPrimary(token));
  const menu = el("button", { type: "button", className: "icon-button" }, icon("more"));
  menu.dataset.key = `menu-${token}`;
  menu.ariaLabel = `Actions for ${name}`;
  menu.ariaHasPopup = "menu";
  menu.addEventListener("click", () => actions.openRowMenu(row, menu));
  return el(
    "li",
    { ariaLabel: `${primary ? "Primary project" : "Project"}: ${name}` },
    radio,
    el("span", { className: "scope-name", title: name }, name),
    ...badges([...(missing ? ["MISSING"] : []), ...(primary ? ["PRIMARY"] : [])]),
    menu,
  );
}

/**
 * Knowledge folders have no primary, so a row needs neither radio nor menu and offers removal
 * directly.
 */
function knowledgeRow({ token, name, missing }: ScopeRow, { remove }: ScopeActions) {
  return el(
    "li",
    { ariaLabel: `Knowledge folder: ${name}` },
    icon("folder"),
    el("span", { className: "scope-name", title: name }, name),
    ...badges(missing ? ["MISSING"] : []),
    textButton("Remove", `remove-${token}`, () => remove(token)),
  );
}

function discovery(
  view: ScopeDraftView,
  tab: ScopeTab,
  { recent, search }: CandidateFilter,
  actions: ScopeActions,
) {
  const texts = SCOPE_TEXTS[tab];
  // Taking rootName out leaves an object with just the candidate lists, which can then be indexed
  // by the chosen list's name.
  const { rootName, ...lists } = view.discovery[tab];
  // An empty query keeps all candidates, since every string includes "". A search of " Doc "
  // becomes "doc" and matches "My Docs".
  const query = search.trim().toLowerCase();
  const candidates = lists[recent ? "recent" : "discovered"].filter(({ name }) =>
    name.toLowerCase().includes(query),
  );
  const place =
    rootName === null ? "Choose a discovery root." : `Immediate folders in ${rootName}.`;
  // A missing root explains an empty Discovered list but not an empty Recent one, so the help text
  // mentions it in the first case alone.
  const noRoot = !recent && rootName === null;
  const field = el("input", { type: "search", value: search, placeholder: texts.search });
  field.dataset.key = "search";
  field.ariaLabel = texts.search;
  // Fires on Enter and when the field's own control clears it.
  field.addEventListener("search", () => actions.filter({ search: field.value }));
  return [
    el("hr"),
    el(
      "header",
      {},
      el("h4", {}, texts.discovery),
      textButton("Change Root", "change-root", actions.changeRoot),
    ),
    el("p", { className: "scope-description" }, `${place} Scanning does not grant access.`),
    el(
      "div",
      { className: "scope-controls" },
      choice("Discovered", !recent, () => actions.filter({ recent: false })),
      choice("Recent", recent, () => actions.filter({ recent: true })),
      field,
    ),
    candidates.length === 0
      ? emptyList(
          recent ? "No recent folders." : "No folders discovered.",
          noRoot
            ? "Choose a discovery root to scan immediate child folders."
            : "Change the search or discovery root.",
        )
      : el(
          "ul",
          { className: "scope-rows" },
          ...candidates.map((candidate) => candidateRow(candidate, actions)),
        ),
  ];
}

function candidateRow(candidate: ScopeCandidateView, { addCandidate }: ScopeActions) {
  const { token, name } = candidate;
  const add = textButton("Add", `add-${token}`, () => addCandidate(token));
  add.ariaLabel = `Add ${name}`;
  return el(
    "li",
    {},
    icon("folder"),
    el("span", { className: "scope-name", title: name }, name),
    ...badges(candidate.badges),
    add,
  );
}

function badges(texts: readonly string[]) {
  return texts.map((text) => {
    // The text itself selects the style, so a candidate badge that reads "MISSING" looks the same
    // as one on a scope row.
    const className = text === "MISSING" ? "badge scope-badge-missing" : "badge";
    return el("span", { className }, text);
  });
}

function choice(label: string, isShown: boolean, choose: () => void) {
  const button = textButton(label, label, choose);
  // The list on display has its button disabled, which marks it as current and keeps a click from
  // asking for the same filter again.
  button.disabled = isShown;
  return button;
}

/** The key finds the button again after the section was drawn anew. */
function textButton(label: string, key: string, onclick: () => void) {
  const button = el("button", { type: "button", onclick }, label);
  button.dataset.key = key;
  return button;
}

function emptyList(title: string, help: string) {
  return el("div", { className: "scope-empty" }, el("strong", {}, title), el("span", {}, help));
}
