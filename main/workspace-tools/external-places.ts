/*
 * Decides whether a path is one where no file may be created from outside the project. The path is
 * brought to one spelling and then compared with system folders, the caller's folders, places in
 * the user's home, folder names at any depth, file endings and single file names; one match is
 * enough. It works on the text of the path alone and never looks at the disk.
 */
import { join, sep, win32 } from "node:path";

/** No agent creates a file here, whatever the user would say. Letter case never counts. */
const SYSTEM_FOLDERS =
  process.platform === "win32"
    ? ["c:\\windows", "c:\\program files", "c:\\program files (x86)", "c:\\programdata"]
    : [
        "/system",
        "/library",
        "/usr",
        "/bin",
        "/sbin",
        "/etc",
        "/private/etc",
        "/private/var/db",
        "/applications",
        "/volumes",
        "/dev",
        "/cores",
        "/proc",
        "/sys",
        "/boot",
      ];

/**
 * Entries here and in the lists below must be in lower case where they are compared directly with
 * the folded path.
 */
const HOME_FOLDERS = [
  "library",
  ".ssh",
  ".gnupg",
  ".aws",
  ".azure",
  ".config",
  ".kube",
  ".docker",
  ".cursor",
  ".claude",
  ".codex",
  ".vscode",
  "appdata",
];
const HOME_FILES = [
  ".zshrc",
  ".zshenv",
  ".zprofile",
  ".zlogin",
  ".zlogout",
  ".bashrc",
  ".bash_profile",
  ".bash_login",
  ".bash_logout",
  ".profile",
  ".inputrc",
  ".gitconfig",
  ".gitignore_global",
  ".npmrc",
  ".yarnrc",
  ".netrc",
  ".pypirc",
  ".curlrc",
  ".wgetrc",
];

/** Anywhere in a path. */
const FOLDER_NAMES = [
  ".git",
  ".ssh",
  ".gnupg",
  ".aws",
  "launchagents",
  "launchdaemons",
  "startup items",
  "startupitems",
];

/** What the system runs, installs or loads. */
const ENDINGS = [
  ".app",
  ".command",
  ".sh",
  ".bash",
  ".zsh",
  ".csh",
  ".fish",
  ".pkg",
  ".mpkg",
  ".dmg",
  ".scpt",
  ".scptd",
  ".workflow",
  ".action",
  ".dylib",
  ".so",
  ".node",
  ".kext",
  ".exe",
  ".dll",
  ".bat",
  ".cmd",
  ".ps1",
  ".msi",
  ".com",
  ".scr",
  ".vbs",
  ".jar",
  ".plist",
  ".desktop",
];
const FILE_NAMES = ["authorized_keys", "known_hosts", "sudoers", "crontab"];

export interface ProtectedPlaces {
  /** The user's own folder, and its real path where that is another one. */
  homes: readonly string[];
  /**
   * Further folders that are closed with all they contain.
   */
  folders: readonly string[];
}

export function protectedLocation(path: string, { homes, folders }: ProtectedPlaces): boolean {
  const place = folded(path);
  const pieces = place.split(/[/\\]/);
  const name = pieces.at(-1) ?? "";
  // Only the last ending counts: "notes.txt.sh" gives ".sh". A name without a dot gives an empty
  // ending, which is in no list.
  const ending = name.includes(".") ? name.slice(name.lastIndexOf(".")) : "";
  // Joins each name to each home, so that a home with two paths is covered under both.
  const atHome = (names: string[]) =>
    homes.flatMap((home) => names.map((each) => folded(join(home, each))));
  // Folders match with everything below them, but the files in the home only as that exact path: a
  // .npmrc elsewhere is not caught by its name.
  return (
    [...SYSTEM_FOLDERS, ...folders.map(folded), ...atHome(HOME_FOLDERS)].some((folder) =>
      isWithin(place, folder),
    ) ||
    atHome(HOME_FILES).includes(place) ||
    pieces.some((piece) => FOLDER_NAMES.includes(piece)) ||
    ENDINGS.includes(ending) ||
    FILE_NAMES.includes(name)
  );
}

/**
 * Closing separators are cut first, so "/usr/" covers "/usr" and "/usr/bin" but not "/usrlocal". A
 * folder that is only a separator becomes empty and matches nothing, or it would close the whole
 * disk.
 */
function isWithin(place: string, folder: string): boolean {
  const whole = folder.replace(/[/\\]+$/, "");
  return whole !== "" && (place === whole || place.startsWith(whole + sep));
}

/**
 * On Windows this also turns forward slashes round, so "C:/Windows" becomes "c:\windows" and fits
 * the list. Both sides of a comparison need the same folding.
 */
function folded(path: string): string {
  return (process.platform === "win32" ? win32.normalize(path) : path).toLowerCase();
}
