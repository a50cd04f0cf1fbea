/*
 * Makes a real git repository in a temporary folder, with helpers to write, commit and inspect its
 * files. The folder above the repository serves as HOME, so git reads the identity written there
 * and not the settings of whoever runs the tests. gitBefore238 puts a wrapper script ahead of the
 * real git on the PATH.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ProjectRoot } from "../main/projects/project-roots";
import { temporaryFolder } from "./temporary-folder";

/** A project with a repository of its own, for the running test alone. */
export function gitProject(id = "11111111-1111-4111-8111-111111111111") {
  const home = temporaryFolder();
  const root = join(home, "project");
  mkdirSync(root);
  const env = { PATH: process.env.PATH, HOME: home };

  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: root, env, encoding: "utf8", stdio: "pipe" });

  function write(files: Record<string, string | Buffer>) {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true });
      writeFileSync(join(root, path), content);
    }
  }

  // Has to be there before the first commit, which needs a name and an email.
  writeFileSync(join(home, ".gitconfig"), "[user]\nname = Anna\nemail = anna@example.com\n");
  git("init", "-q", "-b", "main");
  const project: ProjectRoot = { id, path: root, visible: true };
  return {
    id,
    root,
    home,
    env,
    git,
    write,
    loadProjects: async () => [project],
    // Takes in whatever earlier writes left uncommitted. With nothing to commit git fails, and
    // this throws.
    commit(files: Record<string, string | Buffer>, message = "Begin") {
      write(files);
      git("add", "-A");
      git("commit", "-q", "-m", message);
    },
    /** Paths that the index changes against the last commit. */
    staged: () => git("diff", "--cached", "--name-only", "-z").split("\0").filter(Boolean),
  };
}

/** The environment of a git that knows nothing of `safe.bareRepository`. */
export function gitBefore238({ home, env }: ReturnType<typeof gitProject>) {
  const bin = join(home, "old-git");
  mkdirSync(bin);
  // Bash, not this template, replaces the setting's name in each argument. The old PATH is put
  // back first, or exec would find this script again and loop.
  const run = `PATH='${env.PATH}' exec git "\${@/safe.bareRepository/x.unknown}"`;
  writeFileSync(join(bin, "git"), `#!/bin/bash\n${run}\n`, { mode: 0o755 });
  return { ...env, PATH: `${bin}:${env.PATH}` };
}
