/*
 * Finds the language server program for each slot on this machine and returns one snapshot of the
 * results. A locator built from the machine's folders tries PATH first and then well-known install
 * folders; an override given for the slot then replaces its result or marks the slot invalid. The
 * disk is reached through two probes that callers can replace, and no program is started here. The
 * text of an override goes through the same path rules when it is prepared for saving and when it
 * is used.
 */
import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { joinedPath } from "../../base/executables";
import { type PathStyle, pathApi, pathStyleForPlatform } from "../../base/path-containment";
import type { LanguageServicesSnapshot, LanguageSlotStatus } from "../../common/language-services";
import {
  LANGUAGE_SLOTS,
  type LanguageSlot,
  type LanguageSlotId,
} from "../../common/language-slots";

type LanguagePlatform = "win32" | "darwin" | "linux";
export type LanguageOverrides = Partial<Record<LanguageSlotId, string>>;

/** What is known of this machine. */
export interface DiscoveryInput {
  platform: LanguagePlatform;
  /** The folders that programs are searched in, as one text. */
  path: string;
  home?: string | undefined;
  localAppData?: string | undefined;
  appData?: string | undefined;
  programFiles?: string | undefined;
  scoop?: string | undefined;
  /** Its own packages are searched last. */
  projectRoot?: string | undefined;
}

type PathKind = "file" | "directory" | "missing";

/** How discovery looks at the disk. Both follow links. */
interface DiscoveryProbes {
  exists(path: string): boolean;
  /**
   * An override is judged by this, since it must tell a folder from a file; the search for
   * installed programs asks "exists" alone.
   */
  kind(path: string): PathKind;
}

const MISSING_LANGUAGE_DETAIL = "Not found on PATH (discover-only).";
const NOT_ABSOLUTE = "Override must be an absolute path.";

/** In this order: a command is looked for everywhere before the next one. */
const COMMANDS: Record<LanguageSlotId, readonly string[]> = {
  typescript: ["typescript-language-server"],
  python: ["basedpyright-langserver", "pyright-langserver"],
  php: ["intelephense"],
  csharp: ["csharp-ls"],
  html: ["vscode-html-language-server"],
  css: ["vscode-css-language-server"],
  json: ["vscode-json-language-server"],
  markdown: ["marksman"],
};

const WEB_SERVERS = "npm install -g vscode-langservers-extracted";
/**
 * Markdown is left out because its hint depends on the platform. The record type makes a new slot
 * without a hint fail to compile.
 */
const INSTALL_HINTS: Record<Exclude<LanguageSlotId, "markdown">, string> = {
  // Later versions of TypeScript lack what the server needs of them.
  typescript: "npm install -g typescript-language-server typescript@5",
  python: "pip install basedpyright   # or: pip install pyright",
  php: "npm install -g intelephense",
  csharp: "dotnet tool install -g csharp-ls   # or install OmniSharp",
  html: WEB_SERVERS,
  css: WEB_SERVERS,
  json: WEB_SERVERS,
};
const MARKSMAN_HINTS: Record<LanguagePlatform, string> = {
  win32: "winget install --id Artempyanykh.Marksman -e   # or: scoop install marksman",
  darwin: "brew install marksman",
  linux: "Install marksman from your package manager and put it on PATH",
};
const ACQUISITION: Record<LanguagePlatform, string> = {
  win32: "PATH · %LOCALAPPDATA%\\npm · %APPDATA%\\npm · project node_modules\\.bin",
  darwin:
    "PATH · ~/.npm-global/bin · /opt/homebrew/bin · /usr/local/bin · project node_modules/.bin",
  linux: "PATH · ~/.npm-global/bin · ~/.local/bin · /usr/local/bin · project node_modules/.bin",
};

function languageInstallHint(slot: LanguageSlotId, platform: LanguagePlatform): string {
  return slot === "markdown" ? MARKSMAN_HINTS[platform] : INSTALL_HINTS[slot];
}

/** What a server must be told to speak over its standard streams. */
export function languageServerArguments(executable: string): string[] {
  // The name starts after the last slash of either kind, so "C:\tools\OmniSharp.exe" gives
  // "omnisharp" on every platform. Without a slash both searches give -1, and the slice starts at
  // 0.
  const name = executable
    .slice(Math.max(executable.lastIndexOf("/"), executable.lastIndexOf("\\")) + 1)
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat)$/, "");
  if (name === "marksman") return ["server"];
  return name === "omnisharp" ? ["-lsp"] : ["--stdio"];
}

export function thisMachine(projectRoot?: string): DiscoveryInput {
  const { env, platform } = process;
  // A platform other than the first two is treated as Linux, because the tables here have just
  // three entries. A missing PATH becomes an empty text, which adds no folders to the search.
  return {
    platform: platform === "win32" || platform === "darwin" ? platform : "linux",
    path: env.PATH ?? "",
    home: homedir(),
    localAppData: env.LOCALAPPDATA,
    appData: env.APPDATA,
    programFiles: env.ProgramFiles,
    scoop: env.SCOOP,
    projectRoot,
  };
}

const DISK_PROBES: DiscoveryProbes = {
  exists: existsSync,
  kind(path) {
    // statSync throws for a path that does not exist or can't be reached, and both count as
    // missing. So does what is neither file nor folder, such as a socket.
    try {
      const stats = statSync(path);
      if (stats.isFile()) return "file";
      return stats.isDirectory() ? "directory" : "missing";
    } catch {
      return "missing";
    }
  },
};

/** Looks at the disk each time, so that a server is found as soon as it is installed. */
export function discoverLanguageServices(
  input: DiscoveryInput,
  overrides: LanguageOverrides = {},
  probes: DiscoveryProbes = DISK_PROBES,
): LanguageServicesSnapshot {
  const locate = createLocator(input, probes.exists);
  return {
    acquisition: ACQUISITION[input.platform],
    slots: LANGUAGE_SLOTS.map((slot) => {
      // The search runs even where an override is set, because withOverride builds on this result
      // and replaces just its state, path, detail and override.
      const found = described(slot, input.platform, locate(slot.id));
      const override = overrides[slot.id]?.trim();
      return override ? withOverride(found, override, input, probes.kind) : found;
    }),
  };
}

/**
 * A program that was found is "stopped", as discovery knows of files and not of running servers.
 */
function described(
  slot: LanguageSlot,
  platform: LanguagePlatform,
  path: string | undefined,
): LanguageSlotStatus {
  const hint = { installHint: languageInstallHint(slot.id, platform), override: "" };
  return path === undefined
    ? { ...slot, state: "missing", path: "", detail: MISSING_LANGUAGE_DETAIL, ...hint }
    : { ...slot, state: "stopped", path, detail: path, ...hint };
}

function withOverride(
  found: LanguageSlotStatus,
  override: string,
  { platform, home }: DiscoveryInput,
  kindOf: DiscoveryProbes["kind"],
): LanguageSlotStatus {
  // A bad override does not fall back to the server that was found: the path is emptied, and the
  // text is kept beside the reason.
  const invalid = (detail: string): LanguageSlotStatus => ({
    ...found,
    state: "invalid",
    path: "",
    detail,
    override,
  });
  const path = normalizeOverridePath(override, pathStyleForPlatform(platform), home);
  if (path === undefined) return invalid(NOT_ABSOLUTE);
  const kind = kindOf(path);
  if (kind === "directory") return invalid("Override is a directory.");
  if (kind === "missing") return invalid("Override is not an existing file.");
  return { ...found, state: "stopped", path, detail: path, override: path };
}

/** Nothing for a text that names no absolute path. "~" is the user's own home alone. */
function normalizeOverridePath(
  text: string,
  style: PathStyle,
  home: string | undefined,
): string | undefined {
  const api = pathApi(style);
  let path = text;
  if (text.startsWith("~")) {
    // "~" and "~/bin/x" pass, while "~other/x" is refused because it would name another user's
    // home. A backslash counts as a separator on Windows alone; elsewhere it is an ordinary
    // character in a name.
    const isBelowHome = text === "~" || text[1] === "/" || (style === "win32" && text[1] === "\\");
    if (!home?.trim() || !isBelowHome) return undefined;
    // With the home "/home/u", "~/bin/x" leaves "/bin/x", and joining gives "/home/u/bin/x".
    // Resolving instead of joining would take "/bin/x" as absolute and drop the home.
    path = api.join(home, text.slice(1));
  }
  return api.isAbsolute(path) ? api.normalize(path) : undefined;
}

/** What is saved for a text that the user typed; nothing for a blank one. */
export function storedOverride(
  text: string,
  { platform, home }: DiscoveryInput,
  { kind }: DiscoveryProbes = DISK_PROBES,
): string | undefined {
  const typed = text.trim();
  const path = normalizeOverridePath(typed, pathStyleForPlatform(platform), home);
  // An existing file is saved by its full path; other text is saved as typed, so that discovery
  // can later tell what is wrong with it. A blank text ends as "", which the last step turns into
  // undefined.
  return (path !== undefined && kind(path) === "file" ? path : typed) || undefined;
}

/**
 * Builds the folder lists once and returns the lookup that all slots share. The disk is not asked
 * until that lookup is called.
 */
function createLocator(input: DiscoveryInput, exists: (path: string) => boolean) {
  const { platform, path } = input;
  const isWindows = platform === "win32";
  /** Nothing when one of the folders is unknown here. */
  const place = (base: string | undefined, ...pieces: string[]) =>
    base?.trim() ? [joinedPath(platform, base.trim(), ...pieces)] : [];
  const { home, localAppData, appData, programFiles, scoop, projectRoot } = input;

  // The order of PATH is kept, since it decides which of two installed copies wins. Empty entries
  // are dropped: "/a::/b" gives "/a" and "/b".
  const searchPath = path
    .split(isWindows ? ";" : ":")
    .map((folder) => folder.trim())
    .filter(Boolean);
  // All three lists are built and one is picked. An unknown base folder adds nothing to its list,
  // as place then returns an empty array.
  const npmFolders = {
    win32: [...place(localAppData, "npm"), ...place(appData, "npm")],
    darwin: [...place(home, ".npm-global", "bin"), "/opt/homebrew/bin", "/usr/local/bin"],
    linux: [
      ...place(home, ".npm-global", "bin"),
      ...place(home, ".local", "bin"),
      "/usr/local/bin",
    ],
  }[platform];
  const projectFolder = place(projectRoot, "node_modules", ".bin");
  const marksmanPlaces = {
    win32: [
      ...place(localAppData, "marksman", "marksman.exe"),
      ...place(home, ".local", "bin", "marksman.exe"),
      ...place(home, "bin", "marksman.exe"),
      ...place(scoop, "apps", "marksman", "current", "marksman.exe"),
    ],
    darwin: [
      "/opt/homebrew/bin/marksman",
      "/usr/local/bin/marksman",
      ...place(home, ".local", "bin", "marksman"),
    ],
    linux: ["/usr/local/bin/marksman", ...place(home, ".local", "bin", "marksman")],
  }[platform];
  const omniSharpPlaces = isWindows
    ? [
        ...place(localAppData, "omnisharp", "OmniSharp.exe"),
        ...place(programFiles, "OmniSharp", "OmniSharp.exe"),
      ]
    : [];

  // Candidates are ordered by command, then folder, then ending. On Linux, commands x and y in
  // folders /a and /b are tried as /a/x, /b/x, /a/y, /b/y, and the disk is asked no further than
  // the first hit.
  function find(commands: readonly string[], folders: readonly string[]) {
    // On Windows the bare name comes last: npm puts a shell script without an ending beside its
    // .cmd file, and Windows can't run that script by itself.
    const endings = isWindows ? [".cmd", ".exe", ""] : [""];
    return commands
      .flatMap((command) =>
        folders.flatMap((folder) =>
          endings.map((ending) => joinedPath(platform, folder, command + ending)),
        ),
      )
      .find(exists);
  }

  return (slot: LanguageSlotId): string | undefined => {
    const commands = COMMANDS[slot];
    if (slot === "markdown") return find(commands, searchPath) ?? marksmanPlaces.find(exists);
    // The folders form one list for each command, so basedpyright-langserver in the project is
    // taken before pyright-langserver on PATH.
    const found = find(commands, [...searchPath, ...npmFolders, ...projectFolder]);
    if (found !== undefined || slot !== "csharp") return found;
    // Tried for C# when csharp-ls was found nowhere. Two spellings are needed where file names may
    // be case-sensitive.
    const omniSharp = isWindows ? ["OmniSharp"] : ["OmniSharp", "omnisharp"];
    return find(omniSharp, searchPath) ?? omniSharpPlaces.find(exists);
  };
}
