/*
 * Answers three questions about the packages and imports of the active project. A parser checks
 * each payload before its handler runs; the handler then asks which project is active and reads
 * that project's folder. Without an active project the answer is an empty one of the usual shape,
 * so callers need no error path for it.
 */
import { containsAbsolutePath, hasTraversal } from "../../base/path-containment";
import {
  DEPENDENCY_DEPENDENTS_CHANNEL,
  DEPENDENCY_IMPACT_CHANNEL,
  DEPENDENCY_INVENTORY_CHANNEL,
} from "../../bridge/channels";
import { textOf } from "../../common/checks";
import { payload } from "../core/payload";
import { handle, noPayload } from "../core/requests";
import type { Services } from "../services";
import { dependentsOf, findImports, findPackages, impactOf } from "./dependency-inventory";

const REFUSAL = "Rejected dependency inventory";

/** All of them are about the focused project, and read it anew each time. */
export function registerDependencyRequests({ activeProjectRoot }: Services): void {
  handle(DEPENDENCY_INVENTORY_CHANNEL, noPayload(REFUSAL), async () => {
    const project = await activeProjectRoot();
    return project
      ? { projectId: project.id, packages: await findPackages(project.path) }
      : { projectId: null, packages: [] };
  });
  handle(DEPENDENCY_DEPENDENTS_CHANNEL, parseQuery, async ({ query }) => {
    const project = await activeProjectRoot();
    return project ? dependentsOf(await findImports(project.path), query) : [];
  });
  handle(DEPENDENCY_IMPACT_CHANNEL, parsePath, async ({ relativePath }) => {
    const project = await activeProjectRoot();
    return project
      ? impactOf(await findImports(project.path), relativePath)
      : { imports: [], dependents: [] };
  });
}

const isQuery = textOf(1, 200);
const parseQuery = payload(REFUSAL, {
  query: (value): value is string => isQuery(value) && !containsAbsolutePath(value),
});

const parseText = payload(REFUSAL, { relativePath: textOf(1, 1024) });

function parsePath(value: unknown): { relativePath: string } {
  // Backslashes are turned before the checks below, so `src\..\x` is judged as `src/../x`, and the
  // lookup gets one spelling on every platform.
  const relativePath = parseText(value).relativePath.replaceAll("\\", "/");
  // An absolute path or a step upwards is refused here, before the path reaches impactOf.
  if (containsAbsolutePath(relativePath) || hasTraversal(relativePath)) throw new Error(REFUSAL);
  return { relativePath };
}
