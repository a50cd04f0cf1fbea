import { lstat, mkdir, rename, writeFile } from "node:fs/promises";
import { basename, dirname, join, normalize, relative } from "node:path";
import { containsAbsolutePath } from "../../base/path-containment";
import { inPinnedFolder } from "../../base/pinned-folder";
import { createSerialQueue } from "../../base/serial-queue";
import type { FileCreateRequest, FileRenameRequest, ProjectFileRef } from "../../common/projects";
import type { ProjectRoots } from "./project-roots";
import { isMissing } from "./root-jail";

export type FileOperations = ReturnType<typeof createFileOperations>;

/** What the file tree does to a project's entries. */
export function createFileOperations({
  resolveProjectPath,
}: Pick<ProjectRoots, "resolveProjectPath">) {
  /** A rename replaces what has the new name: two at once could both have found it free. */
  const inTurn = createSerialQueue();

  /** Answers the new entry's path. */
  async function createProjectEntry(request: FileCreateRequest): Promise<string> {
    const { rootId, parentRelativePath, name, directory } = request;
    const parent = await resolveProjectPath({ rootId, relativePath: parentRelativePath });
    await inPinnedFolder(parent, async (folder) => {
      const path = join(folder, name);
      await refuseTaken(path);
      if (directory) await mkdir(path);
      else await writeFile(path, "", { flag: "wx" });
    });
    return join(parent, name);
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
    const root = await resolveProjectPath({ rootId, relativePath: "" });
    await inPinnedFolder(dirname(path), async (folder) => {
      await refuseTaken(join(folder, newName));
      if (relative(root, target).startsWith("..")) throw new Error("Rejected path");
      await rename(join(folder, basename(path)), join(folder, newName));
    });
    return [path, target];
  }

  return {
    createProjectEntry,
    renameProjectEntry: (request: FileRenameRequest) => inTurn(() => renameProjectEntry(request)),
    entryPath,
  };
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
