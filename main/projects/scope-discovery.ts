import { randomUUID } from "node:crypto";
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { createFolderProbe } from "../../base/folder-probe";
import type { ScopeTab } from "../../common/scope";
import { existingFolder } from "./root-jail";

/** A folder that the user could add. Finding it grants nothing. */
export interface ScopeCandidate {
  token: string;
  path: string;
  name: string;
  badges: string[];
}

/** Files at the top of a folder that tell what kind of project it is, in the badges' order. */
const BADGE_FILES: [string, string[]][] = [
  ["NODE", ["package.json"]],
  ["RUST", ["Cargo.toml"]],
  ["PYTHON", ["pyproject.toml", "requirements.txt"]],
  ["CMAKE", ["CMakeLists.txt"]],
];

const readEntries = createFolderProbe(
  (path): Promise<Dirent[]> => readdir(path, { withFileTypes: true }),
);

/** The folders right inside a discovery folder. Fails with a text for the user. */
export async function discoverFolders(root: string, tab: ScopeTab): Promise<ScopeCandidate[]> {
  const folder = await existingFolder(root);
  if (folder === undefined) throw new Error("The discovery folder is unavailable.");
  const entries = await readEntries(folder).catch(() => {
    throw new Error("Could not scan the discovery folder.");
  });
  const folders = entries.filter((entry) => entry.isDirectory());
  return Promise.all(folders.map(({ name }) => discoveredCandidate(join(folder, name), tab)));
}

async function discoveredCandidate(path: string, tab: ScopeTab): Promise<ScopeCandidate> {
  return candidate(path, tab === "workspace" ? await projectBadges(path) : ["FOLDER"]);
}

/** A folder that was removed from the tab before. */
export async function recentCandidate(path: string, tab: ScopeTab): Promise<ScopeCandidate> {
  if (tab === "workspace") return candidate(path, await projectBadges(path));
  return candidate(path, [(await existingFolder(path)) === undefined ? "MISSING" : "RECENT"]);
}

function candidate(path: string, badges: string[]): ScopeCandidate {
  return { token: randomUUID(), path, name: nameOf(path), badges };
}

export function nameOf(path: string): string {
  return basename(path) || path;
}

async function projectBadges(folder: string): Promise<string[]> {
  const entries = await readEntries(folder).catch(() => []);
  const names = new Set(entries.map(({ name }) => name));
  const badges = BADGE_FILES.filter(([, files]) => files.some((file) => names.has(file)));
  const isGit = entries.some((entry) => entry.name === ".git" && entry.isDirectory());
  const isDotNet = entries.some((entry) => entry.isFile() && /\.(?:sln|csproj)$/i.test(entry.name));
  const found = [
    ...(isGit ? ["GIT"] : []),
    ...badges.map(([badge]) => badge),
    ...(isDotNet ? [".NET"] : []),
  ];
  return found.length > 0 ? found : ["FOLDER"];
}
