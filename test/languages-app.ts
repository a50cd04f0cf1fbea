/*
 * Starts the app on a project written to a temporary home and drives its editor with mouse and
 * keyboard. `openProject` comes first and yields the page that the other helpers take; `openFile`
 * must follow before lines can be clicked or words hovered over. Helpers that only read return
 * what is shown at that moment, so callers poll them.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startApp } from "./app";
import { temporaryFolder } from "./temporary-folder";

const PROJECT = "00000000-0000-4000-8000-00000000000a";

/** Vantor with one project, on a machine that has the programs of one folder. */
export async function openProject(files: Record<string, string>, programs: string) {
  const home = temporaryFolder();
  const project = join(home, "app");
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(project, path)), { recursive: true });
    writeFileSync(join(project, path), text);
  }
  const roots = [{ id: PROJECT, path: project, visible: true }];
  mkdirSync(join(home, "Vantor Dev"));
  // The list of projects has to be there before the start, since nothing adds the project
  // afterwards.
  writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots }));
  // The given folder stands first in PATH, so a fake in it wins over an installed program of the
  // same name.
  const app = await startApp({
    home,
    env: { HOME: home, PATH: `${programs}${delimiter}${process.env.PATH}` },
  });
  onTestFinished(app.stop);
  return { ...app, project };
}

export async function openFile(page: Page, name: string) {
  await page.keyboard.press("Control+p");
  await page.fill("#go-to-file-query", name);
  await page.click(`#go-to-file-list >> text=${name}`);
  // The label carries the file's name, so an editor still showing another file does not count.
  await page.waitForSelector(`.cm-content[aria-label="${name}"]`);
}

export const text = (page: Page, place: string) => page.locator(place).allTextContents();
export const caretLine = (page: Page) => page.locator(".cm-activeLine").first().textContent();

/** A cold server answers after a while, and the editor does not ask again by itself. */
export async function untilShown(page: Page, place: string, ask: () => Promise<unknown>) {
  await expect
    .poll(
      async () => {
        // Asked anew in every round, so `ask` must bear repetition.
        await ask();
        await page.waitForTimeout(1000);
        return page.locator(place).count();
      },
      { timeout: 45_000 },
    )
    .toBeGreaterThan(0);
}

export async function clickLine(page: Page, line: number) {
  // What is shown at the pointer would take the click.
  await page.mouse.move(0, 0);
  await page.waitForSelector(".editor-hover", { state: "detached" });
  // Lines count from 1 among those that the editor has rendered, which suits short files.
  await page.click(`.cm-line:nth-child(${line})`);
}

export async function hover(page: Page, word: string) {
  // Leaving first makes a repeated hover a new movement of the pointer, even over the same word.
  await page.mouse.move(0, 0);
  await page.locator(`.cm-content >> text=${word}`).first().hover();
}
