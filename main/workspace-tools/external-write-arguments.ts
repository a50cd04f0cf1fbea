/*
 * Turns the untyped arguments of a tool call into a request for one new text file, or throws a
 * refusal. The shape and types come first, then the characters of the path, then the text, and
 * last the form of the path, so a call with several faults gets the answer for the first in that
 * order. The disk isn't touched here: whether the place exists or may be used is for the caller to
 * find out.
 */
import { isAbsolute, join, normalize } from "node:path";
import { hasTraversal } from "../../base/path-containment";
import { isPlainObject, isString } from "../../common/checks";
import { badArgument, externalRefusal } from "./external-refusal";

export interface ExternalWriteRequest {
  destination: string;
  text: string;
  bytes: Buffer;
  createParents: boolean;
}

const ARGUMENTS = ["path", "content", "create_parents"];
const MAX_PATH_LENGTH = 4096;
const MAX_BYTES = 1024 * 1024;
const MAX_LINE_BYTES = 2048;

export function parseExternalWrite(args: unknown, home: string): ExternalWriteRequest {
  if (!isPlainObject(args)) throw badArgument("Arguments must be an object.");
  const further = Object.keys(args).find((key) => !ARGUMENTS.includes(key));
  if (further !== undefined) {
    throw badArgument(
      `Unsupported argument "${further}"; this tool never overwrites and takes no other options.`,
    );
  }
  const { path, content } = args;
  const createParents = args.create_parents ?? false;
  if (!isString(path) || path.trim() === "" || path.length > MAX_PATH_LENGTH) {
    throw badArgument('"path" must be a non-empty absolute or ~/ path.');
  }
  if (!isString(content)) throw badArgument('"content" must be a string.');
  if (typeof createParents !== "boolean") {
    throw badArgument('"create_parents" must be true or false.');
  }
  // Tested before the path is trimmed, so a line break at its end is refused here and not silently
  // dropped.
  if (/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u.test(path)) {
    throw externalRefusal(
      "PATH_NOT_ALLOWED",
      "The path contains NUL, control or invisible characters.",
    );
  }
  const bytes = textBytes(content);
  return { destination: destinationOf(path, home), text: content, bytes, createParents };
}

function textBytes(content: string): Buffer {
  const bytes = Buffer.from(content);
  if (bytes.length > MAX_BYTES) throw badArgument(`"content" exceeds ${MAX_BYTES} bytes.`);
  if (content.includes("\0") || content.startsWith("#!")) {
    throw externalRefusal("UNSUPPORTED_OPERATION");
  }
  // Bytes count, not characters: 1025 times "é" is 2050 bytes and too long. The line ends
  // themselves don't count.
  if (content.split(/\r\n|\r|\n/).some((line) => Buffer.byteLength(line) > MAX_LINE_BYTES)) {
    throw externalRefusal(
      "UNSUPPORTED_OPERATION",
      "A line is longer than 2048 bytes. Wrap the text and try again.",
    );
  }
  return bytes;
}

function destinationOf(path: string, home: string): string {
  const wanted = path.trim();
  if (hasTraversal(wanted)) {
    throw externalRefusal("PATH_NOT_ALLOWED", 'The path must not contain "..".');
  }
  const isAtHome =
    wanted.startsWith("~/") || (process.platform === "win32" && wanted.startsWith("~\\"));
  // With the home "/home/u", "~/notes/a.md" becomes "/home/u/notes/a.md". When the home is empty,
  // the "~" stays and the next check refuses the path as not absolute.
  const expanded = isAtHome && home !== "" ? join(home, wanted.slice(2)) : wanted;
  if (!isAbsolute(expanded)) {
    throw badArgument("Use an absolute path or one that starts with ~/.");
  }
  // As the agent wrote it: joining would have taken the sign of a folder away.
  if (/[/\\]$/.test(wanted)) throw badArgument("The path must name a file, not a folder.");
  return normalize(expanded);
}
