/*
 * Draws the list of projects and hands clicks on its rows to the hooks. The function it returns is
 * called with the whole list each time; it compares this with what was drawn last, and only on a
 * difference replaces all rows and looks after the keyboard focus.
 */
import type { ProjectSummary } from "../../common/projects";
import { el } from "../shell/element";
import { fileIcon } from "../shell/file-icons";
import type { RowLook } from "../shell/tree-row";

interface ProjectListHooks {
  lookOf(project: ProjectSummary): RowLook;
  onChoose(project: ProjectSummary): void;
  onMenu(project: ProjectSummary, x: number, y: number, row: HTMLElement): void;
  /** The row that had the keyboard is gone, and no other is left. */
  onLeave(): void;
}

/** The projects outside the tree. A hidden one can't be chosen, only shown again through its menu. */
export function createProjectList(host: HTMLElement, hooks: ProjectListHooks) {
  // What was drawn last, as JSON. The empty start equals no list, not even "[]", so the first call
  // always draws.
  let looks = "";

  function rowOf(project: ProjectSummary) {
    const { name, visible } = project;
    // The tooltip of the look goes before the name, so a problem with a project is what its row
    // tells.
    const { tooltip, badge = "", mark } = hooks.lookOf(project);
    const row = el(
      "button",
      {
        type: "button",
        className: "project-row",
        title: tooltip ?? (visible ? name : `${name} is hidden`),
      },
      fileIcon("folder"),
      el("span", { className: "project-row-name" }, name),
      el("span", { className: "tree-badge" }, badge),
    );
    if (mark) row.classList.add(mark);
    row.dataset.hidden = String(!visible);
    row.addEventListener("click", () => {
      if (visible) return hooks.onChoose(project);
      const { left, bottom } = row.getBoundingClientRect();
      hooks.onMenu(project, left, bottom, row);
    });
    row.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      hooks.onMenu(project, event.clientX, event.clientY, row);
    });
    return row;
  }

  return function show(projects: readonly ProjectSummary[]): void {
    // The look is part of the comparison, since it can change while the project itself does not.
    const next = JSON.stringify(projects.map((project) => [project, hooks.lookOf(project)]));
    // Drawn anew, a row loses the keyboard.
    if (next === looks) return;
    looks = next;
    // Has to be read before the rows are replaced, because removing the focused row takes the
    // focus away from the list.
    const hadFocus = host.contains(document.activeElement);
    host.hidden = projects.length === 0;
    host.replaceChildren(...projects.map(rowOf));
    if (!hadFocus) return;
    // Focus goes to the first row, not to the one that had it before.
    const first = host.querySelector("button");
    if (first) first.focus();
    else hooks.onLeave();
  };
}
