/*
 * Runs the whole app twice on the same home folder and takes one document through finding,
 * reading, indexing, archiving and restoring. `projectMemory` writes the files before the first
 * start, and `find` sends a search through the page. The second start gets nothing from the first
 * but what lies on disk, so it shows that the archive outlives the process.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { expect, test } from "vitest";
import { type App, startApp } from "./app";
import { installEngine } from "./fakes/quorle-engine";
import { temporaryFolder } from "./temporary-folder";

const DAY_MS = 86_400_000;

/** A project whose documents lie in the shared folder and in its own. */
function projectMemory() {
  const home = temporaryFolder();
  const project = join(home, "work", "shop");
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
    // Both file times are set after the writing, which would stamp the file with the present time.
    // The result is 3 × 86,400,000 ms back.
    const old = new Date(Date.now() - 3 * DAY_MS);
    utimesSync(path, old, old);
    return path;
  };
  const userData = join(home, "Vantor Dev");
  const handoff = write(
    join(userData, ".vantor/handoff/shop/icons.md"),
    "# Icon fonts\nOne sheet for all.\n\nThe light theme is left.",
  );
  write(join(project, ".vantor/plans/draft/shop/release.md"), "# Release\nIn small steps.");
  // Names the project's folder to the app. The handoff lies in the app's own data folder and the
  // plan inside the project, so both places have to be read.
  const roots = [{ id: "5ea00000-0000-4000-8000-000000000000", path: project, visible: true }];
  write(join(userData, "projects.json"), JSON.stringify({ roots }));
  return { home, handoff };
}

async function find({ page }: App, words: string) {
  await page.fill("#memory-query", words);
  await page.keyboard.press("Enter");
}

test("finds and reads documents without an engine or an account, archives one into the index of a new engine, and restores it after a restart", async () => {
  const { home, handoff } = projectMemory();
  // Kept from before the archiving, to be compared with the restored file at the end.
  const text = readFileSync(handoff, "utf8");
  const programs = join(home, "programs");
  // `programs` comes first in the search path though no engine is there yet. One installed later
  // is thus within reach of the running app, without a new environment.
  const env = { PATH: [programs, process.env.PATH].join(delimiter) };
  const first = await startApp({ home, env });
  await first.page.click("#memory-link");
  await first.page.getByRole("button", { name: "Search shop" }).first().click();
  await first.page.getByRole("button", { name: "Release" }).waitFor();
  await find(first, "icon");
  await first.page.getByRole("button", { name: "Icon fonts" }).click();
  await first.page.getByText("The light theme is left.").waitFor();
  await first.page.keyboard.press("Escape");
  // Searching and reading have worked so far without an engine. Indexing does not, and the page
  // has to say what is needed.
  await first.page.getByRole("button", { name: "Index local Memory now" }).click();
  await first.page.getByText("Enable Memory in settings").waitFor();

  installEngine(programs);
  await first.page.click("#title-settings");
  await first.page.click("#settings-tab-memory");
  await first.page.getByLabel("Enable Vantor Memory").click();
  // The choice has to be stored before the indexing below, which would otherwise meet Memory still
  // switched off.
  await first.page.getByText("Saved.").waitFor();
  await first.page.click("#memory-link");
  await first.page.getByRole("button", { name: "Index local Memory now" }).click();
  await first.page.getByText("handoffs: 1").waitFor();
  await find(first, "icon");
  await first.page.getByRole("button", { name: "Icon fonts" }).hover();
  await first.page.getByRole("button", { name: "Archive memory" }).click();
  await first.page.getByRole("button", { name: "Archive", exact: true }).click();
  await first.page.getByText("Eligible documents archived locally.").waitFor();
  // The file is off the disk now, so the second run has to take its text from the archive.
  expect(existsSync(handoff)).toBe(false);
  await first.stop();

  const second = await startApp({ home, env });
  await second.page.click("#memory-link");
  await find(second, "icon");
  await second.page.getByRole("button", { name: "Icon fonts" }).click();
  await second.page.getByText("The light theme is left.").waitFor();
  await second.page.getByRole("dialog").getByRole("button", { name: "Restore" }).click();
  await second.page.locator("#vantor-confirm-accept").click();
  await second.page.getByText("Document restored to the local workspace.").waitFor();
  expect(readFileSync(handoff, "utf8")).toBe(text);
  await second.stop();
});
