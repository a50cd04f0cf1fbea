import { join } from "node:path";
import { canonicalExistingOrLexical, HOST_PATH_STYLE } from "../../../base/path-containment";
import { skillsFolder } from "./skills";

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

/**
 * Where the tree, or a project's own `.vantor`, keeps what only this project's agents read and write:
 * the folder of its handoffs, and its blueprint.
 */
export function projectDocuments(vantorRoot: string, projectPath: string): string[] {
  const slug = projectSlug(projectPath);
  // A folder may be called "a\\..", and that of a whole disk has no name.
  if (["", ".", ".."].includes(slug)) return [];
  return [join(vantorRoot, "handoff", slug), join(vantorRoot, "blueprints", `${slug}.md`)];
}

/**
 * The other way round: the project whose agents alone write this document, whatever it says of itself.
 * The path may be absolute, or begin at the tree or above it.
 */
export function documentOwner(path: string): string | undefined {
  const names = path.split(/[/\\]+/);
  const beginsInTree = ["handoff", "blueprints"].includes(names[0] ?? "");
  // Above the tree, folders may have any name.
  const above = beginsInTree ? -1 : names.findIndex((name) => [".vantor", ".md"].includes(name));
  const tree = names.slice(above + 1);
  const [kind, name] = tree;
  if (kind === "plans") return undefined;
  if (kind === "blueprints" && tree.length === 2) return name?.replace(/\.md$/, "");
  const handoff = tree.indexOf("handoff");
  return handoff >= 0 && tree.length > handoff + 2 ? tree[handoff + 1] : undefined;
}

/** What the agents of one project reach outside of it. */
interface SharedPlaces {
  /** From which agents name the documents. It is not open to them itself. */
  root: string;
  /** To read and write: a folder and a file. */
  own: string[];
  /** Folders whose files can be read one by one. */
  readable: string[];
}

export function sharedPlaces(userDataRoot: string, projectPath: string): SharedPlaces {
  const root = vantorRootFor(userDataRoot);
  // An agent could have put a link there which leads to what another project keeps.
  const isReal = (path: string) => canonicalExistingOrLexical(path, HOST_PATH_STYLE) === path;
  return {
    root,
    own: projectDocuments(root, projectPath).filter(isReal),
    readable: [skillsFolder(userDataRoot), ...[join(root, "plans")].filter(isReal)],
  };
}
