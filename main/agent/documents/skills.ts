import { readdir, realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { HOST_PATH_STYLE, isInsideRoot } from "../../../base/path-containment";

const SKILL_FILE = "skill.md";
const MAX_DEPTH = 4;
const MAX_SKILLS_PER_ROOT = 256;

/** A folder to look for skills in. */
export interface SkillRoot {
  path: string;
  /** Where its skills come from, in the user's words. */
  attribution: string;
}

/** A folder with a `SKILL.md` that an agent can follow. The folder's name is the skill's. */
export interface ComposerSkill {
  name: string;
  detail: string;
}

/** Skills that the user keeps for all projects, and skills that come with Vantor. */
export const skillsFolder = (userDataRoot: string): string => join(userDataRoot, "skills");

interface SkillRootsInput {
  userDataRoot: string;
  projects: readonly { id: string; name: string; path: string; visible: boolean }[];
  activeProjectId: string | null;
  knowledgePaths: readonly string[];
}

/** Of two skills of one name, the one whose root comes first counts. */
export function composerSkillRoots(input: SkillRootsInput): SkillRoot[] {
  const { userDataRoot, projects, activeProjectId, knowledgePaths } = input;
  const shown = projects.filter(({ id, visible }) => visible || id === activeProjectId);
  return [
    { path: skillsFolder(userDataRoot), attribution: "Global" },
    { path: join(userDataRoot, "codex-home", "skills"), attribution: "Codex" },
    { path: join(userDataRoot, "codex-api-home", "skills"), attribution: "Codex API" },
    ...shown.flatMap(({ name, path }) => [
      { path: join(path, ".vantor", "skills"), attribution: `Project · ${name}` },
      { path: join(path, "skills"), attribution: `Project · ${name}` },
    ]),
    ...knowledgePaths.map((path) => ({ path, attribution: `Knowledge · ${basename(path)}` })),
  ];
}

export async function discoverComposerSkills(
  roots: readonly SkillRoot[],
): Promise<ComposerSkill[]> {
  const skills = new Map<string, ComposerSkill>();
  const seen = new Set<string>();
  for (const { path, attribution } of roots) {
    for (const file of await skillFilesBelow(path)) {
      const name = basename(dirname(file)).trim();
      const key = name.toLocaleLowerCase();
      if (name === "" || seen.has(file) || skills.has(key)) continue;
      seen.add(file);
      skills.set(key, { name, detail: `skill · ${attribution}` });
    }
  }
  return [...skills.values()];
}

/** Real paths, in the order of the folders' names. */
async function skillFilesBelow(path: string): Promise<string[]> {
  const root = await realpath(path).catch(() => undefined);
  const found: string[] = [];
  async function collect(folder: string, depth: number): Promise<void> {
    if (root === undefined || depth > MAX_DEPTH || found.length >= MAX_SKILLS_PER_ROOT) return;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    entries.sort((one, other) => one.name.localeCompare(other.name));
    const own = entries.find((entry) => entry.isFile() && isSkillFile(entry.name));
    const file = own && (await realpath(join(folder, own.name)).catch(() => undefined));
    if (file !== undefined && isInsideRoot(root, file, HOST_PATH_STYLE)) found.push(file);
    for (const entry of entries) {
      if (entry.isDirectory()) await collect(join(folder, entry.name), depth + 1);
    }
  }
  if (root !== undefined) await collect(root, 0);
  return found;
}

function isSkillFile(name: string) {
  return name.toLocaleLowerCase() === SKILL_FILE;
}
