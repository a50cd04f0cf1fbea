import { existsSync, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { joinedPath, resolveExecutableName, scrubbedEnvironment } from "../../base/executables";
import { pathApi, pathStyleForPlatform } from "../../base/path-containment";
import { runCommand } from "../../base/run-command";
import { looksLikeSecret } from "../../common/secrets/looks-like-secret";

/** Where an agent's program is looked for. Left out, it is this machine. */
export interface DiscoveryPlace {
  platform?: NodeJS.Platform;
  home?: string | undefined;
  searchPath: string;
  /** Windows: the endings of programs, and the folder of installed applications. */
  pathExt?: string | undefined;
  localAppData?: string | undefined;
  exists?(path: string): boolean;
  /** Empty for a folder that can't be listed. */
  listFolder?(path: string): string[];
  /** Milliseconds since 1970; 0 when unknown. */
  modifiedAt?(path: string): number;
}

/** With every field that was left out. */
function complete(place: DiscoveryPlace) {
  return {
    platform: process.platform,
    home: undefined,
    exists: existsSync,
    listFolder: listOrNothing,
    modifiedAt: modifiedOrZero,
    ...place,
  };
}
type Place = ReturnType<typeof complete>;

/** The Codex command line, wherever its makers or the user have put it. */
export function discoverCodexExecutable(known: DiscoveryPlace): string | undefined {
  const place = complete(known);
  return (
    newestHashedCodex(place) ??
    codexInstallCandidates(place).find(place.exists) ??
    resolveExecutableName("codex", guiSearchPath(place), place)
  );
}

/** The saved program while it is there, else the one that is found on this machine. */
export function selectCodexFile(saved: string | null): string | undefined {
  if (saved !== null && isProgramPath(saved) && existsSync(saved)) return saved;
  const { PATH = "", PATHEXT, LOCALAPPDATA, HOME, USERPROFILE } = process.env;
  return discoverCodexExecutable({
    searchPath: PATH,
    pathExt: PATHEXT,
    localAppData: LOCALAPPDATA,
    home: HOME || USERPROFILE || homedir(),
  });
}

export function isProgramPath(path: string, platform = process.platform): boolean {
  const { isAbsolute } = pathApi(pathStyleForPlatform(platform));
  return isAbsolute(path) && path.length <= 1024 && !/[\0\r\n]/.test(path);
}

/** On Windows each version has a folder of its own, named by a hash. */
function newestHashedCodex({ platform, localAppData, ...place }: Place): string | undefined {
  if (platform !== "win32" || !localAppData) return undefined;
  const base = joinedPath(platform, localAppData, "OpenAI", "Codex", "bin");
  const copies = place
    .listFolder(base)
    .filter((name) => !name.startsWith("."))
    .map((name) => joinedPath(platform, base, name, "codex.exe"))
    .filter(place.exists)
    .map((path) => ({ path, at: place.modifiedAt(path) }));
  const newest = copies.reduce<(typeof copies)[number] | undefined>(
    (best, copy) => (best && best.at > copy.at ? best : copy),
    undefined,
  );
  return newest?.path ?? [joinedPath(platform, base, "codex.exe")].find(place.exists);
}

function codexInstallCandidates({ platform, home }: Place): string[] {
  const applications = home
    ? ["/Applications", joinedPath(platform, home, "Applications")]
    : ["/Applications"];
  const bundled = applications.flatMap((root) => [
    joinedPath(platform, root, "ChatGPT.app/Contents/Resources/codex-cli/bin/codex"),
    joinedPath(platform, root, "Codex.app/Contents/Resources/codex"),
  ]);
  const program = platform === "win32" ? "codex.exe" : "codex";
  const own = home ? [joinedPath(platform, home, ".local", "bin", program)] : [];
  return platform === "darwin" ? [...bundled, ...own] : own;
}

/** The Claude command line. `override` is what the user has set. */
export function discoverClaudeExecutable(
  known: DiscoveryPlace,
  override?: string | null,
): string | undefined {
  const place = complete(known);
  const { platform, home, exists, listFolder } = place;
  if (override && exists(override)) return override;
  const names = platform === "win32" ? ["claude.exe", "claude.cmd"] : ["claude"];
  const folders = home
    ? [
        joinedPath(platform, home, ".claude", "local"),
        ...claudeToolDirs(platform, home, listFolder),
      ]
    : [];
  return (
    folders
      .flatMap((folder) => names.map((name) => joinedPath(platform, folder, name)))
      .find(exists) ?? resolveExecutableName("claude", guiSearchPath(place), place)
  );
}

/** Where package managers and version managers put commands, the newest version first. */
export function claudeToolDirs(
  platform: NodeJS.Platform,
  home: string,
  listFolder: (path: string) => string[] = listOrNothing,
): string[] {
  const below = (...pieces: string[]) => joinedPath(platform, home, ...pieces);
  if (platform === "win32") return [below("AppData", "Roaming", "npm")];
  const versionsIn = (base: string, ...rest: string[]) =>
    versionDirs(listFolder(base)).map((version) => joinedPath(platform, base, version, ...rest));
  return [
    below(".local/bin"),
    below(".npm-global/bin"),
    below(".volta/bin"),
    below(".bun/bin"),
    below(".asdf/shims"),
    ...versionsIn(below(".nvm/versions/node"), "bin"),
    ...versionsIn(below("Library/Application Support/fnm/node-versions"), "installation/bin"),
    ...versionsIn(below(".local/share/fnm/node-versions"), "installation/bin"),
    ...versionsIn(below(".fnm/node-versions"), "installation/bin"),
  ];
}

function versionDirs(names: readonly string[]): string[] {
  const versionOf = (name: string) =>
    name
      .replace(/^v/, "")
      .split(".")
      .map((part) => Number.parseInt(part, 10) || 0);
  return names
    .filter((name) => !name.startsWith("."))
    .map((name) => ({ name, version: versionOf(name) }))
    .sort(({ version: one }, { version: other }) => {
      const differing = [0, 1, 2].find((part) => (one[part] ?? 0) !== (other[part] ?? 0)) ?? 0;
      return (other[differing] ?? 0) - (one[differing] ?? 0);
    })
    .map(({ name }) => name);
}

/** Applications that are started from a desktop get a shorter path than those from a shell. */
export function guiSearchPath(place: Pick<DiscoveryPlace, "platform" | "home" | "searchPath">) {
  const { platform = process.platform, home, searchPath } = place;
  const system: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: ["/opt/homebrew/bin", "/usr/local/bin"],
    linux: ["/usr/local/bin"],
  };
  const own = home
    ? [joinedPath(platform, home, ".local", "bin"), joinedPath(platform, home, "bin")]
    : [];
  return [...(system[platform] ?? []), ...own, searchPath]
    .filter(Boolean)
    .join(platform === "win32" ? ";" : ":");
}

const VERSION_LIMIT_MS = 8000;
const MAX_VERSION_BYTES = 64 * 1024;

/** True for a program that tells its version as the Codex command line does. */
export async function probeCodexExecutable(file: string): Promise<boolean> {
  if (!isProgramPath(file)) return false;
  try {
    const { code, stdout } = await runCommand(file, ["--version"], {
      env: scrubbedEnvironment(),
      maxBytes: MAX_VERSION_BYTES,
      timeoutMs: VERSION_LIMIT_MS,
    });
    return code === 0 && isVersionLine(stdout.toString("utf8"));
  } catch {
    return false;
  }
}

function isVersionLine(output: string): boolean {
  const line =
    output
      .split(/\r?\n/)
      .find((each) => each.trim() !== "")
      ?.trim() ?? "";
  return line !== "" && line.length <= 120 && !line.includes("\0") && !looksLikeSecret(line);
}

export function listOrNothing(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [];
  }
}

function modifiedOrZero(path: string): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return 0;
  }
}
