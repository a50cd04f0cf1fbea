import { join } from "node:path";

/** The folder of the documents that agents and the user share across projects. */
export function vantorRootFor(userDataRoot: string): string {
  return join(userDataRoot, ".vantor");
}

/** The name of a project in that folder: that of its own folder. */
export function projectSlug(projectPath: string): string {
  return (
    projectPath
      .replace(/[/\\]+$/, "")
      .split(/[/\\]/)
      .at(-1) ?? ""
  );
}
