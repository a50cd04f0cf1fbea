import { createHash, randomUUID } from "node:crypto";
import { lstat, mkdir, realpath, rm, writeFile } from "node:fs/promises";
import { basename, dirname, extname, isAbsolute, join, relative, resolve } from "node:path";
import { makePrivateFolder, PRIVATE_FILE_MODE } from "../../base/atomic-file";
import { createLinkProbe } from "../../base/folder-probe";
import { atPinnedPath } from "../../base/pinned-folder";
import { canonicalizeRoots, isInsideAny } from "../../base/workspace-roots";
import { isString } from "../../common/checks";
import { classifyMaterial } from "../../common/secrets/protected-material";
import { readPlainFile } from "../projects/plain-file";
import { ToolRefusal } from "../workspace-tools/changing-tool";

/** A file as the user has seen it on the card. */
export interface AuthorizedUpload {
  path: string;
  bytes: number;
  sha256: string;
}

interface UploadsInput {
  userDataRoot: string;
  safeguardPatterns(): Promise<string[]>;
}

export type BrowserUploads = ReturnType<typeof createBrowserUploads>;

const MIB = 1024 * 1024;
const MAX_FILES = 5;
const MAX_FILE_BYTES = 10 * MIB;
const MAX_TOTAL_BYTES = 25 * MIB;
const MAX_TEXT_BYTES = MIB;
const MAX_LINE_BYTES = 2048;
const MAX_PATH_CHARACTERS = 1024;
const BINARY_SCAN_BYTES = 8192;

const PROTECTED_FOLDERS = /^\.(?:git|ssh|gnupg|aws|azure|kube|docker|claude|codex|cursor|vantor)$/i;
const PROTECTED_FILES = [
  /^\.env(?:\..*)?$/i,
  /^\.(?:npmrc|netrc|pgpass|git-credentials)$/i,
  /^id_(?:rsa|dsa|ecdsa|ed25519)(?:\..*)?$/i,
  /^(?:authorized_keys|known_hosts|credentials(?:\..*)?)$/i,
  /\.(?:pem|key|p12|pfx|jks|keystore|kdbx|ppk)$/i,
];
/** Binary files that hold what they are named for, and no credentials. */
const OPAQUE_FILES = /^\.(?:png|jpe?g|gif|webp|bmp|ico|heic|pdf|mp3|wav|mp4|mov|webm)$/i;

const denied = (message: string) => new ToolRefusal("permission_denied", message);
const invalid = (message: string) => new ToolRefusal("invalid_request", message);
const outside = () => denied("File inputs accept only files inside an authorized project root.");
const isProtected = () => denied("That file is protected and cannot be uploaded.");

/**
 * The files that agents put into web pages. They leave the computer when the page sends them, so the
 * user sees which ones, and the browser gets copies of exactly those.
 */
export function createBrowserUploads({ userDataRoot, safeguardPatterns }: UploadsInput) {
  /** A folder for each tab. */
  const copies = join(userDataRoot, "browser-uploads");

  async function realPathInside(path: unknown, root: string): Promise<string> {
    const isPath = isString(path) && path !== "" && path.length <= MAX_PATH_CHARACTERS;
    if (!isPath || path.includes("\0") || !isAbsolute(path)) throw outside();
    try {
      await createLinkProbe(resolve("/"))(resolve(path));
      const real = await realpath(path);
      if (real !== root && isInsideAny([root], real)) return real;
    } catch {}
    throw outside();
  }

  async function look(path: string, requested: string, root: string) {
    const own = await canonicalizeRoots([userDataRoot]);
    if (isInsideAny([userDataRoot, ...own], path)) throw isProtected();
    const folders = relative(root, dirname(path)).split(/[/\\]+/);
    const names = [basename(path), basename(requested)];
    if (folders.some((name) => PROTECTED_FOLDERS.test(name))) throw isProtected();
    if (names.some((name) => PROTECTED_FILES.some((rule) => rule.test(name)))) throw isProtected();
    const stats = await lstat(path).catch(() => undefined);
    if (!stats?.isFile() || stats.nlink !== 1) {
      throw denied("Only ordinary files can be uploaded.");
    }
    if (stats.size > MAX_FILE_BYTES) throw invalid("The file is too large to upload from here.");
    return stats.size;
  }

  return {
    /** The files of a call that may be shown to the user. Each counts once. */
    async authorize(paths: unknown, projectRoot: string | undefined): Promise<AuthorizedUpload[]> {
      if (!Array.isArray(paths) || paths.length === 0) {
        throw invalid("A file input needs at least one authorized project file.");
      }
      if (paths.length > MAX_FILES) {
        throw invalid(`At most ${MAX_FILES} files can be set at once.`);
      }
      const [root] = await canonicalizeRoots(projectRoot === undefined ? [] : [projectRoot]);
      if (root === undefined) throw outside();
      const patterns = await safeguardPatterns();
      const files = new Map<string, AuthorizedUpload>();
      let total = 0;
      for (const requested of paths) {
        const path = await realPathInside(requested, root);
        if (files.has(path)) continue;
        total += await look(path, requested, root);
        if (total > MAX_TOTAL_BYTES) throw invalid("The files are too large to upload together.");
        const content = await read(path);
        if (!content) throw denied("The file could not be read.");
        inspect(path, content, patterns);
        files.set(path, { path, bytes: content.length, sha256: hashOf(content) });
      }
      return [...files.values()];
    },

    /**
     * Copies under the same names, for as long as the tab is open: the browser reads a file when the
     * page sends it, and by then the agent may have changed its own.
     */
    async copy(files: readonly AuthorizedUpload[], tabId: string): Promise<string[]> {
      if (files.length === 0) throw outside();
      const copied: string[] = [];
      await makePrivateFolder(copies);
      for (const { path, sha256 } of files) {
        const content = await read(path);
        if (!content || hashOf(content) !== sha256) {
          throw denied("The file changed after it was checked, so it was not uploaded.");
        }
        const folder = join(copies, tabId, randomUUID());
        await mkdir(folder, { recursive: true });
        copied.push(join(folder, basename(path)));
        await writeFile(join(folder, basename(path)), content, { mode: PRIVATE_FILE_MODE });
      }
      return copied;
    },

    /** Of one tab, or all that was left behind. */
    removeCopies: (tabId = ""): Promise<void> =>
      rm(join(copies, tabId), { recursive: true, force: true }),
  };
}

/** What stands at this real path now; a link that has taken its place leads nowhere. */
function read(path: string): Promise<Buffer | undefined> {
  return atPinnedPath(path, (pinned) => readPlainFile(pinned, MAX_FILE_BYTES)).catch(
    () => undefined,
  );
}

const hashOf = (content: Buffer) => createHash("sha256").update(content).digest("hex");

function inspect(path: string, content: Buffer, patterns: string[]) {
  const isBinary = content.subarray(0, BINARY_SCAN_BYTES).includes(0);
  if (isBinary && !OPAQUE_FILES.test(extname(path))) {
    throw denied(
      "Dozo Zodod cannot inspect this kind of file, so it cannot be uploaded from here.",
    );
  }
  if (!isBinary && content.length > MAX_TEXT_BYTES) {
    throw invalid("The text file is too large for Dozo Zodod to inspect.");
  }
  const text = isBinary ? "" : content.toString("utf8");
  if (text.split("\n").some((line) => Buffer.byteLength(line) > MAX_LINE_BYTES)) {
    throw denied(
      "Dozo Zodod cannot inspect a file with very long lines, so it cannot be uploaded from here.",
    );
  }
  if (classifyMaterial(path, text, patterns).protected) {
    throw new ToolRefusal("SAFE_GUARD_BLOCKED", "Dozo Zodod blocks this file.");
  }
}
