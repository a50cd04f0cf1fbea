import { LanguageDescription, type LanguageSupport } from "@codemirror/language";
import { Compartment, type Extension } from "@codemirror/state";
import { ViewPlugin } from "@codemirror/view";

/** Each is read and built when the first such file is opened: their tables are large. */
const LANGUAGES: LanguageDescription[] = [
  language("tsx", ["tsx"], () => loadJavascript({ typescript: true, jsx: true })),
  language("typescript", ["ts", "mts", "cts"], () => loadJavascript({ typescript: true })),
  language("jsx", ["jsx"], () => loadJavascript({ jsx: true })),
  language("javascript", ["js", "mjs", "cjs"], () => loadJavascript()),
  language("json", ["json"], async () => (await import("@codemirror/lang-json")).json()),
  language("html", ["html", "htm"], async () => (await import("@codemirror/lang-html")).html()),
  language("css", ["css"], async () => (await import("@codemirror/lang-css")).css()),
  language("markdown", ["md", "markdown"], async () => {
    const { markdown, markdownLanguage } = await import("@codemirror/lang-markdown");
    return markdown({ base: markdownLanguage, codeLanguages: LANGUAGES });
  }),
  language("python", ["py"], async () => (await import("@codemirror/lang-python")).python()),
];

function language(name: string, extensions: string[], load: () => Promise<LanguageSupport>) {
  // Code blocks in a text name their language, or an ending.
  return LanguageDescription.of({ name, alias: extensions, extensions, load });
}

async function loadJavascript(options?: { typescript?: boolean; jsx?: boolean }) {
  return (await import("@codemirror/lang-javascript")).javascript(options);
}

/** Nothing for a file that is shown as plain text. */
export function languageFor(name: string): LanguageDescription | null {
  return LanguageDescription.matchFilename(LANGUAGES, name.toLowerCase());
}

/** For a file that is about to be opened: its text and its colours are there at once then. */
export async function prepareLanguage(name: string): Promise<void> {
  await languageFor(name)?.load();
}

/** What an editor knows of the file's language. A text that came first is coloured afterwards. */
export function languageExtension(name: string): Extension {
  const found = languageFor(name);
  if (!found) return [];
  if (found.support) return found.support;
  const place = new Compartment();
  const whenLoaded = ViewPlugin.define((view) => {
    found.load().then((support) => {
      view.dispatch({ effects: place.reconfigure(support) });
    }, console.error);
    return {};
  });
  return place.of(whenLoaded);
}
