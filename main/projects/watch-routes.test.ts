/*
 * Checks how changes on disk are matched to granted folders that may lie inside one another: which
 * roots get watched, and under which ids and relative paths a change is told.
 */
import { expect, test } from "vitest";
import { changedFolderIds, changesInProjects, outermostFolders } from "./watch-routes";

/**
 * "/code/application begins" with the same letters as "/code/app" without lying inside it, so
 * comparing bare text would match it wrongly.
 */
const granted = {
  projects: [
    { id: "inner", path: "/code/app/packages/ui" },
    { id: "app", path: "/code/app" },
    { id: "other", path: "/code/application" },
  ],
  knowledge: [
    { id: "docs", path: "/code/app/docs" },
    { id: "guides", path: "/guides" },
  ],
};

test("watches each tree once, from its outermost folder", () => {
  expect(outermostFolders(granted)).toEqual(["/code/app", "/code/application", "/guides"]);
});

test("tells every folder about the changes inside it, in its own terms", () => {
  // The second path is the inner project's own folder: empty for that project, "packages/ui" for
  // the one around it.
  const paths = ["/code/app/packages/ui/a.ts", "/code/app/packages/ui", "/code/app/docs/b.md"];
  const changes = paths.map((path) => ({ path, kind: "change" as const }));
  expect(changesInProjects(changes, granted.projects)).toEqual([
    { rootId: "inner", kind: "change", relativePath: "a.ts" },
    { rootId: "app", kind: "change", relativePath: "packages/ui/a.ts" },
    { rootId: "inner", kind: "change", relativePath: "" },
    { rootId: "app", kind: "change", relativePath: "packages/ui" },
    { rootId: "app", kind: "change", relativePath: "docs/b.md" },
  ]);
  expect(changedFolderIds(changes, granted.knowledge)).toEqual(["docs"]);
});
