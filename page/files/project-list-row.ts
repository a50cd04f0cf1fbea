/*
 * Makes the button for one project and reports clicks on it through the given actions, either as a
 * choice or as a request for its menu at a point on the page.
 */
import type { ProjectSummary } from "../../common/projects";
import { el } from "../shell/element";
import { fileIcon } from "../shell/file-icons";

interface Actions {
  onChoose(): void;
  onMenu(x: number, y: number, row: HTMLElement): void;
}

/** A project outside the tree. A hidden one can't be chosen, only shown again through its menu. */
export function projectListRow(project: ProjectSummary, badge: string, actions: Actions) {
  const { name, visible } = project;
  const row = el(
    "button",
    { type: "button", className: "project-row", title: visible ? name : `${name} is hidden` },
    fileIcon("folder"),
    el("span", { className: "project-row-name" }, name),
    el("span", { className: "tree-badge" }, badge),
  );
  row.dataset.hidden = String(!visible);
  row.addEventListener("click", () => {
    if (visible) return actions.onChoose();
    // A plain click on a hidden project opens the menu at the lower left corner of the row.
    const { left, bottom } = row.getBoundingClientRect();
    actions.onMenu(left, bottom, row);
  });
  row.addEventListener("contextmenu", (event) => {
    // Keeps the browser's own menu from opening as well.
    event.preventDefault();
    actions.onMenu(event.clientX, event.clientY, row);
  });
  return row;
}
