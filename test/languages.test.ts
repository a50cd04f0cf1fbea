import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { installFakeServer } from "./language-servers";
import { temporaryFolder } from "./temporary-folder";

const PROJECT = "00000000-0000-4000-8000-00000000000a";
/** A folder in which TypeScript's, Python's and the web's servers are installed. */
const realServers = process.env.VANTOR_REAL_LANGUAGE_SERVERS;
if (!realServers) console.info("VANTOR_REAL_LANGUAGE_SERVERS is not set: no real language server");

/** Vantor with one project, on a machine that has the programs of one folder. */
async function openProject(files: Record<string, string>, programs: string) {
  const home = temporaryFolder();
  const project = join(home, "app");
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(project, path)), { recursive: true });
    writeFileSync(join(project, path), text);
  }
  const roots = [{ id: PROJECT, path: project, visible: true }];
  mkdirSync(join(home, "Vantor Dev"));
  writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots }));
  const app = await startApp({
    home,
    env: { HOME: home, PATH: `${programs}${delimiter}${process.env.PATH}` },
  });
  onTestFinished(app.stop);
  return { ...app, project };
}

async function openFile(page: Page, name: string) {
  await page.keyboard.press("Control+p");
  await page.fill("#go-to-file-query", name);
  await page.click(`#go-to-file-list >> text=${name}`);
  await page.waitForSelector(`.cm-content[aria-label="${name}"]`);
}

const text = (page: Page, place: string) => page.locator(place).allTextContents();
const caretLine = (page: Page) => page.locator(".cm-activeLine").first().textContent();

/** A cold server answers after a while, and the editor does not ask again by itself. */
async function untilShown(page: Page, place: string, ask: () => Promise<unknown>) {
  await expect
    .poll(
      async () => {
        await ask();
        await page.waitForTimeout(1000);
        return page.locator(place).count();
      },
      { timeout: 45_000 },
    )
    .toBeGreaterThan(0);
}

async function clickLine(page: Page, line: number) {
  // What is shown at the pointer would take the click.
  await page.mouse.move(0, 0);
  await page.waitForSelector(".editor-hover", { state: "detached" });
  await page.click(`.cm-line:nth-child(${line})`);
}

async function hover(page: Page, word: string) {
  await page.mouse.move(0, 0);
  await page.locator(`.cm-content >> text=${word}`).first().hover();
}

test("marks mistakes, explains, completes, finds and formats what the user types", async () => {
  const programs = temporaryFolder();
  const server = installFakeServer(programs, "typescript-language-server");
  const files = {
    "a.ts": "const colour = 1;\n\nmistake\nprint(colour) // tea-time\n\n{\n  x\n}\n",
  };
  const { page } = await openProject(files, programs);
  await openFile(page, "a.ts");
  await page.waitForSelector(".cm-lintRange-error");
  await expect.poll(() => text(page, ".cm-lintRange-error")).toEqual(["mistake"]);

  await untilShown(page, ".editor-hover", () => hover(page, "mistake"));
  await expect.poll(() => text(page, ".editor-hover")).toEqual(["mistake"]);

  // What was typed a moment ago is known to the server already.
  await clickLine(page, 2);
  await page.keyboard.type("colo");
  await page.click(".cm-completionLabel >> text=colour");
  await expect.poll(() => text(page, ".cm-line:nth-child(2)")).toEqual(["colour"]);

  await page.keyboard.press("F12");
  await expect.poll(() => caretLine(page)).toBe("const colour = 1;");
  await page.keyboard.press("Shift+F12");
  await expect.poll(() => text(page, "#editor-status")).toEqual([expect.stringContaining("3 ref")]);

  await page.keyboard.press("End");
  await page.keyboard.type("    // end");
  await page.keyboard.press("Shift+Alt+F");
  await expect.poll(() => caretLine(page)).toBe("const colour = 1; // end");
  await page.keyboard.press("Control+z");
  await expect.poll(() => caretLine(page)).toBe("const colour = 1;    // end");

  const options = server.received().findLast(({ method }) => method === "textDocument/formatting");
  expect(options?.params?.options).toEqual({ tabSize: 2, insertSpaces: true });

  // A name is completed as a whole, however many words it has.
  await clickLine(page, 5);
  await page.keyboard.type("tea-ti");
  // What it means is to be seen beside the list.
  await page.locator(".cm-completionInfo em >> text=word").hover();
  await page.click(".cm-completionLabel >> text=tea-time");
  await expect.poll(() => text(page, ".cm-line:nth-child(5)")).toEqual(["tea-time"]);
  expect(server.received().length).toBeGreaterThan(5);

  // A server that was installed meanwhile can be started.
  const showCards = () => page.click('[data-settings="language"]');
  await page.click("#title-settings");
  await showCards();
  const card = page.locator('[data-slot="php"]');
  await expect.poll(() => card.textContent()).toContain("PHP — missing");
  installFakeServer(programs, "intelephense");
  await page.click('[data-settings="editor"]');
  await showCards();
  await card.getByRole("button", { name: "PHP start" }).click();
  await expect.poll(() => card.textContent()).toContain("PHP — active");
});

test.skipIf(!realServers)("works with the real server of TypeScript", async () => {
  const files = {
    "tsconfig.json": "{}",
    "colour.ts": "/** How it looks. */\nexport const colour: number = 1;\n",
    "main.ts": 'import { colour } from "./colour";\n\nconst wrong: string = colour;\n',
  };
  const { page } = await openProject(files, join(realServers ?? "", "node_modules/.bin"));
  await openFile(page, "main.ts");
  await page.waitForSelector(".cm-lintRange-error", { timeout: 45_000 });
  await expect.poll(() => text(page, ".cm-lintRange-error")).toEqual(["wrong"]);
  await untilShown(page, ".editor-hover", () => hover(page, "wrong"));
  await expect
    .poll(() => text(page, ".editor-hover"))
    .toEqual([expect.stringContaining("const wrong")]);

  await clickLine(page, 2);
  await page.keyboard.type("colour.toFi");
  await untilShown(page, ".cm-completionLabel", () => page.keyboard.press("Control+Space"));
  await expect.poll(() => text(page, ".cm-completionLabel")).toContain("toFixed");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Home");
  await page.keyboard.press("F12");
  await page.waitForSelector('.cm-content[aria-label="colour.ts"]');
  await expect.poll(() => caretLine(page)).toBe("export const colour: number = 1;");
});
