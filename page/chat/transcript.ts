import type { GrowingMarkdownHooks } from "../markdown/growing-markdown";
import { isSafeDiagramLink } from "../markdown/safe-links";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import type { ChatState, ChatTurn } from "./chat-state";
import type { FilePathActions } from "./file-path-actions";
import { copyText } from "./message-actions";
import type { QuestionHooks } from "./question-cards";
import { createReplyAnnouncer } from "./reply-announcer";
import { createReplyViews } from "./reply-view";
import { createStickToEnd } from "./stick-to-end";
import { runs } from "./turn-course";
import { createTurnView, type TurnView } from "./turn-view";

interface TranscriptHooks {
  filePaths?: FilePathActions | undefined;
  sendAnswer: QuestionHooks["sendAnswer"];
}

/** An agent that writes nothing for so long is busy with something else. */
const QUIET_MS = 300;
/** Links are opened for a document, and a chat is none. */
const LINK_SOURCE = {
  rootId: "11111111-1111-4111-8111-111111111111",
  fromRelativePath: "diagram.md",
};

/** The conversation on show. No other is drawn, and of this one only what has changed. */
export function createTranscript({ filePaths, sendAnswer }: TranscriptHooks) {
  const { thread, empty } = elements({
    thread: "#agent-thread",
    /** Stands there while nothing was said. */
    empty: "#agent-empty",
  });
  const list = el("div", { className: "agent-transcript" });
  const announcer = createReplyAnnouncer();
  thread.append(list, announcer.element);
  const openForm = () => list.lastElementChild?.querySelector(".question-form");
  const end = createStickToEnd(thread, list, openForm);
  const views = new Map<ChatTurn, TurnView>();
  /** The turns that may lack a piece, the newest last. */
  let toDraw: ChatTurn[] = [];
  let shown: ChatState | undefined;
  /** The reply that is being written, or was until just now. It is read out. */
  let live: ChatTurn | null = null;
  /** Until all of the chat was drawn once. */
  let isOpening = false;
  let drawing: ChatTurn | undefined;
  let quiet: ReturnType<typeof setTimeout> | undefined;

  const markdown: GrowingMarkdownHooks = {
    linkify: true,
    copyCode: copyText,
    onExpand(title, source) {
      document.dispatchEvent(new CustomEvent("vantor-open-diagram", { detail: { title, source } }));
    },
    onLink: openWebLink,
    onDrawn(part) {
      placeHeadings(part);
      filePaths?.decorate(part, shown?.projectId ?? undefined);
      if (drawing === live) announcer.addPart(part, isOpening);
    },
  };
  const createReply = createReplyViews(markdown, sendAnswer);

  function showChat(chat: ChatState | undefined) {
    shown = chat;
    live = null;
    isOpening = true;
    views.clear();
    list.replaceChildren();
    announcer.restart();
  }

  function addTurn(chat: ChatState, turn: ChatTurn) {
    const view = createTurnView(chat, turn, createReply(), filePaths);
    views.set(turn, view);
    list.append(...view.elements);
    return view;
  }

  function finish(turn: ChatTurn, view: TurnView) {
    drawing = turn;
    view.finish();
    const form = turn === live && openForm();
    if (form) announcer.addQuestions(form);
  }

  thread.addEventListener("click", (event) => {
    if (filePaths?.onClick(event)) return;
    const link = event.target instanceof Element ? event.target.closest("a") : null;
    if (!link || link.closest(".diagram-host")) return;
    const href = link.getAttribute("href") ?? "";
    if (href.startsWith("#")) return;
    // Whatever a reply links to, the window stays where it is.
    event.preventDefault();
    openWebLink(href);
  });
  thread.addEventListener("contextmenu", (event) => filePaths?.onContextMenu(event));
  thread.addEventListener("keydown", (event) => filePaths?.onKeyDown(event));

  return {
    /** Draws what has changed. What is long is left to `step`. */
    draw(chat: ChatState | undefined): void {
      const isOther = chat !== shown;
      if (isOther) showChat(chat);
      const turns = chat?.turns ?? [];
      const known = new Set(turns);
      empty.hidden = turns.length > 0;
      for (const [turn, view] of views) {
        if (known.has(turn)) continue;
        for (const element of view.elements) element.remove();
        views.delete(turn);
      }
      toDraw = [];
      clearTimeout(quiet);
      if (!chat) return;
      if (runs(chat.course)) live = chat.activeTurn;
      const isNew = !isOther && turns.some((turn) => turn.message && !views.has(turn));
      for (const turn of turns) (views.get(turn) ?? addTurn(chat, turn)).update();
      toDraw = [...turns];
      if (isOther || isNew) end.toEnd();
    },

    /** Draws a piece of the newest reply that lacks one. True while there is more to draw. */
    step(): boolean {
      for (let turn = toDraw.at(-1); turn; turn = toDraw.at(-1)) {
        const view = views.get(turn);
        drawing = turn;
        if (view?.step()) return true;
        toDraw.pop();
        if (!view) continue;
        const isWriting = shown && runs(shown.course) && turn === shown.activeTurn;
        if (isWriting) quiet = setTimeout(() => finish(turn, view), QUIET_MS);
        else finish(turn, view);
      }
      isOpening = false;
      return false;
    },
    /** After drawing. */
    follow: end.follow,
  };
}

/**
 * Two levels below what the agent wrote, since the chat has headings of its own. They look as it wants
 * them.
 */
function placeHeadings(part: HTMLElement) {
  const headings = [part, ...part.querySelectorAll("h1, h2, h3, h4, h5, h6")];
  for (const heading of headings) {
    const level = Number(/^H([1-6])$/.exec(heading.tagName)?.[1]);
    if (level) heading.ariaLevel = String(Math.min(6, level + 2));
  }
}

function openWebLink(href: string) {
  if (!isSafeDiagramLink(href) || href.startsWith("#")) return;
  vantor.documents.openLink({ ...LINK_SOURCE, href }).catch(() => undefined);
}
