import { lazy } from "../../common/lazy";
import type { ChatState } from "./chat-state";
import { mentionsProject } from "./project-mentions";

export interface ChatProject {
  id: string;
  name: string;
}

/** One look for each project, in both themes. */
export const CHAT_PROJECT_COLORS = [
  { dark: "#56b4e9", light: "#1984c0" },
  { dark: "#e69f00", light: "#a77300" },
  { dark: "#009e73", light: "#008e67" },
  { dark: "#cc79a7", light: "#c05a93" },
  { dark: "#f0e442", light: "#887f0b" },
  { dark: "#b9a7ff", light: "#8262ff" },
  { dark: "#ff765e", light: "#f52500" },
  { dark: "#e6e6e6", light: "#7d7d7d" },
] as const;

type Claims = { text: string; projects: readonly ChatProject[]; ids: Set<string> };

/** Which projects' chats are listed, and which chats are theirs. */
export function createProjectFilter() {
  const colors = new Map<string, number>();
  const claims = new WeakMap<ChatState, Claims>();
  let roots: readonly ChatProject[] = [];
  const selected = new Set<string>();

  function giveColor(id: string) {
    if (colors.has(id)) return;
    const taken = new Set(colors.values());
    const free = CHAT_PROJECT_COLORS.findIndex((_color, index) => !taken.has(index));
    colors.set(id, free >= 0 ? free : colors.size % CHAT_PROJECT_COLORS.length);
  }

  /** The projects that the chat names. A growing chat is read on from where it was read before. */
  function mentioned(chat: ChatState): Set<string> {
    const { membershipText: text } = chat;
    const known = claims.get(chat);
    if (known?.text === text && known.projects === roots) return known.ids;
    const goesOn = known?.projects === roots && text.startsWith(known.text);
    const ids = new Set(goesOn ? known.ids : []);
    const from = goesOn ? known.text.length : 0;
    for (const { id, name } of roots) {
      if (!ids.has(id) && mentionsProject(text, name, from)) ids.add(id);
    }
    claims.set(chat, { text, projects: roots, ids });
    return ids;
  }

  return {
    projects: () => roots,
    isSelected: (id: string) => selected.has(id),
    hasSelection: () => selected.size > 0,
    heading: () => (selected.size > 1 ? `CHATS (${selected.size})` : "CHATS"),
    color: (id: string) => CHAT_PROJECT_COLORS[colors.get(id) ?? 0] ?? CHAT_PROJECT_COLORS[0],

    /** False when nothing has changed. New projects are selected. */
    setProjects(projects: readonly ChatProject[]): boolean {
      const next = projects
        .filter(({ id, name }) => id !== "" && name.trim() !== "")
        .filter(({ id }, index, all) => all.findIndex((each) => each.id === id) === index)
        .map(({ id, name }) => ({ id, name }));
      if (JSON.stringify(next) === JSON.stringify(roots)) return false;
      for (const { id } of next) if (!roots.some((each) => each.id === id)) selected.add(id);
      for (const id of selected) if (!next.some((each) => each.id === id)) selected.delete(id);
      roots = next;
      for (const { id } of [...next].sort(compareProjects)) giveColor(id);
      return true;
    },
    setSelected(id: string, isOn: boolean): void {
      if (!isOn) selected.delete(id);
      else if (roots.some((each) => each.id === id)) selected.add(id);
    },
    /** The selected projects whose list shows the chat. */
    matches(chat: ChatState): ChatProject[] {
      const own = chat.projectId ?? chat.provisionalProjectId;
      const named = mentioned(chat);
      return roots.filter(({ id }) => selected.has(id) && (id === own || named.has(id)));
    },
  };
}

const names = lazy(() => new Intl.Collator(undefined, { sensitivity: "base" }));

function compareProjects(one: ChatProject, other: ChatProject) {
  return names().compare(one.name, other.name) || (one.id < other.id ? -1 : 1);
}
