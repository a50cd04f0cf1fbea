/*
 * Checks resolveReportedPaths against real folders on disk. Each case calls setUp anew, which
 * writes the files, registers the projects and returns a resolver. That resolver shortens a found
 * file to "project: path" and gives the bare status otherwise.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createProjectRoots } from "./project-roots";
import { resolveReportedPaths } from "./resolve-paths";

const FILES = [
  "app/README",
  "app/src/main.ts",
  "app/lib/index.ts",
  "app/inner/deep/x.ts",
  "web/src/main.ts",
  "web/only.ts",
  "api/src/main.ts",
  "api/lib/x.ts",
  "hidden/secret.ts",
];

/** The projects app, app/inner, web, api and a hidden one; the focus lies on app. */
async function setUp() {
  const base = temporaryFolder();
  for (const file of FILES) {
    mkdirSync(dirname(join(base, file)), { recursive: true });
    writeFileSync(join(base, file), "");
  }
  // The target counts from the link's own folder, app, so the link leads into hidden and asking
  // for link.ts has to give "outside".
  symlinkSync("../hidden/secret.ts", join(base, "app/link.ts"));
  const projects = createProjectRoots(join(base, "data"));
  const ids: Record<string, string> = {};
  for (const name of ["app", "app/inner", "web", "api", "hidden"]) {
    ids[name] = (await projects.addProjectRoot(join(base, name))).at(-1)?.id ?? "";
  }
  await projects.setProjectVisible(ids.hidden ?? "", false);
  return async (path: string, prefer?: string) => {
    // A leading slash stands for the temporary folder, so "/app/nowhere.ts" becomes an absolute
    // path below it.
    const wanted = path.startsWith("/") ? join(base, path) : path;
    const request = { paths: [wanted], ...(prefer && { preferRootId: ids[prefer] ?? "" }) };
    const [answer] = await resolveReportedPaths(projects, request, ids.app ?? null);
    if (answer?.status !== "file") return answer?.status;
    // The keys of ids are also the folders below base, which lets the next line rebuild the
    // absolute path from them.
    const project = Object.keys(ids).find((name) => ids[name] === answer.rootId);
    expect(answer.absolutePath).toBe(join(base, project ?? "", answer.relativePath));
    return `${project}: ${answer.relativePath}`;
  };
}

test.each([
  ["src/main.ts:12", "app: src/main.ts"],
  ["README", "app: README"],
  ["only.ts", "web: only.ts"],
  ["lib", "directory"],
  ["nowhere.ts", "missing"],
  ["secret.ts", "missing"],
  ["link.ts", "outside"],
  ["../web/only.ts", "invalid"],
  ["/app/inner/deep/x.ts", "app/inner: deep/x.ts"],
  ["/app/nowhere.ts", "missing"],
  ["/hidden/secret.ts", "outside"],
])("finds %s: %s", async (path, found) => {
  expect(await (await setUp())(path)).toBe(found);
});

// The preference replaces the focus on app. As app/inner has no src/main.ts, the others are
// searched, and app, web and api each hold one.
test("looks in the preferred project first and does not guess among the others", async () => {
  const resolve = await setUp();
  expect(await resolve("src/main.ts", "web")).toBe("web: src/main.ts");
  expect(await resolve("src/main.ts", "app/inner")).toBe("ambiguous");
});
