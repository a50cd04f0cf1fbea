/*
 * Drives the editor with an installed TypeScript server through an error mark, a hover, a
 * completion and a jump to a definition. The steps build on each other in one open file, and the
 * test is skipped unless the environment names the folder of the server.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import {
  caretLine,
  clickLine,
  hover,
  openFile,
  openProject,
  text,
  untilShown,
} from "./languages-app";

/** A folder in which the packages of real servers are installed. */
const installed = process.env.VANTOR_REAL_LANGUAGE_SERVERS;

test.skipIf(!installed)("works with the real server of TypeScript", async () => {
  const files = {
    "tsconfig.json": "{}",
    "colour.ts": "/** How it looks. */\nexport const colour: number = 1;\n",
    "main.ts": 'import { colour } from "./colour";\n\nconst wrong: string = colour;\n',
  };
  const { page } = await openProject(files, join(installed ?? "", "node_modules/.bin"));
  await openFile(page, "main.ts");
  await page.waitForSelector(".cm-lintRange-error", { timeout: 45_000 });
  await expect.poll(() => text(page, ".cm-lintRange-error")).toEqual(["wrong"]);
  await untilShown(page, ".editor-hover", () => hover(page, "wrong"));
  await expect
    .poll(() => text(page, ".editor-hover"))
    .toEqual([expect.stringContaining("const wrong")]);

  await clickLine(page, 2);
  // The name comes from the other file, so toFixed can be offered only if the server knows that
  // colour is a number.
  await page.keyboard.type("colour.toFi");
  await untilShown(page, ".cm-completionLabel", () => page.keyboard.press("Control+Space"));
  await expect.poll(() => text(page, ".cm-completionLabel")).toContain("toFixed");
  await page.keyboard.press("Escape");
  // Takes the caret back from the unfinished toFi to colour, the name whose definition F12 is to
  // find.
  await page.keyboard.press("Home");
  await page.keyboard.press("F12");
  await page.waitForSelector('.cm-content[aria-label="colour.ts"]');
  await expect.poll(() => caretLine(page)).toBe("export const colour: number = 1;");
});
