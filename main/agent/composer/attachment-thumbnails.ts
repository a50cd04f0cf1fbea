/*
 * Turns attachment ids of one conversation into PNG previews. A request is checked and trimmed
 * first; then each id is looked up in the attachment store and, failing that, in the former shared
 * folder. The file found is read within a size limit and scaled down. An id without a usable
 * picture still gets an entry, marked as unavailable.
 */
import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { readTextIfPresent } from "../../../base/atomic-file";
import { HOST_PATH_STYLE, isInsideRoot } from "../../../base/path-containment";
import { isPlainObject } from "../../../common/checks";
import type { AttachmentPreview, AttachmentPreviewRequest } from "../../../common/composer";
import { isAttachmentId } from "../../../common/user-display";
import { type AttachmentStore, readSmallFile } from "./attachment-store";

const MAX_IDS = 20;
const MAX_WIDTH = 1280;
export const MAX_ATTACHMENT_BYTES = 10 * 1024 * 1024;

export function isImageName(name: string): boolean {
  return /\.(?:bmp|gif|heic|jpe?g|png|tiff?|webp)$/i.test(name);
}

/** Nothing for a request that nobody could answer. */
export function parseThumbnailRequest(payload: unknown): AttachmentPreviewRequest | undefined {
  if (!isPlainObject(payload) || !Array.isArray(payload.ids)) return undefined;
  const { conversationId, ids } = payload;
  const isChat = typeof conversationId === "string" && /^[^/\\]{1,80}$/s.test(conversationId);
  // Filtered before the cut, so invalid ids don't use up places: of 25 ids with 10 invalid, 15
  // remain.
  return isChat ? { conversationId, ids: ids.filter(isAttachmentId).slice(0, MAX_IDS) } : undefined;
}

/** Small pictures of the attachments that a conversation has or had. */
export async function thumbnails(
  userDataRoot: string,
  store: AttachmentStore,
  { conversationId, ids }: AttachmentPreviewRequest,
): Promise<AttachmentPreview[]> {
  return Promise.all(
    ids.map(async (id) => {
      // The store answers nothing for a whole conversation when one of its copies is out of place,
      // so intact ids may reach the second lookup too.
      const path =
        (await store.ownedPath(conversationId, id)) ??
        (await formerCopy(userDataRoot, conversationId, id));
      const bytes = path === undefined ? undefined : await smallPicture(path);
      return { id, available: bytes !== undefined, bytes: bytes ?? new Uint8Array() };
    }),
  );
}

async function smallPicture(path: string): Promise<Uint8Array | undefined> {
  const file = await readSmallFile(path, MAX_ATTACHMENT_BYTES);
  if (!file) return undefined;
  try {
    // Loaded on first use and inside the try, so a failing import also means no picture.
    const { default: sharp } = await import("sharp");
    // Without an angle, rotate applies the EXIF orientation, so the width limit holds for the
    // upright picture: 3000 by 4000 becomes 1280 by 1707.
    const picture = sharp(file).rotate().resize({ width: MAX_WIDTH, withoutEnlargement: true });
    return await picture.png().toBuffer();
  } catch {
    return undefined;
  }
}

/** Once all copies lay in one folder, with a list of their owners. Nothing is added there any more. */
async function formerCopy(
  userDataRoot: string,
  conversationId: string,
  id: string,
): Promise<string | undefined> {
  const folder = join(userDataRoot, "attachments");
  try {
    const owners: unknown = JSON.parse(
      (await readTextIfPresent(join(folder, "owners.json"))) ?? "",
    );
    if (!isPlainObject(owners) || owners[id] !== conversationId) return undefined;
    const names = await readdir(folder);
    // The dot after the id keeps a longer name with the same beginning from matching.
    const name = names.find(
      (each) => isImageName(each) && (each === `paste-${id}.png` || each.startsWith(`file-${id}.`)),
    );
    const path = name && (await realpath(join(folder, name)));
    // Both sides are real paths, so a link that leads out of the folder gives nothing, while a
    // folder reached through a link still works.
    return path && isInsideRoot(await realpath(folder), path, HOST_PATH_STYLE) ? path : undefined;
  } catch {
    return undefined;
  }
}
