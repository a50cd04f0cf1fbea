/*
 * Turns a page of memory documents into a flat list of pieces and draws them into a list element.
 * piecesOf chooses the pieces: project tables for the home page, otherwise document cards under
 * day headings, or a caption when there is nothing to list. createPieceView returns the function
 * that draws them and remembers the elements of its last call, so unchanged pieces are not built
 * again. Clicks leave through the hooks with the document, project or action concerned; no action
 * is carried out here.
 */
import type {
  MemoryBrowsePage,
  MemoryObject,
  MemoryProjectRow,
} from "../../common/memory-documents";
import { el } from "../shell/element";
import { icon } from "../shell/icons";
import { setChildren } from "../shell/set-children";
import {
  formatMemoryProjectWhen,
  formatMemoryResultDay,
  memoryIdentity,
  memoryKindLabel,
} from "./document-labels";

/**
 * The type below is derived from this list. A new action also needs an entry in TEXTS, or one in
 * ICONS with its case in actionButton.
 */
const DOCUMENT_ACTIONS = ["share", "access", "restore", "archive", "reindex"] as const;
export type DocumentAction = (typeof DOCUMENT_ACTIONS)[number];

interface CardHooks {
  onOpen(object: MemoryObject): void;
  onAction(action: DocumentAction, object: MemoryObject): void;
  onProject(project: string): void;
  onSettings(): void;
}

/** A piece of the list. The same piece is drawn the same way, so that its element can be kept. */
type Piece =
  | { kind: "caption"; text: string; hasSettings?: boolean }
  | { kind: "projects"; title: string; rows: MemoryProjectRow[]; dated: boolean }
  | { kind: "day"; text: string }
  | { kind: "document"; object: MemoryObject };

export function caption(text: string): Piece[] {
  return [{ kind: "caption", text }];
}

const WITHOUT_ARCHIVE: Piece = {
  kind: "caption",
  text: "Archived documents show only while Vantor Memory is on and its engine runs.",
  hasSettings: true,
};

export function piecesOf(page: MemoryBrowsePage): Piece[] {
  // The hint comes last, and also follows a caption that says nothing was found.
  return page.isWithoutArchive ? [...listOf(page), WITHOUT_ARCHIVE] : listOf(page);
}

function listOf({ page, latest, frequent, results, found }: MemoryBrowsePage): Piece[] {
  if (page === "home") {
    // Only latest is tested: when it is empty the frequent projects are not shown either.
    if (latest.length === 0) return caption("No local handoffs yet.");
    return [
      { kind: "projects", title: "LATEST PROJECTS", rows: latest, dated: true },
      { kind: "projects", title: "MOST FREQUENT PROJECTS", rows: frequent, dated: false },
    ];
  }
  if (results.length === 0) return caption("No matching handoffs.");
  // No label is empty, so the first result gets a heading. Only neighbours are compared, which
  // means results must arrive grouped by day. Three results dated Mar 3, Mar 3 and Mar 2 become
  // five pieces: day, document, document, day, document.
  let lastDay = "";
  const cards = results.flatMap((object): Piece[] => {
    const text = formatMemoryResultDay(object.when);
    const isNew = text !== lastDay;
    lastDay = text;
    return [...(isNew ? [{ kind: "day", text } as const] : []), { kind: "document", object }];
  });
  // found may exceed what was sent. With 20 results of 57 found, the list opens with "The newest
  // 20 of 57".
  const isAll = results.length === found;
  return isAll ? cards : [...caption(`The newest ${results.length} of ${found}`), ...cards];
}

/**
 * Draws the pieces of a list. Those that were there before keep their elements: nothing flickers,
 * and the keyboard stays where it is.
 */
export function createPieceView(list: HTMLElement, hooks: CardHooks) {
  // Holds the pieces of the last call only. One that drops out of the list is drawn anew when it
  // returns.
  let known = new Map<string, HTMLElement>();

  function draw(piece: Piece): HTMLElement {
    switch (piece.kind) {
      case "caption":
        return captionLine(piece, hooks.onSettings);
      case "day":
        return el("h3", { className: "section-label memory-day" }, piece.text);
      case "projects":
        return projectTable(piece, hooks.onProject);
      case "document":
        return resultCard(piece.object, hooks);
    }
  }

  return function show(pieces: readonly Piece[]): void {
    const drawn = pieces.map((piece) => {
      // The whole content is the key, so a change in any field of a document, such as its origin,
      // gives a new element. A kept element still holds the earlier object in its handlers, which
      // is equal in content.
      const key = JSON.stringify(piece);
      return [key, known.get(key) ?? draw(piece)] as const;
    });
    known = new Map(drawn);
    // Looked up before the children are replaced, since an element taken out of the page loses the
    // focus.
    const card = list.querySelector<HTMLElement>(".memory-card:focus-within");
    setChildren(
      list,
      drawn.map(([, element]) => element),
    );
    // A card still in the page was kept. Otherwise the focus goes to the title button of the new
    // card with the same id, and nowhere if the document has left the list.
    if (!card || card.isConnected) return;
    // Its document was archived or restored.
    const id = CSS.escape(card.dataset.id ?? "");
    list.querySelector<HTMLElement>(`[data-id="${id}"] > h4 > button`)?.focus();
  };
}

function captionLine(
  { text, hasSettings }: Extract<Piece, { kind: "caption" }>,
  onclick: () => void,
) {
  const button = { type: "button", onclick } as const;
  return el(
    "p",
    { className: "memory-caption" },
    text,
    ...(hasSettings ? [" ", el("button", button, "Memory settings")] : []),
  );
}

function projectTable(
  { title, rows, dated }: Extract<Piece, { kind: "projects" }>,
  onProject: (project: string) => void,
) {
  // The count is shown in both tables, the time only in the dated one.
  const buttons = rows.map(({ project, latest, count }) =>
    el(
      "button",
      {
        type: "button",
        className: "memory-project",
        ariaLabel: `Search ${project}`,
        onclick: () => onProject(project),
      },
      el("span", { className: "truncate" }, project),
      ...(dated ? [el("time", {}, formatMemoryProjectWhen(latest))] : []),
      el("span", { className: "badge" }, String(count)),
    ),
  );
  return el(
    "section",
    { className: "memory-projects", ariaLabel: title },
    el("h3", { className: "section-label" }, title),
    ...buttons,
  );
}

/** The title is the button, and its area the whole card. */
function resultCard(object: MemoryObject, { onOpen, onAction }: CardHooks) {
  const { title, kind, origin, summary } = object;
  const badge = (text: string, tone: string) => {
    const element = el("span", { className: "badge memory-badge" }, text);
    // Exposes the kind or origin in lower case as a data attribute, while the visible text is
    // upper case.
    element.dataset.tone = tone.toLowerCase();
    return element;
  };
  const card = el(
    "article",
    { className: "memory-card" },
    el(
      "h4",
      {},
      el(
        "button",
        { type: "button", className: "memory-card-title", onclick: () => onOpen(object) },
        title,
      ),
      badge(memoryKindLabel(kind), kind),
      badge(origin.toUpperCase(), origin),
    ),
    el("p", { className: "memory-card-meta" }, memoryIdentity(object)),
    ...(summary ? [el("p", { className: "memory-card-summary" }, summary)] : []),
    el(
      "div",
      { className: "memory-card-actions toolbar" },
      ...documentActions(object).map((action) =>
        actionButton(action, () => onAction(action, object)),
      ),
    ),
  );
  // show finds a redrawn card by this id to give it the focus back.
  card.dataset.id = object.id;
  return card;
}

/** What can be done with a document from its card. */
function documentActions({ origin, onDisk }: MemoryObject): DocumentAction[] {
  if (origin === "shared") return ["reindex"];
  if (origin === "local") return ["share", "access", "archive", "reindex"];
  // Whatever is neither shared nor local is treated as archived. While its file is still on the
  // disk it offers no restore, in line with canRestore in the document view.
  return onDisk ? ["share", "reindex"] : ["share", "restore", "reindex"];
}

const TEXTS = { share: "Share to Team", restore: "Restore", reindex: "Re-index Locally" };
const ICONS = {
  access: ["Memory access", "lock"],
  archive: ["Archive memory", "trash"],
} as const;

function actionButton(action: DocumentAction, onclick: () => void) {
  // The test narrows the action for both lookups: the rest have a text in TEXTS, these two an icon
  // in ICONS. An icon shows no words, so its title doubles as the accessible name.
  if (action !== "access" && action !== "archive") {
    return el("button", { type: "button", className: "quiet", onclick }, TEXTS[action]);
  }
  const [title, glyph] = ICONS[action];
  return el(
    "button",
    { type: "button", className: "icon-button", title, ariaLabel: title, onclick },
    icon(glyph),
  );
}
