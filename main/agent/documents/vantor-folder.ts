import { join } from "node:path";
import { canonicalExistingOrLexical, HOST_PATH_STYLE } from "../../../base/path-containment";

/**
 * The folder of the documents that agents and the user share across projects, by its real path: the
 * user may keep it elsewhere, but no link below it counts.
 */
export function vantorRootFor(userDataRoot: string): string {
  return canonicalExistingOrLexical(join(userDataRoot, ".vantor"), HOST_PATH_STYLE);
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
