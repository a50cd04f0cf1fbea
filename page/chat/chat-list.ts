import { lazy } from "../../common/lazy";
import { withoutFrontMatter } from "../markdown/front-matter";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { openPopupMenu } from "../shell/popup-menu";
import { setText } from "../shell/set-text";
import { userText } from "../shell/user-text";
import { railRow } from "./chat-phase";
import type { createChatRail } from "./chat-rail";
import type { ChatState, PanelState } from "./chat-state";
import { UNTITLED } from "./chat-turns";
import { agentDayLabel } from "./day-label";
import type { ChatProject, createProjectFilter } from "./project-filter";
import { createRailMarks } from "./rail-marks";
import { runs } from "./turn-course";

interface ChatListHooks {
  filter: ReturnType<typeof createProjectFilter>;
  rail: ReturnType<typeof createChatRail>;
  open(chat: ChatState): unknown;
  remove(chat: ChatState): unknown;
}

/** What a running agent writes last changes too fast to be read in the list. */
const PREVIEW_MS = 1000;
/** After years there are thousands of chats. More than these are drawn when the user scrolls to them. */
const ROWS_AT_ONCE = 200;

interface Row {
  element: HTMLButtonElement;
  /** What it shows, to tell whether it has to be drawn. */
  shown: string;
  drawnAt: number;
}

/** The chats of the selected projects by day, and the marks beside them. */
export function mountChatList(panel: PanelState, hooks: ChatListHooks) {
  const { list, search, empty, error } = elements({
    list: "#chats-list",
    search: "input#chats-search",
    empty: "#chats-empty",
    error: "#chats-error",
  });
  const { filter, rail, open, remove } = hooks;
  const rows = new Map<ChatState, Row>();
  const marks = createRailMarks(panel, list, rail);
  let maxRows = ROWS_AT_ONCE;
  let isCut = false;
  /** With a preview a row is higher, and all below it stand elsewhere. */
  let hasNewRows = false;
  /** For what an agent wrote last before it fell silent. */
  let nextDraw: ReturnType<typeof setTimeout> | undefined;

  function drawAgain() {
    nextDraw = undefined;
    draw();
  }

  function draw() {
    const query = search.value.trim().toLowerCase();
    const chats = panel.chats.filter(({ listed }) => listed);
    rail.observe(chats.map(railRow), panel.current?.id);
    const found = chats
      .filter((chat) => query === "" || summaryOf(chat).toLowerCase().includes(query))
      .sort(compareChats);
    const shown: { chat: ChatState; projects: readonly ChatProject[] }[] = [];
    isCut = false;
    // To tell whose a chat is, all of it may have to be read: only as many are as there is room for.
    for (const chat of found) {
      const projects = filter.matches(chat);
      if (projects.length === 0) continue;
      isCut = shown.length === maxRows;
      if (isCut) break;
      shown.push({ chat, projects });
    }

    const now = new Date();
    let day = "";
    const children = shown.flatMap(({ chat, projects }) => {
      const label = agentDayLabel(new Date(chat.createdAt), now);
      const heading = label === day ? [] : [dayHeading(label)];
      day = label;
      return [...heading, rowOf(chat, projects)];
    });
    const hasMoved = place(children);
    list.hidden = shown.length === 0;
    empty.hidden = shown.length > 0;
    setText(empty, emptyText(query));
    marks.draw(
      shown.map(({ chat }) => chat),
      hasMoved || hasNewRows,
    );
    hasNewRows = false;
  }

  function drawMoreNearTheEnd() {
    const { scrollTop, scrollHeight, clientHeight } = list;
    if (!isCut || scrollHeight - scrollTop > 3 * clientHeight) return;
    maxRows += ROWS_AT_ONCE;
    draw();
  }

  /** Leaves everything where it is as long as the order stays. True when it didn't. */
  function place(children: HTMLElement[]): boolean {
    const there = [...list.children] as HTMLElement[];
    const isSame =
      there.length === children.length &&
      children.every((child, index) => child === there[index] || isSameDay(child, there[index]));
    if (isSame) return false;
    const focused = document.activeElement;
    list.replaceChildren(...children);
    if (focused instanceof HTMLElement && list.contains(focused)) focused.focus();
    return true;
  }

  function rowOf(chat: ChatState, projects: readonly ChatProject[]): HTMLButtonElement {
    const row = rows.get(chat) ?? newRow(chat);
    rows.set(chat, row);
    const isCurrent = chat === panel.current;
    const names = projects.map(({ id, name }) => `${id} ${name}`).join("\n");
    const fixed = [isCurrent, chat.title, names].join("\n");
    const shown = `${fixed}\n${chat.preview}`;
    if (row.shown === shown) return row.element;
    const isSoon = runs(chat.course) && performance.now() - row.drawnAt < PREVIEW_MS;
    if (isSoon && row.shown.startsWith(`${fixed}\n`)) {
      if (nextDraw === undefined) nextDraw = setTimeout(drawAgain, PREVIEW_MS);
      return row.element;
    }
    Object.assign(row, { shown, drawnAt: performance.now() });
    hasNewRows = true;
    const title = chat.title || UNTITLED;
    const preview = visibleConversationPreview(chat.preview, title);
    row.element.ariaCurrent = isCurrent ? "true" : null;
    row.element.replaceChildren(
      el("span", { className: "chats-row-title truncate" }, title),
      el("span", { className: "chats-dots" }, ...projects.map((each) => projectDot(filter, each))),
      ...(preview ? [el("small", { className: "truncate" }, preview)] : []),
    );
    return row.element;
  }

  function newRow(chat: ChatState): Row {
    const element = el("button", { type: "button", className: "chats-row" });
    element.dataset.conversationId = chat.id;
    element.addEventListener("click", () => attempt(() => open(chat)));
    element.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      const { left, bottom } = element.getBoundingClientRect();
      // The keyboard's menu key has no place of its own.
      const isByKey = event.button !== 2;
      openPopupMenu({
        label: "Chat actions",
        x: isByKey ? left + 8 : event.clientX,
        y: isByKey ? bottom : event.clientY,
        attempt,
        returnFocus: () => element.focus(),
        entries: [
          { label: "Open", run: () => open(chat) },
          "separator",
          { label: "Delete Chat…", run: () => remove(chat) },
        ],
      });
    });
    return { element, shown: "", drawnAt: 0 };
  }

  /** Told here, since the chat need not be the one on show. */
  async function attempt(action: () => unknown) {
    error.textContent = "";
    try {
      await action();
    } catch (failure) {
      error.textContent = userText(failure) || "Could not delete chat";
    }
  }

  function emptyText(query: string) {
    const { chats, historyProblem } = panel;
    if (historyProblem && !chats.some(({ listed }) => listed)) {
      return `Your chats could not be read: ${historyProblem}`;
    }
    if (query !== "") return "No chats match that search.";
    return filter.hasSelection()
      ? "No chats for the selected projects."
      : "Select project folders in CHATS to see their history.";
  }

  search.addEventListener("input", draw);
  list.addEventListener("scroll", drawMoreNearTheEnd, { passive: true });
  return { draw };
}

export async function confirmDeletion({ title }: ChatState): Promise<boolean> {
  return askConfirm(`Remove “${title || UNTITLED}” from local chat history?`, "Delete", "danger");
}

export function projectDot(
  filter: ReturnType<typeof createProjectFilter>,
  { id, name }: ChatProject,
): HTMLElement {
  const dot = el("span", { className: "chats-dot", title: name, ariaHidden: "true" });
  const { dark, light } = filter.color(id);
  dot.style.setProperty("--dark", dark);
  dot.style.setProperty("--light", light);
  return dot;
}

function dayHeading(label: string) {
  return el("h3", { className: "chats-day section-label" }, label);
}

function isSameDay(one: HTMLElement, other: HTMLElement | undefined) {
  return one.matches(".chats-day") && other !== undefined && one.isEqualNode(other);
}

const summaryOf = ({ title, preview }: ChatState) => `${title}\n${preview}`;

function compareChats(one: ChatState, other: ChatState) {
  return other.createdAt - one.createdAt || (one.id < other.id ? -1 : 1);
}

const texts = lazy(() => new Intl.Collator(undefined, { sensitivity: "accent" }));

/** Marks of Markdown that would stand there as typed. */
const MARKDOWN_MARKS = /^(?:#{1,6}|[-*>]) |\*\*|`/gm;

/** Without code, which says nothing in a line. Nothing when it only repeats the title. */
function visibleConversationPreview(preview: string, title: string): string {
  const [text = ""] = withoutFrontMatter(preview).split("```");
  const words = text.replace(MARKDOWN_MARKS, "").trim();
  return texts().compare(words, title.trim()) === 0 ? "" : words;
}
