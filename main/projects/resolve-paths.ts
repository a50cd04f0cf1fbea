/*
 * Turns each reported path into one status, and for a file also into its project and relative
 * path. Absolute paths are matched to the deepest visible root that contains them; relative ones
 * are tried in the preferred or focused project, then in the rest. Both ways end in inspect, which
 * asks the disk.
 */
import { stat } from "node:fs/promises";
import { basename, isAbsolute, normalize, relative, sep } from "node:path";
import { hasTraversal } from "../../base/path-containment";
import {
  normalizeReportedPath,
  type ReportedPathResolution,
  type ReportedPathsRequest,
} from "../../common/reported-path";
import type { ProjectRoot, ProjectRoots } from "./project-roots";
import { realFolder } from "./root-jail";

/** Finds the files that an agent's answer mentions in the projects that the user sees. */
export async function resolveReportedPaths(
  projects: Pick<ProjectRoots, "loadProjects" | "resolveProjectPath">,
  { paths, preferRootId }: ReportedPathsRequest,
  focusedRootId: string | null,
): Promise<ReportedPathResolution[]> {
  const roots = (await projects.loadProjects()).filter(({ visible }) => visible);
  const withId = (id?: string | null) => roots.find((root) => root.id === id);
  // An unknown or hidden preferred project falls back to the focused one. With neither, all
  // visible projects are searched as equals.
  const first = withId(preferRootId) ?? withId(focusedRootId);

  async function resolveOne(reported: string): Promise<ReportedPathResolution> {
    const path = normalizeReportedPath(reported, { inCode: true, anyName: true });
    if (path === undefined) return { status: "invalid" };
    return isAbsolute(path) ? resolveAbsolute(path) : resolveRelative(path);
  }

  async function resolveAbsolute(path: string): Promise<ReportedPathResolution> {
    let closest: { root: ProjectRoot; relativePath: string } | undefined;
    for (const root of roots) {
      // A root whose real folder can't be had is skipped, so it doesn't fail the search in the
      // others.
      const real = await realFolder(root.path).catch(() => undefined);
      if (real === undefined) continue;
      // The path may be spelled through the registered folder or through its real one, so both are
      // tried.
      for (const base of [root.path, real]) {
        const relativePath = relative(base, normalize(path));
        // An empty result means the root itself, which doesn't count as inside.
        const isInside =
          relativePath !== "" && !isAbsolute(relativePath) && !hasTraversal(relativePath);
        // The shorter the rest of the path, the deeper the root.
        if (isInside && (!closest || relativePath.length < closest.relativePath.length)) {
          closest = { root, relativePath };
        }
      }
    }
    return closest ? inspect(closest.root, closest.relativePath) : { status: "outside" };
  }

  async function resolveRelative(path: string): Promise<ReportedPathResolution> {
    if (first) {
      const answer = await inspect(first, path);
      // Only "missing" lets the search go on: a directory or a refused path in the first project
      // settles the answer.
      if (answer.status !== "missing") return answer;
    }
    const others = roots.filter((root) => root !== first);
    const answers = await Promise.all(others.map((root) => inspect(root, path)));
    // Directories and refused paths in the other projects are dropped here, so a folder found only
    // there is reported as missing.
    const [file, another] = answers.filter(({ status }) => status === "file");
    // Opening one of several would be a guess.
    return another ? { status: "ambiguous" } : (file ?? { status: "missing" });
  }

  async function inspect(root: ProjectRoot, path: string): Promise<ReportedPathResolution> {
    try {
      const absolutePath = await projects.resolveProjectPath({
        rootId: root.id,
        relativePath: path,
      });
      const stats = await stat(absolutePath).catch(() => undefined);
      if (!stats) return { status: "missing" };
      if (stats.isDirectory()) return { status: "directory" };
      const relativePath = relative(await realFolder(root.path), absolutePath);
      return {
        status: "file",
        rootId: root.id,
        relativePath: relativePath.split(sep).join("/"),
        name: basename(absolutePath),
        absolutePath,
      };
    } catch {
      // A failure of resolveProjectPath or realFolder ends here, while a failed stat has already
      // become "missing".
      return { status: "outside" };
    }
  }

  // Answers keep the order of the paths.
  return Promise.all(paths.map(resolveOne));
}
