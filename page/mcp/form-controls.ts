/*
 * Builds the small form pieces of the MCP settings: captioned inputs, tick boxes, buttons,
 * foldable sections and the options of a project select. The builders make fresh elements on each
 * call and keep no state. A control that callers must read later comes back beside its row.
 */
import type { ProjectSummary } from "../../common/projects";
import { el } from "../shell/element";
import { lucideIcon } from "../shell/icons";

/** A field, and the row with its caption. */
export function field(caption: string, type = "text") {
  const input = el("input", { type, autocomplete: "off", spellcheck: false });
  return { input, row: el("label", { className: "mcp-field" }, el("span", {}, caption), input) };
}

export function tickBox(caption: string, onchange?: () => void) {
  // The spread leaves onchange out altogether when no handler is given. Setting checked from code
  // fires no change event, so the handler runs only when the user ticks.
  const box = el("input", { type: "checkbox", ...(onchange && { onchange }) });
  return { box, row: el("label", { className: "settings-check" }, box, caption) };
}

export function button(label: string, className: string, onclick: (event: MouseEvent) => unknown) {
  return el("button", { type: "button", className, onclick }, label);
}

export function disclosure(className: string, title: Node[], ...content: Node[]) {
  const chevrons = (["chevron-down", "chevron-up"] as const).map((name) => lucideIcon(name));
  const summary = el("summary", {}, ...title, ...chevrons);
  return el("details", { className: `mcp-disclosure ${className}` }, summary, ...content);
}

/** Selects the project, or none when it isn't among them. */
export function showProjects(
  select: HTMLSelectElement,
  projects: readonly ProjectSummary[],
  selected: string,
): void {
  const none = projects.length === 0 ? "No project open" : "Choose a project";
  const options = [{ id: "", name: none }, ...projects];
  select.replaceChildren(...options.map(({ id, name }) => el("option", { value: id }, name)));
  // Set after the options are in place, since a select can only take the value of an option it
  // has.
  select.value = projects.some(({ id }) => id === selected) ? selected : "";
}
