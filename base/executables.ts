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

/** Joins path pieces as the given platform does, whichever this one is. */
export function joinedPath(platform: NodeJS.Platform, ...pieces: readonly string[]): string {
  return (platform === "win32" ? path.win32 : path.posix).join(...pieces);
}

interface SpawnCommand {
  file: string;
  args: string[];
}

/** Windows runs batch files only through its command interpreter. Nothing else needs a shell. */
export function commandForSpawn(
  file: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): SpawnCommand {
  const isBatch = platform === "win32" && /\.(?:cmd|bat)$/i.test(file);
  return isBatch
    ? { file: "cmd.exe", args: ["/d", "/s", "/c", file, ...args] }
    : { file, args: [...args] };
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
