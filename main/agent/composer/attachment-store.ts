import { createHash, randomUUID } from "node:crypto";
import { lstat, mkdir, readFile, realpath, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import {
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  readTextIfPresent,
  writePrivateFileAtomic,
} from "../../../base/atomic-file";
import { HOST_PATH_STYLE, isInsideRoot } from "../../../base/path-containment";
import { createSerialQueue } from "../../../base/serial-queue";
import { isPlainObject } from "../../../common/checks";
import { isAttachmentId } from "../../../common/user-display";

const MANIFEST = "manifest.json";

/** Whom the copies in a folder belong to, and which there are. */
interface AttachmentManifest {
  version: 1;
  conversationId: string;
  projectId: string;
  /** Attachment id to file name. */
  files: Record<string, string>;
}

export interface AttachmentOwner {
  conversationId: string;
  projectId: string;
}

export type AttachmentStore = ReturnType<typeof createAttachmentStore>;

/**
 * Copies of the files that the user attaches, one private folder for each conversation. An agent may
 * read a folder only as long as everything in it is as the manifest says.
 */
export function createAttachmentStore(userDataRoot: string) {
  const base = join(userDataRoot, "attachments", "conversations");
  const inTurn = createSerialQueue();

  /** A real path; nothing when something has been put in the folder's place. */
  async function secureBase(): Promise<string | undefined> {
    const realBase = await ownFolder(base);
    const realRoot = await realpath(userDataRoot).catch(() => undefined);
    const isInside = realBase && realRoot && isInsideRoot(realRoot, realBase, HOST_PATH_STYLE);
    return isInside ? realBase : undefined;
  }

  /** Where the files of one conversation lie; nothing when a link leads there. */
  async function folderOf(conversationId: string): Promise<string | undefined> {
    const realBase = await secureBase();
    return realBase && ownFolder(join(realBase, conversationKey(conversationId)));
  }

  async function prepareFolder(conversationId: string): Promise<string> {
    const options = { recursive: true, mode: PRIVATE_DIRECTORY_MODE } as const;
    await mkdir(base, options);
    const realBase = await secureBase();
    if (!realBase) throw new Error("Attachment storage is unavailable");
    const path = join(realBase, conversationKey(conversationId));
    // Where a file is in the way, the next look finds no folder.
    await mkdir(path, options).catch(() => undefined);
    const folder = await ownFolder(path);
    if (!folder) throw new Error("Could not attach files: attachment storage is unavailable.");
    return folder;
  }

  async function changeManifest(
    folder: string,
    owner: AttachmentOwner,
    change: (files: Record<string, string>) => Record<string, string>,
  ): Promise<void> {
    await inTurn(async () => {
      const manifest = await readManifest(folder);
      if (manifest === "invalid") {
        throw new Error("Could not attach files: attachment ownership is unavailable.");
      }
      if (manifest && !isOwnedBy(manifest, owner)) {
        throw new Error(
          "Could not attach files: attachment ownership does not match this project.",
        );
      }
      const files = change(manifest?.files ?? {});
      const { conversationId, projectId } = owner;
      const body = JSON.stringify({ version: 1, conversationId, projectId, files });
      await writePrivateFileAtomic(join(folder, MANIFEST), body);
    });
  }

  /** Every copy of the conversation by its id, when each one is where it should be. */
  async function verifiedCopies(
    conversationId: string,
    projectId?: string,
  ): Promise<{ folder: string; files: Map<string, string> } | undefined> {
    const folder = await folderOf(conversationId).catch(() => undefined);
    const manifest = folder && (await readManifest(folder));
    if (!folder || !manifest || manifest === "invalid") return undefined;
    const owner = { conversationId, projectId: projectId ?? manifest.projectId };
    if (!isOwnedBy(manifest, owner)) return undefined;
    const copies = Object.entries(manifest.files).map(
      ([id, name]) => [id, join(folder, name)] as const,
    );
    const inPlace = await Promise.all(copies.map(([, path]) => isOwnFile(path)));
    return inPlace.every(Boolean) ? { folder, files: new Map(copies) } : undefined;
  }

  return {
    /** Keeps a copy and answers its id and path. */
    async add(
      owner: AttachmentOwner,
      kind: "file" | "paste",
      extension: string,
      bytes: Uint8Array,
    ): Promise<{ id: string; path: string }> {
      const folder = await prepareFolder(owner.conversationId);
      const id = randomUUID();
      const name = `${kind}-${id}${extension}`;
      const path = join(folder, name);
      try {
        await writeFile(path, bytes, { flag: "wx", mode: PRIVATE_FILE_MODE });
        await changeManifest(folder, owner, (files) => ({ ...files, [id]: name }));
      } catch (error) {
        // A full disk takes the beginning of a file, and would stay full.
        await rm(path, { force: true });
        throw error;
      }
      return { id, path };
    },

    /** First out of the manifest: a file that it names and that is missing shuts the whole folder. */
    async remove(owner: AttachmentOwner, id: string, path: string): Promise<void> {
      const folder = await prepareFolder(owner.conversationId);
      await changeManifest(folder, owner, ({ [id]: _removed, ...others }) => others);
      await rm(path, { force: true });
    },

    /** The folder that the agent of a turn may read; none when anything in it is amiss. */
    async readRoots(conversationId: string, projectId: string): Promise<string[]> {
      const copies = await verifiedCopies(conversationId, projectId);
      return copies && copies.files.size > 0 ? [copies.folder] : [];
    },

    async ownedPath(conversationId: string, id: string): Promise<string | undefined> {
      return (await verifiedCopies(conversationId))?.files.get(id);
    },
  };
}

function conversationKey(conversationId: string) {
  return createHash("sha256").update(conversationId).digest("hex");
}

function isOwnedBy(manifest: AttachmentManifest, { conversationId, projectId }: AttachmentOwner) {
  return manifest.conversationId === conversationId && manifest.projectId === projectId;
}

/** The real path of a folder that is no link itself. */
async function ownFolder(path: string): Promise<string | undefined> {
  const entry = await lstat(path).catch(() => undefined);
  return entry?.isDirectory() ? realpath(path) : undefined;
}

async function isOwnFile(path: string): Promise<boolean> {
  return lstat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
}

async function readManifest(folder: string): Promise<AttachmentManifest | "invalid" | undefined> {
  const path = join(folder, MANIFEST);
  try {
    const entry = await lstat(path);
    const value: unknown = entry.isFile() && JSON.parse((await readTextIfPresent(path)) ?? "");
    return parseManifest(value) ?? "invalid";
  } catch (error) {
    // A list that only can't be read now must not be replaced by an empty one.
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? undefined : "invalid";
  }
}

function parseManifest(value: unknown): AttachmentManifest | undefined {
  if (!isPlainObject(value) || value.version !== 1 || !isPlainObject(value.files)) return undefined;
  const { conversationId, projectId, files } = value;
  if (!isIdentity(conversationId) || !isIdentity(projectId)) return undefined;
  const entries = Object.entries(files).filter((entry): entry is [string, string] =>
    isCopyName(...entry),
  );
  if (entries.length !== Object.keys(files).length) return undefined;
  return { version: 1, conversationId, projectId, files: Object.fromEntries(entries) };
}

function isIdentity(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= 128 && !value.includes("\0");
}

function isCopyName(id: string, name: unknown): name is string {
  const isPlain =
    typeof name === "string" && /^(?:file|paste)-[0-9a-f-]{36}(?:\.[a-z0-9]{1,8})?$/i.test(name);
  return isPlain && isAttachmentId(id) && name.includes(id);
}

/** The ending of a file name as a copy may keep it. */
export function extensionOf(path: string): string {
  const [ending = ""] = /(?<=.)\.[a-z0-9]{1,8}$/.exec(basename(path).toLowerCase()) ?? [];
  return ending;
}

/** The bytes of a regular file of a sensible size, or nothing. */
export async function readSmallFile(path: string, maxBytes: number): Promise<Buffer | undefined> {
  const entry = await lstat(path).catch(() => undefined);
  if (!entry?.isFile() || entry.size === 0 || entry.size > maxBytes) return undefined;
  const bytes = await readFile(path).catch(() => undefined);
  return bytes && bytes.length <= maxBytes ? bytes : undefined;
}
