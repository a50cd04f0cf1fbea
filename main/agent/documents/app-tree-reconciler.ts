import { realpath, rmdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import {
  HOST_PATH_STYLE,
  hasTraversal,
  isInGitFolder,
  isInsideRoot,
} from "../../../base/path-containment";
import { PLAN_STATUSES, type PlanStatus } from "../../../common/plans";
import {
  exists,
  isDirectory,
  listFiles,
  listMarkdown,
  makeFolder,
  moveFile,
  readDocument,
  removeDocument,
  removeEmptyDirs,
  sameBytes,
  uniqueDestination,
  writeDocument,
} from "./app-tree-files";
import { applyPlanStatusYaml, hasStatusYaml, planProject, planStatusFolder } from "./plan-document";
import { projectDocuments, projectSlug } from "./vantor-folder";

/** What agents and the user share. Older copies lie below `.md` and in the projects. */
const VANTOR_KINDS = ["handoff", "blueprints", "plans"];

/** The memory engine's index, an SQLite database. The engine may have it open, so it stays in `.md`. */
const INDEX_FILES = [
  "workspace_index.sqlite",
  "workspace_index.sqlite-wal",
  "workspace_index.sqlite-shm",
  "workspace_index.sqlite-journal",
  "workspace_schema.sql",
];

interface ReconcileAction {
  action: "create_dir" | "dedupe" | "move" | "quarantine" | "status_fix";
  from?: string;
  to: string;
  detail?: string;
}

/** What a run did. The file keeps the last run that did more than make folders. */
interface ReconcileReport {
  dryRun: boolean;
  ranAt: string;
  actions: ReconcileAction[];
  errors: string[];
}

export interface ReconcileOptions {
  /** Only reports. */
  dryRun?: boolean;
  now?: Date;
  projects?: GatheredProjects;
}

/** The projects whose own documents are gathered. */
interface GatheredProjects {
  roots: readonly string[];
  /** The files below a folder that git tracks. Fails when nobody knows. */
  trackedFiles(folder: string): Promise<ReadonlySet<string>>;
}

/** Gathers older copies of the shared documents into one folder tree, and puts plans in order. */
export async function reconcileVantorRoot(
  root: string,
  { dryRun = false, now = new Date(), projects }: ReconcileOptions = {},
): Promise<ReconcileReport> {
  const ranAt = now
    .toISOString()
    .replace(/\.\d+Z$/, "Z")
    .replaceAll(":", "-");
  const report: ReconcileReport = { dryRun, ranAt, actions: [], errors: [] };
  const legacyRoot = join(root, ".md");

  async function act(action: ReconcileAction, work: () => Promise<unknown>) {
    report.actions.push(action);
    if (!dryRun) await work();
  }

  async function move(from: string, to: string, detail?: string) {
    const target = dryRun ? to : await uniqueDestination(to);
    const action = { action: "move", from, to: target, ...(detail && { detail }) } as const;
    await act(action, () => reporting(from, moveFile(from, target)));
  }

  /** One file that can't be moved keeps none of the others. */
  async function reporting(file: string, work: Promise<void>) {
    try {
      await work;
    } catch (error) {
      report.errors.push(`Could not move ${file}: ${(error as Error).message}`);
    }
  }

  async function quarantine(file: string, detail: string) {
    const inside = relative(root, file);
    const name = isAbsolute(inside) || hasTraversal(inside) ? basename(file) : inside;
    const to = join(root, "_reconcile", ranAt, name);
    await act({ action: "quarantine", from: file, to, detail }, async () =>
      reporting(file, moveFile(file, await uniqueDestination(to))),
    );
  }

  /** Into the tree, at the same place as in the folder that it comes from. */
  async function mergeFile(file: string, from: string) {
    const destination = join(root, relative(from, file));
    if (!(await exists(destination))) {
      await move(file, destination);
    } else if (await sameBytes(file, destination)) {
      const detail = "identical copy already in the app .vantor layout";
      await act({ action: "dedupe", from: file, to: destination, detail }, () =>
        reporting(file, removeDocument(file)),
      );
    } else if (basename(file).toLowerCase() === "readme.md") {
      await quarantine(file, "older README differs from the app .vantor copy");
    } else {
      await move(file, destination, "name conflict; kept both");
    }
  }

  /** With a number in its name it would be the blueprint of another project. */
  async function isSecondBlueprint(file: string, from: string) {
    const destination = join(root, relative(from, file));
    const isBlueprint = dirname(destination) === join(root, "blueprints");
    return isBlueprint && (await exists(destination)) && !(await sameBytes(file, destination));
  }

  async function quarantineLegacyStrays() {
    for (const file of await listFiles(legacyRoot)) {
      const [first = "", ...below] = relative(legacyRoot, file).toLowerCase().split(sep);
      const isIndex = below.length === 0 && INDEX_FILES.includes(first);
      if (isIndex || VANTOR_KINDS.includes(first)) continue;
      await quarantine(file, "not part of the app .vantor layout");
    }
  }

  async function placeLoosePlans() {
    for (const file of await listMarkdown(join(root, "plans"))) {
      const status = planStatusFolder(await readDocument(file));
      const target = join(root, "plans", status, basename(file));
      await move(file, target, "plan outside a status folder");
    }
  }

  async function fixPlanStatus(status: PlanStatus) {
    for (const file of await listMarkdown(join(root, "plans", status))) {
      const text = await readDocument(file);
      if (hasStatusYaml(text) && planStatusFolder(text) === status) continue;
      const action = { action: "status_fix", from: file, to: file } as const;
      await act({ ...action, detail: `status: ${status}` }, () =>
        writeDocument(file, applyPlanStatusYaml(text, status)).catch(() =>
          report.errors.push(`Could not update status in ${file}`),
        ),
      );
    }
  }

  for (const folder of vantorFolders(root)) {
    if (await isDirectory(folder)) continue;
    await act({ action: "create_dir", to: folder }, () =>
      makeFolder(folder).catch(() => report.errors.push(`Could not make ${folder}`)),
    );
  }
  const legacyFolders = VANTOR_KINDS.map((kind) => join(legacyRoot, kind));
  for (const file of await filesBelow(legacyFolders)) await mergeFile(file, legacyRoot);
  await quarantineLegacyStrays();
  const shared = await realpath(root).catch(() => root);
  const emptied: string[] = [];
  for (const project of projects?.roots ?? []) {
    const folder = join(await realpath(project).catch(() => project), ".vantor");
    // Vantor's own data can be opened as a project. Merged with itself, the tree would be emptied.
    if (folder === shared) continue;
    const files = await filesBelow(await ownKindFolders(folder));
    for (const file of await ownDocuments(folder, project, files, projects)) {
      if (await isSecondBlueprint(file, folder)) continue;
      await mergeFile(file, folder);
      emptied.push(dirname(file));
    }
  }
  await placeLoosePlans();
  for (const status of PLAN_STATUSES) await fixPlanStatus(status);
  if (dryRun) return report;

  await removeEmptyDirs(legacyRoot);
  for (const folder of emptied) await removeEmptied(folder);
  if (report.actions.some(({ action }) => action !== "create_dir")) {
    const log = join(root, "_reconcile", "reconcile-log.json");
    const text = `${JSON.stringify(report, undefined, 2)}\n`;
    await writeDocument(log, text).catch((error) => console.warn(`${log} was not written:`, error));
  }
  return report;
}

/**
 * Removes a project's folder from which documents were taken, when nothing is left in it, and so those
 * above it up to `.vantor`. What was empty before stays: to git it can be a submodule.
 */
async function removeEmptied(folder: string): Promise<void> {
  const isRemoved = await rmdir(folder).then(
    () => true,
    () => false,
  );
  if (isRemoved && basename(folder) !== ".vantor") await removeEmptied(dirname(folder));
}

async function filesBelow(folders: readonly string[]): Promise<string[]> {
  return (await Promise.all(folders.map(listFiles))).flat();
}

/**
 * Where a project's `.vantor` holds documents. A project may come from anywhere, and a link in it
 * could lead to any folder of the user, whose files would then be moved away: links don't count.
 */
async function ownKindFolders(vantorFolder: string): Promise<string[]> {
  const folders = VANTOR_KINDS.map((kind) => join(vantorFolder, kind));
  const isOwn = await Promise.all(
    folders.map(async (folder) => (await realpath(folder).catch(() => undefined)) === folder),
  );
  return folders.filter((_folder, index) => isOwn[index]);
}

/**
 * The documents that bear the project's own name. Others would pass for those of another project, on
 * which its agents rely. What git tracks stays as well: moved away, it would be deleted for the whole
 * team with the next commit.
 */
async function ownDocuments(
  vantorFolder: string,
  project: string,
  files: readonly string[],
  projects?: GatheredProjects,
): Promise<string[]> {
  if (files.length === 0) return [];
  const tracked = await projects?.trackedFiles(vantorFolder).catch(() => undefined);
  if (!tracked) return [];
  const isInside = (folder: string, file: string) => isInsideRoot(folder, file, HOST_PATH_STYLE);
  // A repository within another one, as submodules are. The outer one knows nothing of its files.
  const repositories = files
    .filter((file) => isInGitFolder(relative(vantorFolder, file)))
    .map((file) => file.replace(/[/\\]\.git(?:[/\\].*)?$/is, ""));
  // Of a submodule that was never fetched, git only lists the folder, which may be `.vantor` itself.
  const isTracked = (path: string): boolean =>
    tracked.has(path) || (path !== vantorFolder && isTracked(dirname(path)));
  const places = projectDocuments(vantorFolder, project);
  const plans = join(vantorFolder, "plans");
  async function isOwn(file: string) {
    if (isTracked(file) || repositories.some((folder) => isInside(folder, file))) return false;
    if (!isInside(plans, file)) return places.some((place) => isInside(place, file));
    const text = await readDocument(file).catch(() => "");
    return planProject(text) === projectSlug(project);
  }
  const own: string[] = [];
  for (const file of files) if (await isOwn(file)) own.push(file);
  return own;
}

function vantorFolders(root: string): string[] {
  const plans = PLAN_STATUSES.map((status) => join("plans", status));
  return ["handoff", "blueprints", ...plans].map((folder) => join(root, folder));
}
