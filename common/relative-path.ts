/**
 * The one form of a path inside a granted folder: pieces joined by "/", no empty or "." pieces.
 * A backslash is part of a name here, as Linux has it.
 * Pieces of two dots stay, so that whoever resolves the path can refuse them.
 */
export function normalizeGrantRelativePath(path: string): string {
  return path
    .split("/")
    .filter((piece) => piece !== "" && piece !== ".")
    .join("/");
}
