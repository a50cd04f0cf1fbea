/*
 * Turns one row of a tree into its element, with what the panel adds in look. Notes become a plain
 * paragraph and leave early, so they get no tree role, icon or badge.
 */
import { showDirectionControls } from "../../common/text-direction";
import { el } from "./element";
import { fileIcon, resolveFileIcon } from "./file-icons";
import type { TreeRow } from "./tree-rows";

/** What a panel adds to the looks of a row. */
export interface RowLook {
  tooltip?: string;
  badge?: string;
  /** Colours the name. */
  mark?: string;
  /** Shows that the mark stands for something below. */
  dot?: boolean;
  /** The one that is worked on. */
  current?: boolean;
}

export function drawRow(row: TreeRow, look: RowLook): HTMLElement {
  if (row.kind === "note") return el("p", { className: "tree-note" }, row.name);
  // The label and the fallback tooltip use this form of the name; the icon is chosen by the name
  // itself.
  const shownName = showDirectionControls(row.name);
  const name = el("button", { type: "button", tabIndex: -1, className: "tree-name" }, shownName);
  name.title = look.tooltip ?? shownName;
  const element = el(
    "div",
    {
      role: "treeitem",
      className: `tree-row tree-${row.kind}`,
      ariaLevel: String(row.depth + 1),
      ariaPosInSet: String(row.position),
      ariaSetSize: String(row.siblings),
    },
    el("span", { className: "tree-chevron" }),
    fileIcon(resolveFileIcon(row.name, row.kind !== "file", row.open)),
    name,
  );
  // Hands the depth to the style sheet. It counts from 0, while ariaLevel above counts from 1.
  element.style.setProperty("--depth", String(row.depth));
  // A file carries no such state at all, which says that it can't be opened.
  if (row.kind !== "file") element.ariaExpanded = String(row.open);
  if (look.current) element.ariaCurrent = "true";
  // Has to be a single class name, since classList.add throws on one with a space.
  if (look.mark) element.classList.add(look.mark);
  if (look.badge) element.append(el("span", { className: "tree-badge" }, look.badge));
  if (look.dot) element.append(el("span", { className: `tree-dot ${look.mark}` }));
  return element;
}
