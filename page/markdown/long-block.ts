import { el } from "../shell/element";
import { type ProseOptions, renderProse } from "./prose";
import { updateNodes } from "./update-nodes";

export type LongBlock = NonNullable<ReturnType<typeof createLongBlock>>;

/** Longer lists and tables go on as further ones, which are laid out apart. */
const ROWS_TOGETHER = 100;
/** Runs of lines that are far from sight are no work for the browser when they share one parent. */
const RUNS_TOGETHER = 16;

/**
 * A list, table, code block or paragraph that is too long to be drawn whole whenever it grows. What
 * is finished of it stays, and only its newest rows are drawn.
 */
export function createLongBlock(
  part: HTMLElement,
  type: string,
  source: string,
  options: ProseOptions,
) {
  const holder = rowsHolder(part);
  if (!holder) return undefined;
  const isText = holder.matches("p, code");
  /** Where rows are added, and how many of those in it are finished. */
  let newest: Element = holder;
  let finished = 0;
  let runs: Element | undefined;
  if (isText) {
    // Drawn anew, since the blank lines at the end were left out before.
    holder.replaceChildren();
    beginRun();
    draw(source);
  } else holder.replaceChildren(...holder.children);
  finishRows();

  /** Draws a piece, with its opening, behind what is finished. */
  function draw(piece: string) {
    const rendered = renderProse(piece, options);
    const rows = rendered && rowsHolder(rendered);
    if (!rows) return;
    if (!isText) rows.replaceChildren(...rows.children);
    updateNodes(newest, rows, finished);
  }

  /** Lines have no elements of their own. Some of them together are laid out apart from the others. */
  function beginRun() {
    if (!runs || runs.childElementCount === RUNS_TOGETHER) {
      runs = el("span", { className: "markdown-run" });
      holder?.append(runs);
    }
    newest = el("span", { className: "markdown-run" });
    runs.append(newest);
  }

  /** Nothing that is drawn will change, but for the last item of a list. */
  function finishRows() {
    if (isText) return beginRun();
    const isList = newest.matches("ol, ul");
    finished = newest.childElementCount - (isList ? 1 : 0);
    if (finished < ROWS_TOGETHER) return;
    if (isList) beginList(newest);
    else beginTable(newest.closest("table"));
  }

  function beginList(before: Element) {
    const next = before.cloneNode() as Element;
    next.className = "markdown-run";
    if (before instanceof HTMLOListElement && next instanceof HTMLOListElement) {
      next.start = before.start + finished;
    }
    next.append(...[...before.children].slice(finished));
    before.after(next);
    newest = next;
    finished = 0;
  }

  /** Its columns are as wide as those above. */
  function beginTable(before: HTMLTableElement | null) {
    const widths = [...(before?.rows[0]?.cells ?? [])].map((cell) => cell.offsetWidth);
    const width = widths.reduce((sum, each) => sum + each, 0);
    // Nobody sees it, so nobody waits for it.
    if (!before || width === 0) return;
    const columns = widths.map((each) => {
      const column = el("col");
      column.style.width = `${each}px`;
      return column;
    });
    const rows = el("tbody");
    const table = el("table", {}, el("colgroup", {}, ...columns), rows);
    table.style.width = `${width}px`;
    const run = el("div", { className: "markdown-run markdown-rows" }, table);
    (before.closest(".markdown-run") ?? before).after(run);
    newest = rows;
    finished = 0;
  }

  return {
    type,
    /** Makes a piece of the block readable by itself. */
    opening: openingOf(type, source),
    draw,
    finishRows,
    /** A blank line ends a paragraph, and is no part of what comes next. */
    endsBefore: (lines: string) => type === "paragraph_open" && /^\s*\n/.test(lines),
  };
}

function rowsHolder({ firstElementChild: block }: ParentNode): Element | null {
  return block?.matches("ol, ul, p") ? block : (block?.querySelector("tbody, pre > code") ?? null);
}

function openingOf(type: string, source: string) {
  const lines = { fence: 1, table_open: 2 }[type] ?? 0;
  return source
    .split("\n", lines)
    .map((line) => `${line}\n`)
    .join("");
}
