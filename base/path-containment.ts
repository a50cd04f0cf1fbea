import { lstatSync, readlinkSync, realpathSync } from "node:fs";
import path from "node:path";

export type PathStyle = "posix" | "win32";

export function pathStyleForPlatform(platform: string): PathStyle {
  return platform === "win32" ? "win32" : "posix";
}

export const HOST_PATH_STYLE = pathStyleForPlatform(process.platform);

export function pathApi(style: PathStyle): path.PlatformPath {
  return path[style];
}

/**
 * True for a text that must never be joined to a folder: absolute in either style, a drive path,
 * or one that holds a NUL. Both styles count on every host.
 */
export function containsAbsolutePath(value: string): boolean {
  return value.includes("\0") || /^[/\\]/.test(value) || /^[a-z]:/i.test(value);
}

export function hasTraversal(value: string): boolean {
  return value.split(/[/\\]/).includes("..");
}

/** Lexical: callers pass real paths where links matter. */
export function isInsideRoot(root: string, candidate: string, style: PathStyle): boolean {
  const api = pathApi(style);
  const folded = (value: string) => fold(api.normalize(value), style);
  const relative = api.relative(folded(root), folded(candidate));
  return relative === "" || (!api.isAbsolute(relative) && !hasTraversal(relative));
}

function fold(value: string, style: PathStyle) {
  return style === "win32" ? value.toLowerCase() : value;
}

/** The path that a relative path names below a root, without touching the disk. */
export function lexicalInside(root: string, relativePath: string, style: PathStyle): string {
  if (containsAbsolutePath(relativePath)) throw new Error("Rejected path");
  const api = pathApi(style);
  const base = api.normalize(root);
  if (relativePath === "" || relativePath === ".") return base;
  const joined = api.normalize(api.join(base, relativePath));
  if (!isInsideRoot(base, joined, style)) throw new Error("Rejected path");
  return joined;
}

/** As many links as the kernel follows before it gives up. */
const MAX_LINKS = 40;

/**
 * The path that a write would really reach, also when it does not exist yet. Links are followed,
 * those that point to nothing too: a write through such a link creates its target.
 */
export function canonicalExistingOrLexical(value: string, style: PathStyle): string {
  const normalized = pathApi(style).normalize(value);
  return (
    attempt(() => realpathSync.native(normalized)) ?? followLinks(normalized, style) ?? normalized
  );
}

/** Goes piece by piece as the kernel does; undefined behind a file or where links run in circles. */
function followLinks(path: string, style: PathStyle): string | undefined {
  const api = pathApi(style);
  // Not normalised: "folder/.." leads elsewhere when the folder is a link.
  const split = (text: string) => {
    const { root } = api.parse(text);
    return { root, pieces: text.slice(root.length).split(style === "win32" ? /[\\/]/ : "/") };
  };
  const { root, pieces } = split(path);
  let reached = root;
  let linksLeft = MAX_LINKS;
  for (let piece = pieces.shift(); piece !== undefined; piece = pieces.shift()) {
    // What is reached so far holds no link, so ".." leads to its real parent.
    const next = api.join(reached, piece);
    const entry = attempt(() => lstatSync(next));
    if (entry?.isSymbolicLink()) {
      const link = attempt(() => readlinkSync(next));
      linksLeft -= 1;
      if (link === undefined || linksLeft < 0) return undefined;
      const target = split(link);
      if (target.root !== "") reached = target.root;
      pieces.unshift(...target.pieces);
    } else if (entry && !entry.isDirectory() && pieces.length > 0) {
      return undefined;
    } else if (entry) {
      reached = next;
    } else {
      // Where letter case doesn't count, only the disk knows how the folders above are written.
      reached = api.join(attempt(() => realpathSync.native(reached)) ?? reached, piece);
    }
  }
  return reached;
}

function attempt<T>(operation: () => T): T | undefined {
  try {
    return operation();
  } catch {
    return undefined;
  }
}

/** True when every path that is to be written lies inside some writable root, links followed. */
export function writesStayWithinRoots(
  paths: readonly string[],
  writableRoots: readonly string[],
  style: PathStyle,
): boolean {
  const roots = canonicalRoots(writableRoots, style);
  if (paths.length === 0 || roots.length === 0) return false;
  return paths.every((path) => {
    const written = writtenPath(path);
    if (written === undefined) return false;
    return roots.some((root) =>
      meantPaths(written, [root], style).every((path) =>
        isInsideRoot(root, canonicalExistingOrLexical(path, style), style),
      ),
    );
  });
}

/**
 * Of folders that lie within each other, the innermost one around a path decides whether it is
 * protected. Lexical: callers pass real paths.
 */
export function isProtectedPath(
  path: string,
  writableRoots: readonly string[],
  protectedRoots: readonly string[],
  style: PathStyle,
): boolean {
  const isOpenedWithin = (root: string) =>
    writableRoots.some(
      (own) =>
        isInsideRoot(own, path, style) &&
        isInsideRoot(root, own, style) &&
        !isInsideRoot(own, root, style),
    );
  return protectedRoots.some((root) => isInsideRoot(root, path, style) && !isOpenedWithin(root));
}

/**
 * True when no path that is to be written reaches a protected root, neither by name nor by link. A
 * writable root may lie within a protected one.
 */
export function writesAvoidProtectedRoots(
  paths: readonly string[],
  writableRoots: readonly string[],
  protectedRoots: readonly string[],
  style: PathStyle,
): boolean {
  if (protectedRoots.length === 0) return true;
  const forbidden = canonicalRoots(protectedRoots, style);
  const writable = canonicalRoots(writableRoots, style);
  if (paths.length === 0 || writableRoots.length === 0 || forbidden.length === 0) return false;
  return paths.every((path) => {
    const written = writtenPath(path);
    if (written === undefined) return false;
    return meantPaths(written, writableRoots, style)
      .flatMap((candidate) => [candidate, canonicalExistingOrLexical(candidate, style)])
      .every((reached) => !isProtectedPath(reached, writable, forbidden, style));
  });
}

/** What stands there decides what git runs: no agent changes it. */
export function isInGitFolder(path: string): boolean {
  return path.split(/[/\\]/).some((name) => name.toLowerCase() === ".git");
}

/** True when a path that is to be written lies in a repository's own folder, by name or by link. */
export function writesReachGitFolder(
  paths: readonly string[],
  writableRoots: readonly string[],
  style: PathStyle,
): boolean {
  return placesWritten(paths, writableRoots, style).some(isInGitFolder);
}

/** Every place that the paths to be written may stand for, by name and by link. */
export function placesWritten(
  paths: readonly string[],
  writableRoots: readonly string[],
  style: PathStyle,
): string[] {
  return paths
    .flatMap((path) => meantPaths(path.trim(), writableRoots, style))
    .flatMap((path) => [path, canonicalExistingOrLexical(path, style)]);
}

/** Every place that a path to be written may stand for. */
function meantPaths(written: string, roots: readonly string[], style: PathStyle): string[] {
  const api = pathApi(style);
  const paths = [
    ...(containsAbsolutePath(written) ? [written] : []),
    // Outside Windows "a:b" is a name like any other.
    ...(api.isAbsolute(written) ? [] : roots.map((root) => api.join(root, written))),
  ];
  return paths.map(api.normalize);
}

function canonicalRoots(roots: readonly string[], style: PathStyle) {
  return roots.filter(Boolean).map((root) => canonicalExistingOrLexical(root, style));
}

function writtenPath(path: string): string | undefined {
  const trimmed = path.trim();
  return trimmed === "" || trimmed.includes("\0") || hasTraversal(trimmed) ? undefined : trimmed;
}
