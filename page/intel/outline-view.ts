/*
 * Lists the symbols that outlineFromText finds in a document as buttons that lead to their lines.
 * show takes a path and a text, builds the items and calls paint only when the path or the items
 * differ from the last time. paint replaces all the rows, and revealItem marks the pressed one
 * until the next press or paint.
 */
import { showDirectionControls } from "../../common/text-direction";
import { type OutlineItem, outlineFromText } from "../../common/text-outline";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { icon } from "../shell/icons";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";

const ICON_OFFSET_PX = 8;
const DEPTH_INDENT_PX = 10;
const DEEPEST_LEVEL = 6;

const ICONS = { class: "folder", type: "folder", function: "wrench", heading: "file" } as const;

interface OutlineHooks {
  /** The first line is 1. */
  reveal(line: number): void;
}

/** The headings, types and functions of the document in the editor. */
export function mountOutline(hooks: OutlineHooks) {
  requireRegion(SINGLE_REGIONS.outline);
  const { empty, list, count } = elements({
    empty: "#outline-empty",
    list: "#outline-list",
    count: "#outline-count",
  });
  let current: HTMLElement | undefined;
  // JSON text is never empty, so the first show paints whatever it is given.
  let drawn = "";

  function paint(items: readonly OutlineItem[] | undefined, caption: string) {
    // The marked row is thrown away with the others.
    current = undefined;
    list.replaceChildren(...(items ?? []).map(outlineRow));
    list.hidden = caption !== "";
    empty.hidden = caption === "";
    empty.textContent = caption;
    // A document without symbols still has a list and is counted as 0; only without a list is the
    // count hidden.
    const counted = items && `${items.length} ${items.length === 1 ? "symbol" : "symbols"}`;
    count.hidden = items === undefined;
    count.textContent = items ? String(items.length) : "";
    count.title = counted ?? "";
    count.ariaLabel = counted ?? "";
  }

  function outlineRow({ name, kind, line, level }: OutlineItem) {
    const shown = showDirectionControls(name);
    // The type is written out because the row's own onclick refers to it.
    const row: HTMLElement = el(
      "button",
      {
        type: "button",
        className: "outline-row",
        onclick: () => revealItem(row, line),
        title: `${kind} · line ${line}`,
        ariaLabel: `${shown}, ${kind}, line ${line}`,
      },
      el("span", { className: "outline-symbol-icon" }, icon(ICONS[kind])),
      el("span", { className: "outline-symbol-name truncate" }, shown),
    );
    row.dataset.kind = kind;
    // Level 2 gives 8 + 2 * 10 = 28 px. Levels past 6 stay at 68 px, so deep nesting does not push
    // the names out of the row.
    const indent = ICON_OFFSET_PX + Math.min(level, DEEPEST_LEVEL) * DEPTH_INDENT_PX;
    row.style.paddingInlineStart = `${indent}px`;
    return row;
  }

  function revealItem(row: HTMLElement, line: number) {
    current?.removeAttribute("aria-current");
    row.ariaCurrent = "location";
    current = row;
    hooks.reveal(line);
  }

  return {
    /** Nothing for a tab that is no document of a project. */
    show(path?: string, text?: string) {
      const isDocument = path !== undefined && text !== undefined;
      const items = isDocument ? outlineFromText(path, text) : undefined;
      // Most of what is typed changes no symbol.
      const wanted = JSON.stringify([path, items]);
      if (wanted === drawn) return;
      drawn = wanted;
      if (!items) paint(undefined, "Open a file to see symbols.");
      else paint(items, items.length === 0 ? "No symbols in this document." : "");
    },
  };
}
