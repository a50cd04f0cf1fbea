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

/** Which names a chat's text holds, of those that were looked for. */
interface Reading {
  text: string;
  found: Map<string, boolean>;
  /** What was found when the text was only so long: for those names, just the rest is read. */
  earlier?: { length: number; found: Map<string, boolean> } | undefined;
}

/** Which projects' chats are listed, and which chats are theirs. */
export function createProjectFilter() {
  const colors = new Map<string, number>();
  const readings = new WeakMap<ChatState, Reading>();
  let roots: readonly ChatProject[] = [];
  const selected = new Set<string>();

  function giveColor(id: string) {
    if (colors.has(id)) return;
    const taken = new Set(colors.values());
    const free = CHAT_PROJECT_COLORS.findIndex((_color, index) => !taken.has(index));
    colors.set(id, free >= 0 ? free : colors.size % CHAT_PROJECT_COLORS.length);
  }

  function readingOf(chat: ChatState): Reading {
    const { membershipText: text } = chat;
    const last = readings.get(chat);
    if (last?.text === text) return last;
    const goesOn = last && text.startsWith(last.text);
    const earlier = goesOn ? { length: last.text.length, found: last.found } : undefined;
    const reading = { text, found: new Map(), earlier };
    readings.set(chat, reading);
    return reading;
  }

  /** After a year the chats are long: each is read once for a name, and on from there when it grows. */
  function names(chat: ChatState, name: string): boolean {
    const { text, found, earlier } = readingOf(chat);
    const known = found.get(name);
    if (known !== undefined) return known;
    const before = earlier?.found.get(name);
    const from = before === undefined ? 0 : earlier?.length;
    const isNamed = before || mentionsProject(text, name, from);
    found.set(name, isNamed);
    return isNamed;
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
      return roots.filter(({ id, name }) => selected.has(id) && (id === own || names(chat, name)));
    },
  };
}

const collator = lazy(() => new Intl.Collator(undefined, { sensitivity: "base" }));

function compareProjects(one: ChatProject, other: ChatProject) {
  return collator().compare(one.name, other.name) || (one.id < other.id ? -1 : 1);
}
