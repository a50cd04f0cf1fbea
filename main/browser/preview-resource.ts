/*
 * Answers each request that a preview makes with a status, headers and a body. The session is
 * looked up first, then the address must carry the preview scheme and name that same session, and
 * only then is a project path worked out and read. Two kinds of refusal are kept apart: a failure
 * with a status and a short text, and undefined for an address or file that is not the preview's
 * to ask for. Files are read through `withFile`, which opens them anew for each request, so an
 * answer holds the bytes that are there now and not those from when the session began.
 */
import type { FileHandle } from "node:fs/promises";
import { posix } from "node:path";
import { previewExtension, previewKindFromFilename } from "../../common/preview-kind";
import { parseUrl } from "../../common/url";
import type { ViewResponse } from "../../desktop/embedded-views";
import { isMissing } from "../projects/root-jail";
import { previewMimeForKind } from "./preview-media";
import { type PreviewSession, type PreviewSessions, previewByteLimit } from "./preview-sessions";
import { HTML_POLICY, MEDIA_POLICY, mediaShell } from "./preview-shell";

/**
 * Compared with the length of the decoded path of an `asset` request; `doc` paths are not measured
 * here.
 */
const MAX_ASSET_PATH = 2048;

/** What the preview asked for is not its own: it stays as it is. */
const REFUSED = undefined;

/**
 * Answers a preview's requests. An address is `vantor-preview://session/ID/` and one of
 *
 * - `main`: what the view begins with, a page around a medium or the document itself;
 * - `doc/PATH`: a file of the document's project;
 * - `asset?p=PATH`: a file beside the document.
 */
export function createPreviewResources({ find, withFile, zoomOf }: PreviewSessions) {
  async function serveFile(
    session: PreviewSession,
    relativePath: string,
    range: string | undefined,
  ): Promise<ViewResponse | undefined> {
    // Decides what an empty file means: the document itself is answered with 200 and no bytes,
    // anything beside it with 404.
    const isOwn = relativePath === session.relativePath;
    const headers = headersFor(session, relativePath);
    try {
      return await withFile({ rootId: session.rootId, relativePath }, async (file, size) => {
        // A new page is empty, and nothing but blank.
        if (size === 0) return isOwn ? response(200, headers) : failure(404, "File not found");
        // The limit follows the session's kind, not the file's, so a picture inside a page is held
        // to the 8 MiB of a page. It is checked before the range, so a small part of a file that
        // is too large is refused as well.
        if (size > previewByteLimit(session.kind)) return failure(413, "File too large");
        // The size is at least 1 here, which `parseRange` needs: with 0 the last byte's place
        // would be -1.
        const part = parseRange(range, size);
        if (!part) return failure(416, "Invalid range");
        const body = await readPart(file, part);
        const answered = response(part.isWhole ? 200 : 206, headers, body);
        if (!part.isWhole) {
          answered.headers["Content-Range"] = `bytes ${part.start}-${part.end}/${size}`;
        }
        return answered;
      });
    } catch (error) {
      // Every error other than a missing file ends here as undefined, and none reaches the caller.
      return isMissing(error) ? failure(404, "File not found") : REFUSED;
    }
  }

  return async (
    sessionId: string,
    address: string,
    range?: string,
  ): Promise<ViewResponse | undefined> => {
    const session = find(sessionId);
    if (!session) return failure(404, "Preview session not found");
    const url = parseUrl(address);
    if (url?.protocol !== "vantor-preview:" || url.host !== "session") return REFUSED;
    // Empty pieces are dropped, so doubled slashes don't count. `/ID/doc/site/a.png` gives the
    // owner `ID`, the place `doc` and the pieces `site` and `a.png`, which are still
    // percent-encoded.
    const [owner, place, ...pieces] = url.pathname.split("/").filter((piece) => piece !== "");
    // A page can't read through another session by writing that one's ID into an address.
    if (owner !== sessionId) return REFUSED;

    if (place === "main") {
      const { kind, relativePath } = session;
      // These two are sent as they are. The other kinds get a page whose medium points to
      // `doc/PATH`, which comes back here as a second request.
      if (kind === "html" || kind === "pdf") return serveFile(session, relativePath, range);
      const shell = mediaShell(session, kind, zoomOf(session));
      const headers = {
        "Content-Type": "text/html; charset=utf-8",
        "Content-Security-Policy": MEDIA_POLICY,
      };
      return response(200, headers, Buffer.from(shell));
    }
    const path =
      place === "doc"
        ? documentPathIn(pieces)
        : place === "asset"
          ? resolveAssetPath(session.relativePath, url.searchParams.get("p") ?? "")
          : undefined;
    return path === undefined ? REFUSED : serveFile(session, path, range);
  };
}

function headersFor({ kind }: PreviewSession, relativePath: string): Record<string, string> {
  // The type follows the name of the file that is served, with the session's kind as a fallback.
  // The policy follows the session instead, so an HTML file that a page shows in a frame carries
  // it too.
  const ownKind = previewKindFromFilename(relativePath) ?? kind;
  return {
    "Content-Type": previewMimeForKind(ownKind, previewExtension(relativePath)),
    "Accept-Ranges": "bytes",
    ...(kind === "html" && { "Content-Security-Policy": HTML_POLICY }),
  };
}

function response(
  status: number,
  headers: Record<string, string>,
  body: Uint8Array = new Uint8Array(),
): ViewResponse {
  // The length comes last, so it replaces any that was passed in, and the headers are copied, so
  // the caller's object stays as it was.
  return { status, headers: { ...headers, "Content-Length": String(body.length) }, body };
}

function failure(status: number, message: string): ViewResponse {
  return response(status, { "Content-Type": "text/plain; charset=utf-8" }, Buffer.from(message));
}

function documentPathIn(pieces: string[]): string | undefined {
  // Decoding comes before the check for `..`, so `..%2Foutside` is seen as the pieces `..` and
  // `outside` and is refused. Whole pieces are compared, so a name such as `a..b.mp3` passes.
  const path = decoded(pieces.join("/"));
  const isInside = path !== undefined && path !== "" && !path.startsWith("/");
  return isInside && !path.split("/").includes("..") ? path : undefined;
}

/** Of a file that is named relative to the document's folder; nothing for one outside the project. */
function resolveAssetPath(documentPath: string, value: string): string | undefined {
  // The query was already decoded once when it was read from the address, so this is the second
  // time: `my%2520pic.png` arrives as `my%20pic.png` and becomes `my pic.png`.
  const path = decoded(value);
  if (path === undefined || path === "" || path.length > MAX_ASSET_PATH) return undefined;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (/[\0-\x1f]|^[/\\]|^[a-z][a-z\d+.-]*:/i.test(path)) return undefined;
  // Joining must come before the check, because `..` is allowed as long as it stays inside. Beside
  // `site/index.html`, `../top.png` becomes `top.png`, while `../../outside` becomes `../outside`
  // and is refused.
  const joined = posix.join(posix.dirname(documentPath), path);
  return joined.split("/").includes("..") ? undefined : joined;
}

function decoded(text: string): string | undefined {
  try {
    // Throws for a broken escape such as a lone percent sign; the callers then get undefined and
    // refuse the path.
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

interface Part {
  start: number;
  /** The last byte's place. */
  end: number;
  /**
   * True only when no range was asked for. `bytes=0-` covers the whole file too, but is answered
   * with 206.
   */
  isWhole: boolean;
}

/** Nothing for a header that asks for no part of so many bytes. */
function parseRange(header: string | undefined, total: number): Part | undefined {
  const last = total - 1;
  if (!header?.trim()) return { start: 0, end: last, isWhole: true };
  // A header that doesn't match, such as one with two ranges, leaves both texts empty. It then
  // takes the branch below with a length of 0 and is refused, as `bytes=-` is.
  const [, first = "", second = ""] = /^bytes=(\d*)-(\d*)$/i.exec(header.trim()) ?? [];
  if (first === "") {
    // Without a first place the number counts from the end: of 10 bytes, `bytes=-3` gives 7 to 9,
    // and `bytes=-20` starts at 0 instead of before the file.
    const length = Number(second);
    return length > 0
      ? { start: Math.max(0, total - length), end: last, isWhole: false }
      : undefined;
  }
  const start = Number(first);
  const end = second === "" ? last : Number(second);
  return start <= end && end <= last ? { start, end, isWhole: false } : undefined;
}

/** Shorter when the file has shrunk meanwhile. */
async function readPart(file: FileHandle, { start, end }: Part): Promise<Buffer> {
  const bytes = Buffer.alloc(end - start + 1);
  let length = 0;
  // One read may bring fewer bytes than were asked for, so it goes on until the part is full or a
  // read brings nothing, which is the end of the file.
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return bytes.subarray(0, length);
}
