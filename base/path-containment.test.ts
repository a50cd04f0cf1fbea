/*
 * Checks the path rules first on plain text in both styles, then on a real folder tree full of
 * links. `folders` builds that tree, and the later tests ask where a write would land, whether it
 * stays within writable roots and whether it misses protected ones. The disk tests use the posix
 * style, apart from one Windows path that is resolved by its text.
 */
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import {
  canonicalExistingOrLexical,
  containsAbsolutePath,
  isInsideRoot,
  lexicalInside,
  writesAvoidProtectedRoots,
  writesStayWithinRoots,
} from "./path-containment";

// "..c" is an ordinary name, since only a whole piece ".." counts as leaving. "/a/bc" merely
// begins with the same letters as the root. On Windows case is folded, and between two drives the
// relative path comes out absolute, which means outside.
test.each([
  ["posix", "/a/b", "/a/b/", true],
  ["posix", "/a/b/", "/a/b", true],
  ["posix", "/a/b", "/a/b/..c", true],
  ["posix", "/", "/etc/hosts", true],
  ["posix", "/a/b", "/a/bc", false],
  ["posix", "/a/b", "/a", false],
  ["posix", "/a/b", "/a/B/c", false],
  ["win32", "C:\\Proj", "c:/proj/src/main.c", true],
  ["win32", "C:\\Proj", "D:\\Proj\\x", false],
  ["win32", "\\\\host\\share\\a", "\\\\HOST\\share\\a\\b", true],
  ["win32", "\\\\host\\share\\a", "\\\\host\\other\\a\\b", false],
  ["win32", "C:\\a", "\\\\host\\share\\a", false],
] as const)("%s: the root %s against %s: %s", (style, root, candidate, inside) => {
  expect(isInsideRoot(root, candidate, style)).toBe(inside);
});

test("joins a relative path below its root, whatever dots it holds", () => {
  const joined = ["", ".", "a/../b", "..b/c", "a.."].map((path) =>
    lexicalInside("/r", path, "posix"),
  );
  expect(joined).toEqual(["/r", "/r", "/r/b", "/r/..b/c", "/r/a.."]);
  expect(lexicalInside("C:\\R", "Sub/x", "win32")).toBe("C:\\R\\Sub\\x");
});

// Both styles must refuse each of these. In posix a backslash is part of a name, so "a\..\..\x"
// survives normalising and is caught because `hasTraversal` splits at both separators.
test.each(["../x", "a/../../x", "/etc/hosts", "C:x", "\\\\host\\share", "a\0", "a\\..\\..\\x"])(
  "refuses to join %j",
  (path) => {
    expect(() => lexicalInside("/r", path, "posix")).toThrow("Rejected path");
    expect(() => lexicalInside("C:\\r", path, "win32")).toThrow("Rejected path");
  },
);

test("knows the absolute paths of both systems on either", () => {
  expect(["/x", "\\x", "z:", "\0"].every(containsAbsolutePath)).toBe(true);
  // A drive is exactly one letter before the colon, so "1:" and "ab:c" are not absolute.
  expect(["", "x/y", "1:", "..", "ab:c"].some(containsAbsolutePath)).toBe(false);
});

/** A root with links to a folder outside, named for what they are. */
function folders() {
  // The tests compare resolved paths with these exactly, so the temporary folder's own path must
  // hold no links.
  const base = temporaryFolder();
  const [root, outside] = [join(base, "root"), join(base, "outside")];
  mkdirSync(join(root, "docs"), { recursive: true });
  mkdirSync(join(outside, "deep"), { recursive: true });
  writeFileSync(join(root, "file"), "");
  symlinkSync("../outside", join(root, "link"));
  // The target is never created, so `realpathSync` fails on this link and `followLinks` has to do
  // the work.
  symlinkSync(join(outside, "new.txt"), join(root, "broken"));
  symlinkSync("broken", join(root, "broken-twice"));
  // Reads like root/new.txt, but leads to outside/new.txt.
  symlinkSync("deep/../new.txt", join(root, "devious"));
  symlinkSync("../outside/deep", join(root, "deep"));
  symlinkSync("circle", join(root, "circle"));
  return { root, outside };
}

test("tells where a write would land, also through links that point to nothing", () => {
  const { root, outside } = folders();
  const reached = (path: string) => canonicalExistingOrLexical(`${root}/${path}`, "posix");
  // Dots in the argument are taken out as text before the disk is asked, so "docs/new" need not
  // exist. Dots inside a link's target are instead followed step by step.
  expect(reached("docs/new/../a.txt")).toBe(`${root}/docs/a.txt`);
  expect(reached("link/new/file.txt")).toBe(`${outside}/new/file.txt`);
  for (const path of ["broken", "broken-twice", "devious"]) {
    expect(reached(path)).toBe(`${outside}/new.txt`);
  }
  // Nothing can be created below a file, and a circle uses up the allowed links. Both make
  // `followLinks` give up, and the normalised path is the answer.
  expect(reached("file/below")).toBe(`${root}/file/below`);
  expect(reached("circle/x")).toBe(`${root}/circle/x`);
  expect(canonicalExistingOrLexical("C:\\No\\..\\Where", "win32")).toBe("C:\\Where");
});

test("finds a folder by another spelling where letter case doesn't count", () => {
  const { root } = folders();
  // Such a disk has "docs", too, and tells how it is really written.
  const real = realpathSync.native;
  const disk = vi
    .spyOn(realpathSync, "native")
    .mockImplementation((path) => real(path, "utf8").replace("/docs", "/Docs"));
  // "new.txt" doesn't exist, so the folder above it is looked up and comes back as "Docs", which
  // matches the protected root.
  const avoids = writesAvoidProtectedRoots(["docs/new.txt"], [root], [`${root}/Docs`], "posix");
  disk.mockRestore();
  expect(avoids).toBe(false);
});

test("lets a write stay within the writable roots only", () => {
  const { root, outside } = folders();
  // The empty root is filtered out and does not stand for the current folder.
  const allowed = (...paths: string[]) => writesStayWithinRoots(paths, ["", root], "posix");
  expect(allowed("docs/new.txt", ` ${root}/x `)).toBe(true);
  // Each path is paired with a good one, since a single bad path refuses the whole set.
  // "docs/../x" would land inside, but any ".." is refused before links are looked at.
  for (const path of ["link/x", "broken", "devious", "docs/../x", `${outside}/x`, "a\0", " "]) {
    expect([path, allowed("docs/new.txt", path)]).toEqual([path, false]);
  }
  // A name, which only looks like a drive: from inside the root it would seem to lie there.
  symlinkSync(outside, join(root, "c:out"));
  // Read as given, "c:out/x" is relative to this folder and so seems inside the root. Joined to
  // the root it follows the link outside, and every reading has to stay inside.
  vi.spyOn(process, "cwd").mockReturnValue(join(root, "docs"));
  expect(allowed("c:out/x")).toBe(false);
  vi.restoreAllMocks();
  // With no paths or no roots the answer is false, not true for want of a counterexample.
  expect(allowed()).toBe(false);
  expect(writesStayWithinRoots(["x"], [], "posix")).toBe(false);
});

test("keeps writes away from protected roots, by name and by link", () => {
  const { root, outside } = folders();
  const avoids = (paths: string[], kept = [outside]) =>
    writesAvoidProtectedRoots(paths, [root], kept, "posix");
  expect(avoids(["docs/new.txt", `${root}/x`])).toBe(true);
  for (const path of ["link/x", "broken", `${outside}/x`, "docs/../x"]) {
    expect([path, avoids([path])]).toEqual([path, false]);
  }
  // The protected root itself may be reached by a link only, or by its name only.
  expect(avoids(["link/x"], [`${root}/link`])).toBe(false);
  // Joined to the root, "c:new/x" falls in the protected folder, although the text alone looks
  // like a drive path.
  expect(avoids(["c:new/x"], [`${root}/c:new`])).toBe(false);
  // Of folders within each other the innermost one decides.
  expect(avoids(["docs/x"], [join(root, "..")])).toBe(true);
  // The writable root opens the folder around it, but "docs" is protected further in and decides.
  expect(avoids(["docs/x"], [join(root, ".."), `${root}/docs`])).toBe(false);
  // A root that is both writable and protected stays protected, because only a writable root
  // strictly inside opens it.
  expect(avoids(["docs/x"], [root])).toBe(false);
  // By name this lies in the writable root, but the link leads to the folder beside it, which only
  // the protected root covers.
  expect(avoids(["link/x"], [join(root, "..")])).toBe(false);
  expect(avoids([])).toBe(false);
  // Having nothing to protect is answered first, so even an empty list of paths passes here.
  expect(avoids([], [])).toBe(true);
});
