/*
 * Follows one handoff document through several runs of the app on the same home folder, with a
 * fake engine on the search path that archives such files and removes them from disk. In between,
 * the engine is killed, the app is killed, and the document is restored. The steps build on each
 * other, so their order can't be changed.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import type { App } from "./app";
import { hear, isIdle, openChat, prepareHome, send } from "./chat-app";
import { installEngine, writeOldDocuments } from "./fakes/quorle-engine";
import { isRunning } from "./is-running";

const counts = (app: App) => app.page.evaluate(async () => (await vantor.quorle.index()).counts);
const indexed = "handoffs: 2  ·  plans: 0";

test("an agent goes on with work whose handoff the engine has archived, whatever ends in between", async () => {
  const { home, userData } = await prepareHome({ isAllowed: true });
  const bin = join(home, "bin");
  installEngine(bin);
  const handoff = ".vantor/handoff/app/monday.md";
  writeOldDocuments(userData, {
    [handoff]: "# Monday\n\nThe login works.\n\nThe logout is left to do.\n",
  });
  // Has to be there before the app starts, as it switches the engine on.
  writeFileSync(join(userData, "quorle.json"), '{"enabled":true}');
  const options = { home, env: { PATH: `${bin}${delimiter}${process.env.PATH}` } };
  // The newest engine process stands in the last line of the file, so this has to be read again
  // after a restart.
  const enginePid = () => Number(readFileSync(join(bin, "pids"), "utf8").trim().split("\n").at(-1));

  const { app } = await openChat(options);
  await send(app, "ask", { say: "Nothing to do." });
  await expect.poll(() => existsSync(join(userData, handoff))).toBe(false);
  // As agents append to it.
  appendFileSync(join(userData, handoff), "## i2\n\nThe icons are done.\n");
  await send(app, "ask", { callTool: "memory_recent", with: { project: "app" } });
  await hear(app, handoff);
  await expect.poll(() => isIdle(app)).toBe(true);
  const earlier = ".vantor/handoff/app/monday-2.md";
  await expect.poll(() => counts(app)).toContain(indexed);
  await expect.poll(() => existsSync(join(userData, earlier))).toBe(false);
  // The next tool call has to succeed although the engine has just died. The process id is read
  // afresh afterwards, and that process must be running.
  process.kill(enginePid(), "SIGKILL");
  await send(app, "ask", { callTool: "memory_get", with: { project: "app", path: earlier } });
  await hear(app, "The logout is left to do.");

  const pid = enginePid();
  expect(isRunning(pid)).toBe(true);
  // The app gets no chance to clean up here, and still the engine must not outlive it.
  await app.kill();
  await expect.poll(() => isRunning(pid)).toBe(false);

  const { app: again } = await openChat(options);
  await expect.poll(() => counts(again)).toContain(indexed);
  const find = () =>
    again.page.evaluate(async () => {
      // While the index isn't ready the search finds nothing. Undefined then makes the poll try
      // again instead of failing on a missing result.
      const [result] = (await vantor.memory.browse({ query: "monday" })).results;
      if (!result) return undefined;
      const { displayPath: pathHint, origin } = result;
      const { body } = await vantor.memory.open({ ...result, pathHint });
      return { origin, body };
    });
  await expect.poll(find).toEqual({
    origin: "archived",
    body: expect.stringContaining("The logout is left to do."),
  });
  const restored = await again.page.evaluate((request) => vantor.memory.restore(request), {
    project: "app",
    path: earlier,
    workspace: userData,
  });
  expect(restored).toEqual({ ok: true, message: "" });
  await again.kill();

  // The user keeps some of them in a repository.
  const tracked = ["handoff/app/team.md", "plans/done/app/team.md"].map(
    (path) => `.vantor/${path}`,
  );
  writeOldDocuments(userData, Object.fromEntries(tracked.map((path) => [path, "# Ours"])));
  const git = (...args: string[]) => execFileSync("git", args, { cwd: join(userData, ".vantor") });
  // Adding the files is enough to have them tracked, so no commit is made. Git resolves the
  // pattern itself, and its `*` reaches across folders, so it covers both paths.
  git("init", "-q");
  git("add", "*/team.md");
  // An untracked old file serves as the signal: once it has disappeared, archiving has run, and
  // whatever is still on disk was left there and is not merely waiting its turn.
  const old = ".vantor/handoff/app/sunday.md";
  writeOldDocuments(userData, { [old]: "# Sunday" });
  const { app: last } = await openChat(options);
  await send(last, "ask", { say: "Nothing to do." });
  await expect.poll(() => existsSync(join(userData, old))).toBe(false);
  expect(readFileSync(join(userData, earlier), "utf8")).toContain("The logout is left to do.");
  expect(readFileSync(join(userData, handoff), "utf8")).toContain("The icons are done.");
  expect(tracked.filter((path) => !existsSync(join(userData, path)))).toEqual([]);
  await last.stop();
  // An orderly stop ends the engine too, as the kill did before.
  expect(isRunning(enginePid())).toBe(false);
});
