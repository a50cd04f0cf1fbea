/*
 * Shows a checkbox row for each project and a heading that comes from the filter. A tick goes into
 * the shared filter, then the heading is read again and the caller is told through `onChange`. The
 * rows are rebuilt only by `draw`, which runs once on mounting and again whenever the caller asks.
 */
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { projectDot } from "./chat-list";
import type { createProjectFilter } from "./project-filter";

/** The projects whose chats are listed, to be ticked by the user. */
export function mountChatProjects(
  filter: ReturnType<typeof createProjectFilter>,
  onChange: () => void,
) {
  const { toggle, title, projects } = elements({
    toggle: "button#chats-toggle",
    title: "#chats-title-label",
    projects: "#chats-projects",
  });
  toggle.addEventListener("click", () => {
    projects.hidden = !projects.hidden;
    toggle.ariaExpanded = String(!projects.hidden);
  });

  function draw() {
    title.textContent = filter.heading();
    const rows = filter.projects().map((project) => {
      const { id, name } = project;
      const box = el("input", {
        type: "checkbox",
        checked: filter.isSelected(id),
        ariaLabel: name,
      });
      // The filter is set before the heading is read from it. The rows are left standing, so the
      // box keeps the keyboard focus.
      box.addEventListener("change", () => {
        filter.setSelected(id, box.checked);
        title.textContent = filter.heading();
        onChange();
      });
      const dot = projectDot(filter, project);
      return el("label", { title: name }, box, dot, el("span", { className: "truncate" }, name));
    });
    projects.replaceChildren(...(rows.length > 0 ? rows : ["Add project folders in Files."]));
  }

  draw();
  return { draw };
}
