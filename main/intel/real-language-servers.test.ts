/*
 * Runs installed language servers behind the app's own language features and checks what comes
 * back. An environment variable names the folder that holds the programs, and without it the tests
 * are skipped. A test opens projects, points a slot at a program, opens a document and then polls,
 * because a freshly started server may not have its full answer at once.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import type { LanguageSlotId } from "../../common/language-slots";
import { openProjects } from "../../test/language-servers";

/** A folder in which the packages of real servers are installed. */
const installed = process.env.VANTOR_REAL_LANGUAGE_SERVERS;
if (!installed) console.info("VANTOR_REAL_LANGUAGE_SERVERS is not set: no real language server");

/**
 * Shorter than the tests' own 60 seconds, so that a poll can give up and report its mismatch
 * first.
 */
const PATIENT = { timeout: 45_000 };

/** In each text "|" is where the user asks. */
const CASES: [LanguageSlotId, string, string, string, string][] = [
  ["typescript", "typescript-language-server", "a.ts", "const size = 1;\nsize.toFi|", "toFixed"],
  ["python", "pyright-langserver", "a.py", "colour = 1\ncolo|", "colour"],
  ["css", "vscode-css-language-server", "a.css", "a { colo| }", "color"],
  ["css", "vscode-css-language-server", "a.scss", "a { colo| }", "color"],
  ["html", "vscode-html-language-server", "a.html", "<sectio|", "section"],
];

test.skipIf(!installed).each(CASES)(
  "%s: %s completes what is typed in %s",
  { timeout: 60_000 },
  async (slot, program, name, marked, expected) => {
    const app = openProjects();
    await app.use(slot, { path: join(installed ?? "", "node_modules/.bin", program) });
    const document = app.open(name, marked.replace("|", ""));
    const lines = marked.slice(0, marked.indexOf("|")).split("\n");
    const position = { line: lines.length - 1, character: lines.at(-1)?.length ?? 0 };
    // A missing answer becomes an empty list, which lets the poll ask again.
    const labels = async () => {
      const answer = await app.languageFeatures.complete({ ...document, ...position });
      return answer?.items.map(({ label }) => label) ?? [];
    };
    await expect.poll(labels, PATIENT).toContain(expected);
  },
);

test.skipIf(!installed)(
  "typescript: one server for two projects",
  { timeout: 60_000 },
  async () => {
    const app = openProjects(["one", "two"]);
    const server = join(installed ?? "", "node_modules/.bin/typescript-language-server");
    await app.use("typescript", { path: server });
    const { languageFeatures, marks, projects } = app;
    for (const [index, project] of projects.entries()) {
      // The marks are looked up by name alone, so each project needs a name of its own.
      const name = `a${index}.ts`;
      // The second space is there for the formatter, which removes it between characters 5 and 7;
      // the number given to a string causes error 2322 at character 7.
      const document = app.open(name, "const  size: string = 1;\nsize;\n", project);
      await expect
        .poll(() => marks.get(name)?.diagnostics, PATIENT)
        .toMatchObject([
          { severity: 1, line: 0, character: 7, code: "2322", source: "typescript" },
        ]);
      const position = { ...document, line: 1, character: 2 };
      const definition = { ...document, line: 0, character: 7 };
      await expect
        .poll(() => languageFeatures.define(position), PATIENT)
        .toEqual({ targets: [definition] });
      expect((await languageFeatures.references(position))?.targets).toEqual([
        definition,
        { ...document, line: 1, character: 0 },
      ]);
      expect((await languageFeatures.hover(position))?.blocks[0]?.value).toContain("size: string");
      expect((await languageFeatures.format({ ...document, indentUnit: null }))?.edits).toEqual([
        { startLine: 0, startCharacter: 5, endLine: 0, endCharacter: 7, newText: " " },
      ]);
    }
  },
);
