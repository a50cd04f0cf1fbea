export const TASK_KINDS = [
  "npm",
  "cmake",
  "dotnet-build",
  "dotnet-test",
  "pytest",
  "ruff",
  "mypy",
] as const;

export type TaskKind = (typeof TASK_KINDS)[number];

/** Of a run: in bytes for the main process, in characters for the page. */
export const TASK_OUTPUT_CAP = 1_048_576;

export interface TaskSummary {
  /** Unique within its project only. */
  id: string;
  projectId: string;
  kind: TaskKind;
  /** The command line as the user reads it. */
  display: string;
  /** Below the project, with forward slashes; "." for the project's own folder. */
  relativeDirectory: string;
}

export interface TaskListResult {
  tasks: TaskSummary[];
  /** There are more than were looked for. */
  truncated: boolean;
}

/** A place in a file of the project that a task has complained about. Lines and columns begin at 0. */
export interface TaskDiagnostic {
  projectId: string;
  relativePath: string;
  line: number;
  character: number | null;
  /** As language servers count: 1 is an error, 2 a warning, 3 a note. */
  severity: 1 | 2 | 3;
  message: string;
  source: string;
  code: string | null;
}

/** Of the one task that runs, to every window. */
export type TaskEvent =
  | { kind: "output"; text: string }
  | {
      kind: "exit";
      /** Null when a signal ended it. */
      code: number | null;
      /** It printed more than is kept. */
      truncated: boolean;
      diagnostics?: TaskDiagnostic[];
    }
  | { kind: "cancelled" };
