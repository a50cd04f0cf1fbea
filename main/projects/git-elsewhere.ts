import { lstat, readlink, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { createFolderProbe } from "../../base/folder-probe";
import { readPlainFile } from "./plain-file";

/** More than any path takes. */
const GIT_FILE_BYTES = 64 * 1024;

/**
 * A linked worktree and a submodule keep their index and HEAD outside of their own folder, where its
 * watch doesn't see them. Ordinary repositories cost nothing here.
 */
export function createGitElsewhere(onChange: (path: string) => unknown) {
  /** By project; nothing where ".git" is a folder or missing. */
  const folders = new Map<string, string | undefined>();
  const states = new Map<string, string>();

  return {
    /** Reports ".git" when something has changed in the folder that it names. */
    async check(project: string): Promise<void> {
      if (!folders.has(project)) folders.set(project, await folderElsewhere(project));
      const folder = folders.get(project);
      if (folder === undefined) return;
      const [before, now] = [states.get(project), await stateOf(folder)];
      states.set(project, now);
      if (before !== undefined && before !== now) onChange(join(project, ".git"));
    },
    /** Another entry may stand there now: a project, or its ".git". */
    lookAgain(path: string): void {
      folders.delete(basename(path) === ".git" ? dirname(path) : path);
    },
  };
}

const folderElsewhere = createFolderProbe(async (project) => {
  const path = join(project, ".git");
  const stats = await lstat(path).catch(() => undefined);
  if (stats?.isSymbolicLink()) return resolve(project, await readlink(path));
  const file = stats?.isFile() ? await readPlainFile(path, GIT_FILE_BYTES) : undefined;
  return file && folderNamedBy(file.toString(), project);
});

/** What a ".git" file says, which stands in this folder. */
export function folderNamedBy(gitFile: string, folder: string): string | undefined {
  const [, named] = /^gitdir: (.+?)[\r\n]*$/s.exec(gitFile) ?? [];
  return named && resolve(folder, named);
}

/** Git replaces its files, which changes the folder. A commit may add no more than a line to the log. */
const stateOf = createFolderProbe(async (folder) => {
  const looks = [folder, join(folder, "logs", "HEAD")].map((path) =>
    stat(path, { bigint: true }).then(
      ({ mtimeNs }) => mtimeNs,
      () => undefined,
    ),
  );
  return (await Promise.all(looks)).join(" ");
});
