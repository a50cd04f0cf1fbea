import {
  changing,
  flag,
  type ToolProperty,
  text,
  texts,
  tool,
  wholeNumber,
} from "./tool-descriptor";

export const WORKSPACE_TOOL_NAMES = [
  "workspace_search",
  "workspace_find_files",
  "workspace_read_file",
] as const;
export const GIT_TOOL_NAMES = ["git_status", "git_log", "git_show", "git_diff"] as const;
export const MEMORY_TOOL_NAMES = [
  "memory_search",
  "memory_recent",
  "memory_get",
  "memory_relationships",
] as const;
export const WORKSPACE_MOVE_TOOL_NAME = "workspace_move_file";
export const WORKSPACE_EXTERNAL_WRITE_TOOL_NAME = "workspace_write_external_file";

export type GitToolName = (typeof GIT_TOOL_NAMES)[number];
export type MemoryToolName = (typeof MEMORY_TOOL_NAMES)[number];

/** Hits of one search, and files. */
export const MAX_FOUND = 500;

const scope = text("Optional Project Scope root name or exact root path");

export const workspaceToolDescriptors = [
  tool(
    "workspace_search",
    "Search current Project Scope source files with bounded structured results",
    {
      query: text("Text or regular expression to search for"),
      scope,
      regex: flag,
      case_sensitive: flag,
      file_glob: text("Optional file filter such as *.cs"),
      file_types: texts("Optional extensions such as cs, cpp, or h"),
      path_filter: text("Optional scoped path glob or fragment"),
      exclude_glob: text("Optional additional exclusion"),
      max_results: wholeNumber(1, MAX_FOUND, 100),
    },
    ["query"],
  ),
  tool(
    "workspace_find_files",
    "Find files in current Project Scope without shell traversal",
    {
      query: text("Filename or path fragment; * is supported"),
      scope,
      max_results: wholeNumber(1, MAX_FOUND, 100),
    },
    ["query"],
  ),
  tool(
    "workspace_read_file",
    "Read an exact current file or line range within Project Scope",
    {
      path: text("Absolute scoped path or path relative to a Project Scope root"),
      line_start: wholeNumber(1, 100_000_000, 1),
      line_end: wholeNumber(0, 100_000_000, 0),
      max_bytes: wholeNumber(1024, 1_048_576, 262_144),
    },
    ["path"],
  ),
];

const GIT_LOCATION_PROPERTIES = {
  scope: text(
    "Optional Project Scope root name or exact root path; defaults to the first project root",
  ),
  directory: text(
    "Optional repository directory relative to the scope root, for a nested repository",
  ),
  paths: texts("Optional project-relative paths to limit the result", { maxItems: 20 }),
};
const gitOutput: ToolProperty = {
  type: "string",
  enum: ["patch", "stat", "names"],
  default: "patch",
};
const contextLines = wholeNumber(0, 50, 3);

export const gitToolDescriptors = [
  tool(
    "git_status",
    "Read-only: branch, ahead/behind and changed or untracked files of a local Git repository in Project Scope. No shell is used.",
    GIT_LOCATION_PROPERTIES,
  ),
  tool(
    "git_log",
    "Read-only: list commits (hash, author, date, subject) of a local Git repository in Project Scope, newest first. Use this instead of a shell for questions about local commits.",
    {
      ...GIT_LOCATION_PROPERTIES,
      revision: text("Commit, branch, tag, HEAD~N, or a range such as main..HEAD; default HEAD"),
      limit: wholeNumber(1, 100, 20),
      skip: wholeNumber(0, 100_000, 0),
    },
  ),
  tool(
    "git_show",
    "Read-only: show one commit (message, author, date and patch) of a local Git repository in Project Scope. Fails with an explicit error when the commit does not exist; never guess commit contents from other files.",
    {
      ...GIT_LOCATION_PROPERTIES,
      revision: text("Commit hash, branch, tag, or HEAD~N"),
      output: gitOutput,
      context_lines: contextLines,
    },
    ["revision"],
  ),
  tool(
    "git_diff",
    "Read-only: diff of a local Git repository in Project Scope. Default compares the working tree with the index; staged=true compares the index with HEAD; base (and optional target) compare commits. Untracked files are listed by git_status, not shown here.",
    {
      ...GIT_LOCATION_PROPERTIES,
      base: text("Optional base commit, branch, or tag"),
      target: text("Optional second commit; requires base"),
      staged: { ...flag, default: false },
      output: gitOutput,
      context_lines: contextLines,
    },
  ),
];

const project = text("Exact open Project Scope folder name");

export const memoryToolDescriptors = [
  tool(
    "memory_search",
    "Search project-scoped local Vantor Memory, including archived db_only documents",
    {
      project,
      query: text("Historical decision, work-order, changed-file, or continuity query"),
      limit: wholeNumber(1, 100, 20),
    },
    ["project", "query"],
  ),
  tool(
    "memory_recent",
    "List recent project-scoped local Vantor Memory documents",
    { project, hours: wholeNumber(1, 175_200, 168), limit: wholeNumber(1, 100, 20) },
    ["project"],
  ),
  tool(
    "memory_get",
    "Read one project-scoped local Vantor Memory document body",
    { project, path: text("Document path returned by another Memory tool") },
    ["project", "path"],
  ),
  tool(
    "memory_relationships",
    "Follow local Memory supersession, work-order, changed-file, and related-document edges",
    {
      project,
      path_or_query: text("Document path or relationship query"),
      limit: wholeNumber(1, 100, 20),
    },
    ["project", "path_or_query"],
  ),
];

export const moveToolDescriptor = changing(
  tool(
    WORKSPACE_MOVE_TOOL_NAME,
    "Rename or move one regular file inside the current project. This is the only way to rename a file: do not use shell mv and do not copy then delete. Never overwrites, never leaves the project, and may ask the user to approve. Directories are not supported.",
    {
      from: text("Existing file, relative to the project root"),
      to: text(
        "New path for the file, relative to the project root; the folder must already exist and the name must be unused",
      ),
    },
    ["from", "to"],
  ),
);

export const externalWriteToolDescriptor = changing(
  tool(
    WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
    "Create one NEW UTF-8 text file at an absolute or ~/ path outside the current project (for example a handoff, a report or an export). The user is shown the exact path and content and must approve each file. Never overwrites, never follows symlinks, refuses system and configuration folders, secrets and scripts, and takes at most 1 MiB. Failures name their cause: USER_DECLINED means the user said no; every other code (POLICY_BLOCKED, PATH_NOT_ALLOWED, SAFE_GUARD_BLOCKED and so on) means Vantor refused automatically. Do not retry a refused path.",
    {
      path: text("Absolute destination, or a path starting with ~/"),
      content: text("UTF-8 text content, at most 1 MiB"),
      create_parents: {
        type: "boolean",
        default: false,
        description: "Create up to three missing parent folders (each listed for approval)",
      },
    },
    ["path", "content"],
  ),
);
