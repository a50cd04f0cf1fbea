import { expect, test } from "vitest";
import { outermostFolders, routeFilesystemChanges } from "./watch-routes";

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
  const change = (path: string) => ({ path, kind: "change" as const });
  const paths = ["/code/app/packages/ui/a.ts", "/code/app/packages/ui", "/code/app/docs/b.md"];
  expect(routeFilesystemChanges(paths.map(change), granted)).toEqual({
    changes: [
      { rootId: "inner", kind: "change", relativePath: "a.ts" },
      { rootId: "app", kind: "change", relativePath: "packages/ui/a.ts" },
      { rootId: "inner", kind: "change", relativePath: "" },
      { rootId: "app", kind: "change", relativePath: "packages/ui" },
      { rootId: "app", kind: "change", relativePath: "docs/b.md" },
    ],
    sourceIds: ["docs"],
  });
});
