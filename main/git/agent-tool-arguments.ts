import { containsAbsolutePath, hasTraversal } from "../../base/path-containment";
import { isOneOf, isPlainObject, wholeNumber } from "../../common/checks";
import { GIT_TOOL_NAMES, type GitToolName } from "../../common/workspace-tools";

export const isGitTool = (name: string): name is GitToolName => isOneOf(name, GIT_TOOL_NAMES);

const OUTPUTS = ["patch", "stat", "names"] as const;

export interface GitToolArguments {
  scope: string | null;
  directory: string | null;
  paths: string[];
  revision: string | null;
  base: string | null;
  target: string | null;
  staged: boolean;
  output: (typeof OUTPUTS)[number];
  limit: number;
  skip: number;
  /** Lines around each change. */
  context: number;
}

const PLACE = ["scope", "directory", "paths"];
const KEYS: Record<GitToolName, readonly string[]> = {
  git_status: PLACE,
  git_log: [...PLACE, "revision", "limit", "skip"],
  git_show: [...PLACE, "revision", "output", "context_lines"],
  git_diff: [...PLACE, "base", "target", "staged", "output", "context_lines"],
};

const MAX_REVISION_LENGTH = 200;
const MAX_PATHS = 20;
const MAX_PATH_LENGTH = 1024;
const REVISION = /^[A-Za-z0-9_@][A-Za-z0-9_@./^~{}+-]*$/;
const RANGE = /^[^.]+(?:\.[^.]+)*\.{2,3}[^.]+(?:\.[^.]+)*$/;

/** Says to an agent what is wrong with its call. */
export class ArgumentError extends Error {}

/** The first rule that is broken counts. */
export function parseGitArguments(tool: GitToolName, value: unknown): GitToolArguments {
  const given = value ?? {};
  if (!isPlainObject(given)) throw new ArgumentError("Arguments must be an object");
  const unknown = Object.keys(given).find((key) => !KEYS[tool].includes(key));
  if (unknown !== undefined) throw new ArgumentError(`Unsupported argument "${unknown}"`);

  const revision = optionalRevision(given, "revision", tool === "git_log");
  if (tool === "git_show" && revision === null) throw new ArgumentError('"revision" is required');
  const base = optionalRevision(given, "base");
  const target = optionalRevision(given, "target");
  const staged = given.staged ?? false;
  if (typeof staged !== "boolean") throw new ArgumentError('"staged" must be true or false');
  const output = given.output ?? "patch";
  if (!isOneOf(output, OUTPUTS)) {
    throw new ArgumentError('"output" must be patch, stat, or names');
  }
  if (target !== null && base === null) throw new ArgumentError('"target" requires "base"');
  if (target !== null && staged) {
    throw new ArgumentError('"staged" cannot be combined with "target"');
  }
  return {
    revision,
    base,
    target,
    staged,
    output,
    scope: optionalText(given, "scope", 512),
    directory: optionalText(given, "directory", MAX_PATH_LENGTH),
    paths: pathList(given.paths),
    limit: optionalInteger(given, "limit", 20, 1, 100),
    skip: optionalInteger(given, "skip", 0, 0, 100_000),
    context: optionalInteger(given, "context_lines", 3, 0, 50),
  };
}

type Given = Record<string, unknown>;

function optionalRevision(given: Given, name: string, allowsRange = false): string | null {
  const value = given[name] ?? null;
  if (value === null) return null;
  if (typeof value !== "string" || value.length > MAX_REVISION_LENGTH || !REVISION.test(value)) {
    throw new ArgumentError(
      `"${name}" must be a commit hash, branch, tag, or relative revision such as HEAD~1`,
    );
  }
  if (!value.includes("..")) return value;
  if (!allowsRange) throw new ArgumentError(`"${name}" must be a single revision, not a range`);
  if (!RANGE.test(value)) throw new ArgumentError(`"${name}" is not a valid revision range`);
  return value;
}

function optionalText(given: Given, name: string, max: number): string | null {
  const value = given[name] ?? null;
  if (value === null) return null;
  const isFit = isShortText(value, max);
  if (isFit) return value;
  throw new ArgumentError(`"${name}" must be a non-empty string of at most ${max} characters`);
}

const isShortText = (value: unknown, max: number): value is string =>
  typeof value === "string" && value !== "" && value.length <= max && !value.includes("\0");

function pathList(value: unknown): string[] {
  const paths = value ?? [];
  if (!Array.isArray(paths) || paths.length > MAX_PATHS) {
    throw new ArgumentError('"paths" must be a list of at most 20 project-relative paths');
  }
  if (!paths.every(isProjectPath)) {
    throw new ArgumentError(
      'Each path must be project-relative, without ".." and without a leading "-"',
    );
  }
  return paths;
}

const isProjectPath = (path: unknown): path is string =>
  isShortText(path, MAX_PATH_LENGTH) &&
  !path.startsWith("-") &&
  !containsAbsolutePath(path) &&
  !hasTraversal(path);

function optionalInteger(
  given: Given,
  name: string,
  usual: number,
  min: number,
  max: number,
): number {
  const value = given[name] ?? usual;
  if (wholeNumber(min, max)(value)) return value;
  throw new ArgumentError(`"${name}" must be an integer from ${min} to ${max}`);
}

/** Both sides of a range. */
export function revisionsToVerify({ revision, base, target }: GitToolArguments): string[] {
  return [revision, base, target].flatMap((each) => each?.split(/\.{2,3}/) ?? []).filter(Boolean);
}
