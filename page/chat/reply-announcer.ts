import { el } from "../shell/element";
import { gathered } from "../shell/gathered";

/** Of longer paragraphs only the beginning is read out. */
const ANNOUNCED_LENGTH = 600;
/** Screen readers are told of changes together, and read those in any order. */
const GATHER_MS = 500;
/** Time for a busy screen reader. Later nobody is to come upon the text a second time. */
const LASTS_MS = 5000;
/** Each has a beginning of its own. Very long blocks go on in further runs, which are left out. */
const PARAGRAPHS =
  ":scope > :not(ol, ul, .markdown-run), :scope > :is(ol, ul):not(.markdown-run) > li";

/** Has screen readers read a reply out while it is written, each word once. */
export function createReplyAnnouncer() {
  const element = el("div", { className: "visually-hidden", role: "log" });
  /** How many words of each paragraph are known. */
  const known = new WeakMap<Element, number>();
  let news: string[] = [];
  const tellSoon = gathered(tell, GATHER_MS);

  /** Takes what is new in these, by their names where they have some. */
  function add(paragraphs: Iterable<Element>, isSilent = false) {
    for (const paragraph of paragraphs) {
      const text = paragraph.ariaLabel ?? paragraph.textContent ?? "";
      const words = text.trim().slice(0, ANNOUNCED_LENGTH).match(/\S+/g) ?? [];
      if (!isSilent) news.push(...words.slice(known.get(paragraph)));
      known.set(paragraph, words.length);
    }
    if (news.length > 0) tellSoon();
  }

  function tell() {
    if (news.length === 0) return;
    const line = el("p", {}, news.join(" "));
    element.append(line);
    setTimeout(() => line.remove(), LASTS_MS);
    news = [];
  }

  return {
    element,
    /** A part of the reply has grown. What was there when the chat was opened isn't read out. */
    addPart(part: HTMLElement, isOpening: boolean) {
      // A diagram has a name. Its buttons and hidden notes are no part of the reply.
      const isWhole = part.ariaLabel !== null || part.childElementCount === 0;
      add(isWhole ? [part] : part.querySelectorAll(PARAGRAPHS), isOpening);
    },
    addQuestions(form: Element) {
      add([form, ...form.querySelectorAll(".question-card")]);
    },
    /** Another chat is on show. */
    restart() {
      news = [];
      element.replaceChildren();
    },
  };
}
