/*
 * Runs real scripts through the project tasks and checks the events that are emitted about them.
 * `stage` writes a project with its `package.json`, collects the events in a list and gives
 * helpers that read this list. A run answers as soon as the task has started, so a test has to
 * wait for `ended` before it looks at the outcome. Processes, output limits and the choice of
 * projects are tried with real files and programs.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { TaskEvent } from "../../common/tasks";
import { isRunning } from "../../test/is-running";
import { temporaryFolder } from "../../test/temporary-folder";
import type { ProjectRoot } from "../projects/project-roots";
import { createProjectTasks } from "./project-tasks";

const TIMEOUT_MS = 60_000;
/**
 * Gives up 5 seconds before the test does, so that the reason for the waiting is reported and not
 * a bare timeout.
 */
const patiently = { timeout: TIMEOUT_MS - 5000, interval: 50 };

/** A project whose scripts npm runs, and what the windows are told of them. */
function stage(scripts: Record<string, string>, files: Record<string, string> = {}) {
  const path = temporaryFolder();
  writeFileSync(join(path, "package.json"), JSON.stringify({ scripts }));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(path, name), text);
  const project: ProjectRoot = { id: "11111111-1111-4111-8111-111111111111", path, visible: true };
  // The same list is handed out on each load, so a test changes the projects by changing this
  // list.
  const projects = [project];
  const events: TaskEvent[] = [];
  const tasks = createProjectTasks({
    loadProjects: async () => projects,
    emit: async (event) => void events.push(event),
  });
  // Answers with the latest event that isn't output. After a second run it would find the end of
  // the first one at once.
  const ended = () =>
    vi.waitFor(() => found(events.findLast(({ kind }) => kind !== "output")), patiently);
  return {
    project,
    projects,
    path,
    tasks,
    events,
    ended,
    run: (taskId: string) => tasks.run({ projectId: project.id, taskId }),
    // Joined, because output may arrive in pieces that are cut anywhere.
    output: () => events.map((event) => (event.kind === "output" ? event.text : "")).join(""),
  };
}

/**
 * Throws instead of answering `undefined`, which is what makes `waitFor` try again.
 */
function found<T>(value: T | undefined): T {
  if (value === undefined) throw new Error("Nothing yet");
  return value;
}

test(
  "a real script's output arrives, then how it ended and what it complained about",
  async () => {
    const script = "echo 'a.js:2:3: error: Zu spät' >&2; echo plain: $NO_COLOR; exit 3";
    const { run, ended, output, events } = stage({ check: script }, { "a.js": "" });
    expect(await run("check")).toEqual({ available: true });
    // The first run has answered but its script hasn't ended, so the second is refused.
    await expect(run("check")).rejects.toThrow("A task is already running");
    expect(await ended()).toMatchObject({
      kind: "exit",
      code: 3,
      truncated: false,
      diagnostics: [{ relativePath: "a.js", line: 1, character: 2, message: "Zu spät" }],
    });
    expect(output()).toContain("Zu spät\n");
    expect(output()).toContain("plain: 1\n");
    expect(events.at(-1)?.kind).toBe("exit");
    // Once the end has been told, the next task may start.
    expect(await run("check")).toEqual({ available: true });
  },
  TIMEOUT_MS,
);

test(
  "cancelling ends a stubborn task with all that it has started",
  async () => {
    // Both shells ignore TERM, so asking politely doesn't end them. Each writes its own process id
    // to a file: the single quotes leave the inner `$$` to the inner shell.
    const stubborn = `trap "" TERM; sh -c 'trap "" TERM; echo $$ > inner; while :; do sleep 0.1; done' & echo $$ > outer; wait; wait`;
    const { run, tasks, path, ended } = stage({ serve: "sh serve.sh" }, { "serve.sh": stubborn });
    await run("serve");
    // The file exists for a moment before the id is in it. An empty text would become 0 and pass
    // for an id, while `x` becomes NaN and is tried again.
    const pidIn = (name: string) => Number(readFileSync(join(path, name), "utf8").trim() || "x");
    const pids = await vi.waitFor(() => {
      const both = [pidIn("outer"), pidIn("inner")];
      if (both.some(Number.isNaN)) throw new Error("Not started yet");
      return both;
    }, patiently);
    // The id of another project must leave the task running.
    tasks.cancelIfProject("22222222-2222-4222-8222-222222222222");
    expect(pids.map(isRunning)).toEqual([true, true]);
    tasks.cancel();
    expect(await ended()).toEqual({ kind: "cancelled" });
    // The processes may outlive the event for a moment, hence the waiting.
    await vi.waitFor(() => expect(pids.map(isRunning)).toEqual([false, false]), patiently);
  },
  TIMEOUT_MS,
);

test.each([
  ["all of it", 1_048_576, false],
  ["none of the byte too many", 1_048_577, true],
])(
  "of output at the limit %s is told",
  async (_case, bytes, truncated) => {
    const { project, tasks, events, ended, output } = stage({});
    // In place of npm, whose own lines would count as well.
    const bin = join(project.path, "tools");
    mkdirSync(bin);
    // Prints exactly as many letters as asked for; `\\0` reaches `tr` as `\0`.
    writeFileSync(join(bin, "pytest"), `#!/bin/sh\nhead -c ${bytes} /dev/zero | tr '\\0' x\n`, {
      mode: 0o755,
    });
    writeFileSync(join(project.path, "pytest.ini"), "");
    // Shares the list of events with the stage, so `ended` and `output` work for it too, but finds
    // the script above as `pytest`.
    const small = createProjectTasks({
      loadProjects: async () => [project],
      emit: async (event) => void events.push(event),
      env: { PATH: `${bin}:${process.env.PATH}` },
    });
    const [task] = (await tasks.list({ projectId: project.id })).tasks;
    await small.run({ projectId: project.id, taskId: found(task).id });
    // One byte too many is dropped and sets `truncated`, but the task still runs to its end with
    // code 0.
    expect(await ended()).toEqual({ kind: "exit", code: 0, truncated });
    expect(output().length).toBe(1_048_576);
  },
  TIMEOUT_MS,
);

test("only what is found in a visible project runs, by a program that exists", async () => {
  const { project, projects, path, run } = stage({ hello: "touch ran" });
  await expect(run("other")).rejects.toThrow("Unknown task");
  // The project's folder is the whole `PATH`, and it holds no `npm`.
  const withoutNpm = createProjectTasks({
    loadProjects: async () => projects,
    emit: async () => undefined,
    env: { PATH: path },
  });
  const request = { projectId: project.id, taskId: "hello" };
  expect(await withoutNpm.run(request)).toEqual({ available: false });
  // Both sets of tasks load this list, so the project is hidden from both at once.
  projects.splice(0, 1, { ...project, visible: false });
  await expect(run("hello")).rejects.toThrow("Unknown project");
  await expect(withoutNpm.list({ projectId: project.id })).rejects.toThrow("Unknown project");
  // The script would have left this file if one of the refused runs had started it.
  expect(existsSync(join(path, "ran"))).toBe(false);
});

test("lists the tasks of all visible projects in one order", async () => {
  const { project, projects, tasks } = stage({ b: "x", a: "x" });
  const other = stage({ c: "x" }).project;
  const ids = ["33333333-3333-4333-8333-333333333333", "00000000-0000-4000-8000-000000000000"];
  projects.push({ ...other, id: ids[0] as string, visible: false });
  projects.push({ ...other, id: ids[1] as string });
  // A folder that doesn't exist is left out without failing the list.
  projects.push({ ...other, id: ids[0] as string, path: "/nowhere" });
  const { tasks: listed, truncated } = await tasks.list({ projectId: project.id });
  // The project with the lower id comes first although it was added later; within a project `a`
  // precedes `b`, unlike in `package.json`.
  expect(listed.map(({ display }) => display)).toEqual(["npm run c", "npm run a", "npm run b"]);
  // These keys and no others: the full path of the folder isn't among them.
  expect(Object.keys(found(listed[0])).sort()).toEqual([
    "display",
    "id",
    "kind",
    "projectId",
    "relativeDirectory",
  ]);
  expect(truncated).toBe(false);
});
