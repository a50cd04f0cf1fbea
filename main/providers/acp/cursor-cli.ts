import { existsSync } from "node:fs";
import { joinedPath } from "../../../base/executables";
import { isProgramPath, listOrNothing } from "../cli-discovery";

const CLI_NAMES = ["cursor-agent", "agent"];
const WINDOWS_NAMES = ["cursor-agent.exe", "agent.exe", "cursor-agent.cmd", "agent.cmd"];

/** One way to start the command line of the Cursor agent. */
export interface CursorLaunch {
  file: string;
  /** Go before those of every command. */
  args: string[];
  /** The user's choice, the search path, the user's own programs, or Cursor's own copy. */
  source: "custom" | "path" | "user-bin" | "bundle";
}

/** Where it is looked for. Left out, it is this machine. */
export interface CursorPlace {
  platform?: NodeJS.Platform;
  home: string | undefined;
  searchPath: string;
  /** Windows: the folder of applications' data. */
  appData?: string | undefined;
  /** The program that the user has set. */
  override: string | null;
  exists?(path: string): boolean;
  /** Empty for a folder that can't be listed. */
  listFolder?(path: string): string[];
}

function complete(place: CursorPlace) {
  return { platform: process.platform, exists: existsSync, listFolder: listOrNothing, ...place };
}

type Place = ReturnType<typeof complete>;

/** The best first. Not every one may work, or be a Cursor agent at all. */
export function cursorLaunchCandidates(known: CursorPlace): CursorLaunch[] {
  const place = complete(known);
  const { platform, home, exists, override } = place;
  const isWindows = platform === "win32";
  const names = isWindows ? WINDOWS_NAMES : CLI_NAMES;
  const ownNames = isWindows ? [...names, "cursor-agent.ps1"] : names;
  const launches = (source: CursorLaunch["source"], files: readonly string[]) =>
    files.filter(exists).map((file): CursorLaunch => ({ file, args: [], source }));
  const inFolder = (folder: string, names: readonly string[]) =>
    names.map((name) => joinedPath(platform, folder, name));

  return [
    ...launches("custom", override !== null && isProgramPath(override, platform) ? [override] : []),
    ...launches(
      "path",
      searchFolders(place).flatMap((folder) => inFolder(folder, names)),
    ),
    ...launches(
      "user-bin",
      home ? inFolder(joinedPath(platform, home, ".local/bin"), ownNames) : [],
    ),
    ...bundleLaunch(place),
  ];
}

function searchFolders({ platform, searchPath }: Place): string[] {
  const system: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: ["/opt/homebrew/bin", "/usr/local/bin"],
    linux: ["/usr/local/bin"],
  };
  const given = searchPath.split(platform === "win32" ? ";" : ":").filter(Boolean);
  return [...(system[platform] ?? []), ...given];
}

/** The editor keeps copies of its own, each version in a folder. */
function bundleLaunch(place: Place): CursorLaunch[] {
  const { platform, exists, listFolder } = place;
  const versions = versionsFolder(place);
  if (versions === undefined) return [];
  const [newest] = listFolder(versions)
    .filter((name) => cursorVersionRank(name) > 0)
    .sort(
      (one, other) => cursorVersionRank(other) - cursorVersionRank(one) || (one < other ? 1 : -1),
    );
  if (newest === undefined) return [];

  const isWindows = platform === "win32";
  const file = (name: string) => joinedPath(platform, versions, newest, name);
  const runtime = file(isWindows ? "node.exe" : "node");
  const script = file("index.js");
  if (exists(runtime) && exists(script))
    return [{ file: runtime, args: [script], source: "bundle" }];
  const program = (isWindows ? ["cursor-agent.exe", "agent.exe"] : CLI_NAMES)
    .map(file)
    .find(exists);
  return program === undefined ? [] : [{ file: program, args: [], source: "bundle" }];
}

function versionsFolder({ platform, home, appData }: Place): string | undefined {
  const tail =
    "User/globalStorage/anysphere.cursor-agent-worker/agent-cli/.local/share/cursor-agent/versions";
  if (platform === "win32") return appData && joinedPath(platform, appData, "Cursor", tail);
  const data = platform === "darwin" ? "Library/Application Support/Cursor" : ".config/Cursor";
  return home && joinedPath(platform, home, data, tail);
}

/** Versions are named by their day, as "2025.9.3-0a1b2c"; 0 for every other name. */
function cursorVersionRank(name: string): number {
  const [, year, month, day, tail = ""] =
    /^(\d{4})\.(\d{1,2})\.(\d{1,2})-([\da-f-]+)$/i.exec(name) ?? [];
  const pieces = tail.split("-");
  const isVersion = (pieces.length === 1 || pieces.length === 4) && pieces.at(-1) !== "";
  const isDay = Number(month) >= 1 && Number(month) <= 12 && Number(day) >= 1 && Number(day) <= 31;
  return isVersion && isDay ? Number(year) * 10_000 + Number(month) * 100 + Number(day) : 0;
}
