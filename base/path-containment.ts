import { lstatSync, readlinkSync, realpathSync, statSync } from "node:fs";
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
 * The path that a write would really reach, also when it does not exist yet: links are followed in
 * the nearest existing ancestor, and a link that points to nothing is judged by its target.
 */
export function canonicalExistingOrLexical(value: string, style: PathStyle): string {
  return canonical(pathApi(style).normalize(value), style, MAX_LINKS);
}

function canonical(normalized: string, style: PathStyle, linksLeft: number): string {
  const api = pathApi(style);
  const missing: string[] = [];
  let current = normalized;
  for (;;) {
    const real = attempt(() => realpathSync(current));
    if (real !== undefined) {
      if (missing.length === 0) return real;
      const isFolder = attempt(() => statSync(real).isDirectory());
      return isFolder ? api.join(real, ...missing) : normalized;
    }
    const parent = api.dirname(current);
    if (parent === current) return normalized;
    const target = attempt(() =>
      lstatSync(current).isSymbolicLink() ? readlinkSync(current) : "",
    );
    if (target && linksLeft > 0) {
      // The link's folder first: a relative target starts from where that folder really is.
      const folder = canonical(parent, style, linksLeft - 1);
      return canonical(api.resolve(folder, target, ...missing), style, linksLeft - 1);
    }
    missing.unshift(api.basename(current));
    current = parent;
  }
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
    return roots.some((root) => {
      const full = containsAbsolutePath(written) ? written : pathApi(style).join(root, written);
      return isInsideRoot(root, canonicalExistingOrLexical(full, style), style);
    });
  });
}

/** True when no path that is to be written reaches a protected root, neither by name nor by link. */
export function writesAvoidProtectedRoots(
  paths: readonly string[],
  writableRoots: readonly string[],
  protectedRoots: readonly string[],
  style: PathStyle,
): boolean {
  if (protectedRoots.length === 0) return true;
  const api = pathApi(style);
  const forbidden = canonicalRoots(protectedRoots, style);
  if (paths.length === 0 || writableRoots.length === 0 || forbidden.length === 0) return false;
  return paths.every((path) => {
    const written = writtenPath(path);
    if (written === undefined) return false;
    const candidates = containsAbsolutePath(written)
      ? [api.normalize(written)]
      : writableRoots.map((root) => api.normalize(api.join(root, written)));
    return candidates
      .flatMap((candidate) => [candidate, canonicalExistingOrLexical(candidate, style)])
      .every((reached) => !forbidden.some((root) => isInsideRoot(root, reached, style)));
  });
}

function canonicalRoots(roots: readonly string[], style: PathStyle) {
  return roots.filter(Boolean).map((root) => canonicalExistingOrLexical(root, style));
}

function writtenPath(path: string): string | undefined {
  const trimmed = path.trim();
  return trimmed === "" || trimmed.includes("\0") || hasTraversal(trimmed) ? undefined : trimmed;
}
