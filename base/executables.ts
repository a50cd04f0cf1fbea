import { existsSync } from "node:fs";
import path from "node:path";

const DEFAULT_PATHEXT = ".COM;.EXE;.BAT;.CMD";

interface SearchOptions {
  platform?: NodeJS.Platform;
  /** Windows: the endings of programs. */
  pathExt?: string | undefined;
  exists?(path: string): boolean;
}

/** The first program of this name on a search path: the order of the folders comes first. */
export function resolveExecutableName(
  name: string,
  searchPath: string,
  { platform = process.platform, pathExt, exists = existsSync }: SearchOptions = {},
): string | undefined {
  const isWindows = platform === "win32";
  const names = isWindows ? windowsNames(name, pathExt || DEFAULT_PATHEXT) : [name];
  return searchPath
    .split(isWindows ? ";" : ":")
    .filter(Boolean)
    .flatMap((folder) => names.map((each) => joinedPath(platform, folder, each)))
    .find(exists);
}

/** With each ending, unless the name has one already: Windows would not run it without. */
function windowsNames(name: string, pathExt: string): string[] {
  const endings = pathExt
    .split(";")
    .map((ending) => ending.trim())
    .filter(Boolean);
  const hasEnding = endings.some((ending) => name.toLowerCase().endsWith(ending.toLowerCase()));
  return hasEnding ? [name] : endings.map((ending) => name + ending);
}

/**
 * The search path without folders like ".": they would mean another one in every project that a
 * program works in, and run what lies there.
 */
export function withoutRelativeFolders(searchPath: string): string {
  return searchPath.split(path.delimiter).filter(path.isAbsolute).join(path.delimiter);
}

/** Joins path pieces as the given platform does, whichever this one is. */
export function joinedPath(platform: NodeJS.Platform, ...pieces: readonly string[]): string {
  return (platform === "win32" ? path.win32 : path.posix).join(...pieces);
}

interface SpawnCommand {
  file: string;
  args: string[];
  /** The arguments are quoted already. */
  windowsVerbatimArguments?: true;
}

/** Windows starts such a program only by way of its command interpreter. */
export function isBatchFile(file: string): boolean {
  return /\.(?:cmd|bat)$/i.test(file);
}

/**
 * Windows runs batch files only through its command interpreter, which reads the line once more and
 * would take a "&" in a folder's name for the end of the command. Nothing else needs a shell.
 */
export function commandForSpawn(
  file: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): SpawnCommand {
  const isBatch = platform === "win32" && isBatchFile(file);
  if (!isBatch) return { file, args: [...args] };
  // With /s the outermost quotes go, and only they.
  const line = `"${[file, ...args].map(quotedForBatch).join(" ")}"`;
  const options = ["/d", "/e:on", "/v:off", "/s", "/c"];
  return { file: "cmd.exe", args: [...options, line], windowsVerbatimArguments: true };
}

/**
 * Stays one argument however often it is read, since most batch files hand theirs on. Variables are
 * looked for within quotes too: one that is always empty takes their signs apart.
 */
function quotedForBatch(text: string): string {
  if (/[\0\r\n]/.test(text)) throw new Error("A batch file takes no line breaks");
  const escaped = text
    .replaceAll("%", "%%cd:~,%")
    .replace(/(\\*)"/g, '$1$1""')
    .replace(/\\+$/, "$&$&");
  return `"${escaped}"`;
}

/** What other people's programs may know of this process's environment: where things are. */
export function scrubbedEnvironment(
  parent: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const isWindows = platform === "win32";
  const kept = {
    PATH: (isWindows && parent.Path) || parent.PATH,
    HOME: parent.HOME,
    USERPROFILE: isWindows ? parent.USERPROFILE : undefined,
  };
  return Object.fromEntries(
    Object.entries(kept).filter((entry): entry is [string, string] => Boolean(entry[1])),
  );
}
