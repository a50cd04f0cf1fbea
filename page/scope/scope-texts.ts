/*
 * Holds the wording of both scope tabs and phrases the count of entries in a draft.
 */
import type { ScopeDraftView, ScopeTab } from "../../common/scope";

/**
 * `satisfies` makes the compiler demand an entry for each ScopeTab, while `as const` keeps the
 * exact strings as types.
 */
export const SCOPE_TEXTS = {
  workspace: {
    title: "Workspace Scope",
    description: "Select folders where Vantor allows Agents to work in this session.",
    list: "Active Projects",
    add: "Add a folder to Workspace Scope",
    empty: "No projects in Workspace Scope.",
    emptyHelp: "Add a folder or choose a project from Discovery.",
    discovery: "Project Discovery",
    search: "Search projects",
  },
  knowledge: {
    title: "Knowledge Scope",
    description: "Select folders Vantor allows Agents to use as Knowledge in this session.",
    list: "Active Knowledge Folders",
    add: "Add a folder to Knowledge Scope",
    empty: "No folders in Knowledge Scope.",
    emptyHelp: "Add a folder or choose one from Knowledge Discovery.",
    discovery: "Knowledge Discovery",
    search: "Search Knowledge folders",
  },
} as const satisfies Record<ScopeTab, object>;

export function scopeSummary(view: ScopeDraftView, tab: ScopeTab): string {
  const count = view[tab].length;
  const noun = tab === "workspace" ? "project" : "folder";
  // One workspace row gives "1 project in workspace scope"; zero knowledge rows give "0 folders in
  // knowledge scope".
  return `${count} ${noun}${count === 1 ? "" : "s"} in ${tab} scope`;
}
