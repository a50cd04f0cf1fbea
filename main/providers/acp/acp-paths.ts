import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import {
  canonicalExistingOrLexical,
  containsAbsolutePath,
  HOST_PATH_STYLE,
  hasTraversal,
  isInsideRoot,
  pathApi,
} from "../../../base/path-containment";
import { classifyMaterial } from "../../../common/secrets/protected-material";
import { isImageName } from "../../agent/composer/attachment-thumbnails";
import type { AcpPolicy } from "../../agent/turns/provider-permissions";

const SAFEGUARD_READ_LIMIT = 8 * 1024 * 1024;

/** The path that an agent names, also as a file URL; nothing for one that can't be judged. */
export function namedPath(raw: string): string | undefined {
  const text = raw.trim();
  const path = /^file:/i.test(text) ? pathOfUrl(text) : text;
  return !path || path.includes("\0") || hasTraversal(path) ? undefined : path;
}

function pathOfUrl(url: string): string | undefined {
  try {
    return fileURLToPath(url);
  } catch {
    return undefined;
  }
}

/**
 * Every place that the path may stand for, links followed, also when nothing exists there yet. A
 * relative one is meant from the agent's folder, which is one of the roots.
 */
function placesMeant(raw: string, roots: readonly string[]): string[] {
  const api = pathApi(HOST_PATH_STYLE);
  const path = namedPath(raw);
  if (path === undefined) return [];
  if (api.isAbsolute(path)) return [canonicalExistingOrLexical(path, HOST_PATH_STYLE)];
  // A Windows path such as "C:a" depends on what that drive's folder is.
  if (HOST_PATH_STYLE === "win32" && containsAbsolutePath(path)) return [];
  return roots.map((root) => canonicalExistingOrLexical(api.join(root, path), HOST_PATH_STYLE));
}

/** True when every path lies inside a root, wherever links lead. */
export function pathsAllowed(
  paths: readonly string[],
  roots: readonly string[],
  emptyAllowed: boolean,
): boolean {
  if (paths.length === 0) return emptyAllowed;
  const granted = canonicalRoots(roots);
  return paths.every((path) => {
    const places = placesMeant(path, granted);
    return (
      places.length > 0 &&
      places.every((place) => granted.some((root) => isInsideRoot(root, place, HOST_PATH_STYLE)))
    );
  });
}

/**
 * A root that was renamed or deleted during the turn counts no more: a new file there would bring
 * back an all but empty folder in its place.
 */
function canonicalRoots(roots: readonly string[]) {
  return roots
    .filter((root) => existsSync(root))
    .map((root) => canonicalExistingOrLexical(root, HOST_PATH_STYLE));
}

/** False for a file that holds secrets, and for one that can't be looked through. */
export async function secretReadAllowed(
  raw: string,
  { readableRoots, safeguardPatterns, attachments = [] }: AcpPolicy,
): Promise<boolean> {
  const places = placesMeant(raw, canonicalRoots(readableRoots));
  const verdicts = places.map((place) => {
    const isPicture = attachments.includes(dirname(place)) && isImageName(place);
    return isHarmless(place, safeguardPatterns, isPicture);
  });
  return places.length > 0 && (await Promise.all(verdicts)).every(Boolean);
}

/** `isPicture`: the user has shown it to the agent already. */
async function isHarmless(
  path: string,
  patterns: readonly string[],
  isPicture: boolean,
): Promise<boolean> {
  try {
    const stats = await stat(path);
    if (stats.isDirectory()) return !classifyMaterial(path, "", patterns).protected;
    if (!stats.isFile() || stats.size > SAFEGUARD_READ_LIMIT) return false;
    const bytes = await readFile(path);
    // A file that grows meanwhile may end in something that was not looked at.
    if (bytes.length !== stats.size) return false;
    if (bytes.includes(0)) return isPicture;
    return !classifyMaterial(path, bytes.toString("utf8"), patterns).protected;
  } catch {
    return false;
  }
}
