/** An agent may end its reply with `<!--vantor-title: Short Title-->`, which is never shown. */
const TITLE_PREFIX = "<!--vantor-title:";

const TITLE_WORDS = 4;
const TITLE_LENGTH = 100;

/** Whole lines without the title marker. */
export function visibleAssistantLines(lines: string): string {
  const marker = lines.indexOf(TITLE_PREFIX);
  return marker < 0 ? lines : lines.slice(0, marker);
}

/** A text without the title marker, within which it may end. */
export function visibleAssistantText(text: string): string {
  if (text.includes(TITLE_PREFIX)) return visibleAssistantLines(text);
  for (let length = 1; length < TITLE_PREFIX.length; length += 1) {
    if (text.endsWith(TITLE_PREFIX.slice(0, length))) return text.slice(0, -length);
  }
  return text;
}

/** The title that a reply proposes, or null. */
export function conversationTitleMetadata(text: string): string | null {
  const marker = text.lastIndexOf(TITLE_PREFIX);
  const start = marker + TITLE_PREFIX.length;
  const end = marker < 0 ? -1 : text.indexOf("-->", start);
  if (end < 0) return null;
  return shortChatTitle(withoutControlCharacters(text.slice(start, end))) || null;
}

/** Tabs and line breaks stay. */
function withoutControlCharacters(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  return text.replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, " ");
}

/** The first words of a text, as many as make a title. */
export function shortChatTitle(text: string): string {
  let title = "";
  for (const word of text.split(/\s+/).filter(Boolean).slice(0, TITLE_WORDS)) {
    if (title.length + word.length > TITLE_LENGTH) break;
    title = title === "" ? word : `${title} ${word}`;
  }
  return title;
}

const PREVIEW_LENGTH = 120;

/** One line of a reply for the list of chats. */
export function boundedConversationPreview(text: string): string {
  const line = withoutControlCharacters(visibleAssistantText(text)).trim();
  return line.length > PREVIEW_LENGTH ? `${line.slice(0, PREVIEW_LENGTH)}…` : line;
}
