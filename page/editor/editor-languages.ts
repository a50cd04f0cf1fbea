import { css } from "@codemirror/lang-css";
import { html } from "@codemirror/lang-html";
import { javascript } from "@codemirror/lang-javascript";
import { json } from "@codemirror/lang-json";
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { python } from "@codemirror/lang-python";
import type { LanguageSupport } from "@codemirror/language";

/** Tried in this order against the end of the lower-case name. */
const GRAMMARS: [ending: RegExp, grammar: () => LanguageSupport][] = [
  [/\.tsx$/, () => javascript({ typescript: true, jsx: true })],
  [/\.ts$/, () => javascript({ typescript: true })],
  [/\.jsx$/, () => javascript({ jsx: true })],
  [/\.[mc]?js$/, () => javascript()],
  [/\.json$/, json],
  [/\.html?$/, html],
  [/\.css$/, css],
  [/\.(md|markdown)$/, () => markdown({ base: markdownLanguage, codeLanguages: fencedLanguage })],
  [/\.py$/, python],
];

const FENCE_NAMES: Partial<Record<string, string>> = {
  javascript: "js",
  typescript: "ts",
  python: "py",
};

/** Code blocks name their language, or an ending. */
function fencedLanguage(info: string) {
  return languageFor(`.${FENCE_NAMES[info] ?? info}`)?.language ?? null;
}

/** Nothing for a file that is shown as plain text. */
export function languageFor(name: string): LanguageSupport | undefined {
  const lowerCase = name.toLowerCase();
  return GRAMMARS.find(([ending]) => ending.test(lowerCase))?.[1]();
}
