/**
 * The one form of a path inside a granted folder: pieces joined by "/", no empty or "." pieces.
 * Pieces of two dots stay, so that whoever resolves the path can refuse them.
 */
export function normalizeGrantRelativePath(path: string): string {
  return path
    .split(/[/\\]+/)
    .filter((piece) => piece !== "" && piece !== ".")
    .join("/");
}
