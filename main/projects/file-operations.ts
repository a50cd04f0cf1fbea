import { lstat, mkdir, rename, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, normalize, relative } from "node:path";
import { containsAbsolutePath } from "../../base/path-containment";
import type { FileCreateRequest, FileRenameRequest, ProjectFileRef } from "../../common/projects";
import type { ProjectRoots } from "./project-roots";
import { isMissing } from "./root-jail";

export type FileOperations = ReturnType<typeof createFileOperations>;

/** What the file tree does to a project's entries. */
export function createFileOperations({
  resolveProjectPath,
}: Pick<ProjectRoots, "resolveProjectPath">) {
  /** Answers the new entry's path. */
  async function createProjectEntry(request: FileCreateRequest): Promise<string> {
    const { rootId, parentRelativePath, name, directory } = request;
    const parent = await resolveProjectPath({ rootId, relativePath: parentRelativePath });
    if (!(await stat(parent)).isDirectory()) throw new Error("Rejected path");
    const path = join(parent, name);
    await refuseTaken(path);
    if (directory) await mkdir(path);
    else await writeFile(path, "", { flag: "wx" });
    return path;
  }

  /**
   * The path of the entry itself: a link is not followed, since it's the link that is to be renamed
   * or thrown away. The project's own folder is no entry.
   */
  async function entryPath({ rootId, relativePath }: ProjectFileRef): Promise<string> {
    const entry = normalize(relativePath);
    const name = basename(entry);
    if (name === "." || name === "..") throw new Error("Rejected path");
    return join(await resolveProjectPath({ rootId, relativePath: dirname(entry) }), name);
  }

  /** Answers the old and the new path; nothing when the name stays. */
  async function renameProjectEntry(request: FileRenameRequest): Promise<string[]> {
    const { rootId, newName } = request;
    const path = await entryPath(request);
    const target = join(dirname(path), newName);
    if (target === path) return [];
    await refuseTaken(target);
    const root = await resolveProjectPath({ rootId, relativePath: "" });
    if (relative(root, target).startsWith("..")) throw new Error("Rejected path");
    await rename(path, target);
    return [path, target];
  }

  return { createProjectEntry, renameProjectEntry, entryPath };
}

async function refuseTaken(path: string) {
  try {
    await lstat(path);
  } catch (error) {
    if (isMissing(error)) return;
    throw error;
  }
  throw new Error("That name already exists.");
}

/** The name as it will be used, without white space around it. */
export function parseEntryName(value: string): string {
  const name = value.trim();
  if (name === "" || /[/\\]|\.$/.test(name) || containsAbsolutePath(name)) {
    throw new Error("Enter a valid file or folder name.");
  }
  return name;
}
