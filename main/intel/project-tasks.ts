import type { ChildProcess } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import { resolveExecutableName, scrubbedEnvironment } from "../../base/executables";
import { endProcessGroup, processEnd, spawnInGroup } from "../../base/process-group";
import {
  TASK_OUTPUT_CAP,
  type TaskEvent,
  type TaskListResult,
  type TaskSummary,
} from "../../common/tasks";
import { createPacedPush } from "../core/paced-push";
import type { ProjectRoot } from "../projects/project-roots";
import { compareNames, realFolder } from "../projects/root-jail";
import { parseTaskDiagnostics, validateTaskDiagnostics } from "./task-diagnostics";
import { type DiscoveredTask, discoverTasks } from "./task-discovery";

const MAX_PROJECTS = 100;
const MAX_TASKS = 1000;
const EVENT_LENGTH = 16 * 1024;

interface ProjectTasksInput {
  loadProjects(): Promise<readonly ProjectRoot[]>;
  /** Settles when every window has taken it. */
  emit(event: TaskEvent): Promise<void>;
  env?: NodeJS.ProcessEnv;
}

interface TaskRun {
  projectId: string;
  child: ChildProcess;
  hasEnded: boolean;
  isCancelled: boolean;
}

export type ProjectTasks = ReturnType<typeof createProjectTasks>;

/**
 * Finds what can be run in the visible projects, and runs one task at a time for all windows. A task
 * is asked for by its id alone, and looked up anew: no page ever says what is run.
 */
export function createProjectTasks({ loadProjects, emit, env = process.env }: ProjectTasksInput) {
  let isStarting = false;
  let live: TaskRun | undefined;

  async function visibleProjects(wantedId: string) {
    const visible = (await loadProjects()).filter((project) => project.visible);
    const wanted = visible.find(({ id }) => id === wantedId);
    if (!wanted) throw new Error("Unknown project");
    return { wanted, others: visible.filter((project) => project !== wanted) };
  }

  async function list({ projectId }: { projectId: string }): Promise<TaskListResult> {
    const { wanted, others } = await visibleProjects(projectId);
    // The project that was asked for gets its share of the limits first.
    const projects = [wanted, ...others];
    const tasks: DiscoveredTask[] = [];
    let truncated = projects.length > MAX_PROJECTS;
    for (const { id, path } of projects.slice(0, MAX_PROJECTS)) {
      if (tasks.length >= MAX_TASKS) {
        truncated = true;
        break;
      }
      const root = await realFolder(path).catch(() => undefined);
      if (root === undefined) continue;
      const found = await discoverTasks({ id, root }, MAX_TASKS - tasks.length);
      tasks.push(...found.tasks);
      truncated ||= found.truncated;
    }
    return { tasks: tasks.sort(compareTasks).map(summaryOf), truncated };
  }

  async function run(request: { projectId: string; taskId: string }) {
    if (isStarting || live) throw new Error("A task is already running");
    isStarting = true;
    try {
      return { available: await start(request) };
    } finally {
      isStarting = false;
    }
  }

  /** False when the program that runs the task can't be found. */
  async function start({ projectId, taskId }: { projectId: string; taskId: string }) {
    const { wanted } = await visibleProjects(projectId);
    const root = await realFolder(wanted.path);
    const { tasks } = await discoverTasks({ id: projectId, root }, MAX_TASKS);
    const task = tasks.find(({ id }) => id === taskId);
    if (!task) throw new Error("Unknown task");

    const searchPath = (process.platform === "win32" && env.Path) || env.PATH || "";
    const file = resolveExecutableName(task.executable, searchPath, { pathExt: env.PATHEXT });
    if (file === undefined) return false;

    // Some tools colour their output wherever it goes, and the panel shows plain text.
    const child = startProgram(file, task, { ...scrubbedEnvironment(env), NO_COLOR: "1" });
    const ended = processEnd(child);
    if (child.pid === undefined) {
      // Why it did not start is told a moment later.
      ended.catch((error) => console.warn("A task could not be started:", error));
      throw new Error("Task failed");
    }
    live = { projectId, child, hasEnded: false, isCancelled: false };
    void follow(live, ended, { root, cwd: task.cwd });
    return true;
  }

  /** Tells the windows what it prints, and how it ended once they have taken all of that. */
  async function follow(
    task: TaskRun,
    ended: ReturnType<typeof processEnd>,
    place: { root: string; cwd: string },
  ) {
    const output = createPacedPush({
      deliver: (text) => emit({ kind: "output", text }),
      pieceLength: EVENT_LENGTH,
    });
    const kept = keepOutput(task.child, output.push);
    const code = await ended.then(
      (end) => end.code,
      () => null,
    );
    task.hasEnded = true;
    const { bytes, truncated } = kept();
    const diagnostics = task.isCancelled
      ? []
      : await validateTaskDiagnostics(parseTaskDiagnostics(bytes), {
          projectId: task.projectId,
          ...place,
        }).catch(() => []);
    output.end(() => {
      live = undefined;
      const found = diagnostics.length > 0 ? { diagnostics } : {};
      void emit(
        task.isCancelled ? { kind: "cancelled" } : { kind: "exit", code, truncated, ...found },
      );
    });
  }

  function cancel() {
    if (!live) return;
    live.isCancelled = true;
    if (!live.hasEnded) endProcessGroup(live.child);
  }

  return {
    list,
    run,
    /** Ends it with all that it has started. One that is only being looked up goes on. */
    cancel,
    cancelIfProject(projectId: string) {
      if (live?.projectId === projectId) cancel();
    },
  };
}

function startProgram(file: string, { args, cwd }: DiscoveredTask, env: NodeJS.ProcessEnv) {
  try {
    return spawnInGroup(file, args, { cwd, env, stdio: ["ignore", "pipe", "pipe"] });
  } catch (error) {
    console.warn("A task could not be started:", error);
    throw new Error("Task failed");
  }
}

/** Hands on what a program prints, up to the limit, and keeps it for whoever reads it at the end. */
function keepOutput(child: ChildProcess, push: (text: string) => void) {
  const pieces: Buffer[] = [];
  let length = 0;
  let truncated = false;
  for (const stream of [child.stdout, child.stderr]) {
    // A letter may arrive in two halves.
    const decoder = new StringDecoder("utf8");
    stream?.on("data", (piece: Buffer) => {
      const rest = piece.subarray(0, TASK_OUTPUT_CAP - length);
      truncated ||= rest.length < piece.length;
      if (rest.length === 0) return;
      length += rest.length;
      pieces.push(rest);
      push(decoder.write(rest));
    });
  }
  return () => ({ bytes: Buffer.concat(pieces), truncated });
}

function compareTasks(one: TaskSummary, other: TaskSummary): number {
  return (
    compareNames(one.projectId, other.projectId) ||
    compareNames(one.relativeDirectory, other.relativeDirectory) ||
    compareNames(one.display, other.display) ||
    compareNames(one.id, other.id)
  );
}

function summaryOf({ id, projectId, kind, display, relativeDirectory }: DiscoveredTask) {
  return { id, projectId, kind, display, relativeDirectory };
}
