/*
 * Turns the target of a Markdown picture into a data URL. The target is checked as text first,
 * then joined to the document's folder and resolved by the caller's function, and only then is the
 * file read and its type taken from its first bytes. Every refusal and every error ends in the
 * same `available: false`, without a reason.
 */
import { lstat, readFile } from "node:fs/promises";
import { posix } from "node:path";
import { atPinnedPath, READ_PLAIN_FILE } from "../../base/pinned-folder";
import type {
  MarkdownImageRequest,
  MarkdownImageResult,
  ProjectFileRef,
} from "../../common/projects";

const MAX_IMAGE_BYTES = 8 * 1024 * 1024;
const MAX_TARGET_LENGTH = 2048;

/** The picture that a Markdown document refers to, if it lies in the same project. */
export async function loadMarkdownImage(
  resolveProjectPath: (ref: ProjectFileRef) => Promise<string>,
  { rootId, documentPath, target }: MarkdownImageRequest,
): Promise<MarkdownImageResult> {
  try {
    const relativeTarget = safeRelativeTarget(target);
    if (relativeTarget === undefined) return { available: false };
    // The result isn't needed: a document that can't be resolved throws here, and no picture is
    // looked up for it.
    await resolveProjectPath({ rootId, relativePath: documentPath });
    const folder = posix.dirname(documentPath.replaceAll("\\", "/"));
    // The parts are worked out as text: "docs/guide/a.md" with "../../assets/logo.png" gives
    // "assets/logo.png". A path that still starts with ".." is left to resolveProjectPath.
    const relativePath = posix.join(folder, relativeTarget);
    const path = await resolveProjectPath({ rootId, relativePath });
    const bytes = await atPinnedPath(path, readImage);
    const type = bytes && imageType(bytes);
    if (!bytes || type === undefined) return { available: false };
    return { available: true, dataUrl: `data:${type};base64,${bytes.toString("base64")}` };
  } catch {
    return { available: false };
  }
}

async function readImage(path: string): Promise<Buffer | undefined> {
  // lstat doesn't follow a link, so a link in the last place is no file here and is refused.
  const stats = await lstat(path);
  if (!stats.isFile() || stats.size > MAX_IMAGE_BYTES) return undefined;
  const bytes = await readFile(path, READ_PLAIN_FILE);
  // The file may have grown since its size was looked up, so the bytes that were read are measured
  // again.
  return bytes.length > MAX_IMAGE_BYTES ? undefined : bytes;
}

function safeRelativeTarget(target: string): string | undefined {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (target.length > MAX_TARGET_LENGTH || /[\0-\x1f]/.test(target)) return undefined;
  // Decoding comes before the next check, which would miss an escaped character otherwise:
  // "%2Fetc/hosts" becomes "/etc/hosts" and is refused.
  const path = decodeURIComponent(target);
  const leadsElsewhere = /^[a-z][a-z0-9+.-]*:|^\/|[\\?#]/i.test(path);
  return path === "" || leadsElsewhere ? undefined : path;
}

/** Judged by the content: what the file is called plays no part. */
function imageType(bytes: Buffer): string | undefined {
  // In latin1 each byte becomes one character, so the text can be compared with byte values.
  // Twelve are enough for the longest pattern: RIFF, four bytes of size, WEBP.
  const text = bytes.toString("latin1", 0, 12);
  if (text.startsWith("\x89PNG\r\n\x1a\n")) return "image/png";
  if (text.startsWith("\xff\xd8\xff")) return "image/jpeg";
  if (/^GIF8[79]a/.test(text)) return "image/gif";
  if (/^RIFF.{4}WEBP/s.test(text)) return "image/webp";
  return undefined;
}
