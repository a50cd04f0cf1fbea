/*
 * Works out by which id and name a project folder goes. The metadata file's text is read within
 * limits, parsed leniently line by line and then validated as a whole; the parser itself refuses
 * nothing. With no file, too much text or a failed check, the folder's name stands in for both,
 * and an error text tells the last two from the first. Nothing is kept between calls.
 */
import { readFile, stat } from "node:fs/promises";
import { HOST_PATH_STYLE, pathApi } from "../../base/path-containment";

/** Read from `<project>/.vantor/project.yaml`, which people and outside tools write. */
interface RegisteredProject extends Record<ProjectKey, string> {
  /**
   * 1 when the file has no such line, and 0 when the line holds no number, which validation
   * refuses.
   */
  schemaVersion: number;
  environments: ProjectEnvironment[];
}

interface ProjectEnvironment extends Record<EnvironmentKey, string> {
  skillReferences: string[];
}

interface ProjectIdentity {
  logicalProjectId: string;
  displayName: string;
  hasRegistry: boolean;
  /**
   * Also null when there is no file, so it takes `hasRegistry` to know whether metadata was
   * accepted.
   */
  registryError: string | null;
  registry: RegisteredProject | null;
}

/**
 * Both the type and the parser go by this list: a name added here is read from the file, starts as
 * "" and gets the text check. Names that are not listed are ignored.
 */
const PROJECT_KEYS = [
  "projectId",
  "displayName",
  "repoPath",
  "repoRemote",
  "projectType",
  "memoryBinding",
  "accessBinding",
  "archetypeId",
  "buildSkillOverride",
  "testSkillOverride",
  "maintenanceProfileId",
] as const;
type ProjectKey = (typeof PROJECT_KEYS)[number];

const ENVIRONMENT_KEYS = [
  "id",
  "name",
  "kind",
  "accessReference",
  "sshConnectionReference",
  "databaseConnectionReference",
  "variableScopeReference",
] as const;
type EnvironmentKey = (typeof ENVIRONMENT_KEYS)[number];

const SCHEMA_VERSION = 1;
/**
 * Counted in UTF-16 code units, as `length` does, not in bytes.
 */
const MAX_METADATA_LENGTH = 256 * 1024;
/**
 * The most that UTF-8 needs for one code unit; a surrogate pair takes four bytes for two. A file
 * over 3 × 262,144 = 786,432 bytes is therefore too long whatever it contains.
 */
const MAX_BYTES_PER_CODE_UNIT = 3;
const MAX_TEXT_LENGTH = 2048;

/** Fails only when the metadata file is there and can't be read. */
export async function readProjectIdentity(rootPath: string): Promise<ProjectIdentity> {
  const folderName = folderNameOf(rootPath);
  // A file system's root has no name that could stand for a project.
  if (folderName === "") return unregistered("", null);
  const text = await readMetadata(rootPath);
  if (text === undefined) return unregistered(folderName, null);
  if (text === TOO_LARGE) return unregistered(folderName, "Project metadata is too large.");
  const project = parseRegisteredProjectYaml(text);
  const error = validateRegisteredProject(project);
  if (error) return unregistered(folderName, error);
  // From here on the project id is known not to be empty. The display name may be, and then the
  // folder's name fills in.
  return {
    logicalProjectId: project.projectId,
    displayName: project.displayName || folderName,
    hasRegistry: true,
    registryError: null,
    registry: project,
  };
}

/**
 * A symbol, so that no text in a file can be mistaken for it.
 */
const TOO_LARGE = Symbol("too large");

async function readMetadata(rootPath: string): Promise<string | typeof TOO_LARGE | undefined> {
  // Separators at the end are cut first: "/shop/" and "/shop" lead to the same file.
  const path = `${rootPath.replace(/[/\\]+$/, "")}/.vantor/project.yaml`;
  try {
    // Looked at first: in a project of others it may be a pipe or a link to an endless device.
    const stats = await stat(path);
    // This error has no `code`, so it passes both checks in the catch below and reaches the
    // caller.
    if (!stats.isFile()) throw new Error("Project metadata is not a file");
    // A first limit that spares reading a huge file. Text of one-byte characters can pass it and
    // still be too long, which the check after reading finds.
    if (stats.size > MAX_METADATA_LENGTH * MAX_BYTES_PER_CODE_UNIT) return TOO_LARGE;
    const text = await readFile(path, "utf8");
    return text.length > MAX_METADATA_LENGTH ? TOO_LARGE : text;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // Covers a missing file as well as a missing `.vantor` folder.
    if (code === "ENOENT") return undefined;
    // Something else may be called ".vantor"; but the project's folder itself has to be one.
    if (code === "ENOTDIR" && (await stat(rootPath)).isDirectory()) return undefined;
    throw error;
  }
}

export function folderNameOf(rootPath: string): string {
  return pathApi(HOST_PATH_STYLE).basename(rootPath);
}

function unregistered(folderName: string, registryError: string | null): ProjectIdentity {
  return {
    logicalProjectId: folderName,
    displayName: folderName,
    hasRegistry: false,
    registryError,
    registry: null,
  };
}

/**
 * A line-by-line reader of the few shapes that the file has; whatever else YAML allows is ignored.
 *
 *     projectId: shop
 *     environments:
 *       - id: live
 *         name: "Live"
 *         skillReferences:
 *           - deploy
 */
function parseRegisteredProjectYaml(text: string): RegisteredProject {
  const project: RegisteredProject = {
    schemaVersion: SCHEMA_VERSION,
    ...emptyTexts(PROJECT_KEYS),
    environments: [],
  };
  // The entry that indented lines belong to. It is also in `project.environments` already, so
  // filling it in here is enough.
  let environment: ProjectEnvironment | undefined;
  let inSkills = false;

  for (const line of text.split("\n").map((each) => each.replace(/\r$/, ""))) {
    if (line.startsWith("schemaVersion:")) {
      // Takes the leading whole number: "2.5" gives 2, and "x" gives NaN, which becomes 0.
      project.schemaVersion = Number.parseInt(line.slice("schemaVersion:".length), 10) || 0;
    } else if (line === "environments:") {
      environment = undefined;
    } else if (line.startsWith("  - ")) {
      // Two spaces and a dash open a new entry, even without an "environments:" line before it.
      environment = { ...emptyTexts(ENVIRONMENT_KEYS), skillReferences: [] };
      project.environments.push(environment);
      inSkills = false;
      // What follows the dash is the entry's first field: "  - id: live" leaves "id: live".
      assignField(environment, ENVIRONMENT_KEYS, line.slice(4));
    } else if (environment && line === "    skillReferences:") {
      inSkills = true;
    } else if (environment && inSkills && line.startsWith("      - ")) {
      // Has to be tried before the next branch: a skill such as "      - a:b" also starts with
      // four spaces and has a colon, and would end the list there.
      environment.skillReferences.push(unquoted(line.slice(8)));
    } else if (environment && line.startsWith("    ") && line.includes(":")) {
      // Any other indented line with a colon ends the skill list, also when its name is unknown.
      inSkills = false;
      assignField(environment, ENVIRONMENT_KEYS, line);
    } else {
      // Comments, blank lines and unknown fields end up here too, and match no key.
      assignField(project, PROJECT_KEYS, line);
    }
  }
  return project;
}

function emptyTexts<K extends string>(keys: readonly K[]) {
  return Object.fromEntries(keys.map((key) => [key, ""])) as Record<K, string>;
}

function assignField<K extends string>(
  target: Record<K, string>,
  keys: readonly K[],
  field: string,
) {
  const colon = field.indexOf(":");
  // Without a colon the name is "", which is in neither list of keys.
  const name = field.slice(0, Math.max(colon, 0)).trim();
  const key = keys.find((each) => each === name);
  // When a field is repeated, the last one wins.
  if (key) target[key] = unquoted(field.slice(colon + 1).trim());
}

function unquoted(value: string) {
  // The length check keeps a lone quote from counting as both the opening and the closing one.
  if (value.length < 2 || !value.startsWith('"') || !value.endsWith('"')) return value;
  // A backslash gives way to the character after it, whatever that is: `\"` becomes `"`, and `\n`
  // becomes a plain "n".
  return value.slice(1, -1).replace(/\\(.)/gs, "$1");
}

/** The first thing that is wrong, or nothing. */
function validateRegisteredProject(project: RegisteredProject): string | undefined {
  if (project.schemaVersion !== SCHEMA_VERSION) {
    return "Unsupported project metadata schemaVersion.";
  }
  // The id is the one field a project must have; the others may be empty, and an empty text passes
  // the check.
  if (!project.projectId || !PROJECT_KEYS.every((key) => isSafeText(project[key]))) {
    return "Project metadata contains an invalid identifier or reference.";
  }
  const ids = new Set<string>();
  for (const environment of project.environments) {
    const { id, name, skillReferences } = environment;
    const unsafe = !ENVIRONMENT_KEYS.every((key) => isSafeText(environment[key]));
    // Ids have to be unique within the project, as the set holds those of the entries before this
    // one.
    if (!id || !name || ids.has(id) || unsafe) return "Project environment metadata is invalid.";
    if (!skillReferences.every(isSafeText)) return "Project skill reference is invalid.";
    ids.add(id);
  }
  return undefined;
}

function isSafeText(text: string) {
  // Lines were split at "\n" and lost one "\r" at their end, but a "\r" further inside is still
  // there and is refused here.
  return text.length <= MAX_TEXT_LENGTH && !/[\r\n\0]/.test(text);
}
