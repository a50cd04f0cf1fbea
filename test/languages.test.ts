import { expect, test } from "vitest";
import { installFakeServer } from "./language-servers";
import {
  caretLine,
  clickLine,
  hover,
  openFile,
  openProject,
  text,
  untilShown,
} from "./languages-app";
import { temporaryFolder } from "./temporary-folder";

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
  // Accepting the entry must replace the typed "colo", leaving "colour" and not "colocolour".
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
  // The whole "tea-ti" has to be replaced; if just the part after the hyphen were, the line would
  // read "tea-tea-time".
  await page.click(".cm-completionLabel >> text=tea-time");
  await expect.poll(() => text(page, ".cm-line:nth-child(5)")).toEqual(["tea-time"]);
  expect(server.received().length).toBeGreaterThan(5);

  // A server that was installed meanwhile can be started.
  const showCards = () => page.click('[data-settings="language"]');
  await page.click("#title-settings");
  await showCards();
  // A locator searches again at each use, so it still works after the settings have shown another
  // section.
  const card = page.locator('[data-slot="php"]');
  await expect.poll(() => card.textContent()).toContain("PHP — missing");
  // Installed only after the card has said "missing", so the start must find a program that was
  // not there before.
  installFakeServer(programs, "intelephense");
  await page.click('[data-settings="editor"]');
  await showCards();
  await card.getByRole("button", { name: "PHP start" }).click();
  await expect.poll(() => card.textContent()).toContain("PHP — active");
});
