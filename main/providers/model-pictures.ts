import { createLimitedQueue } from "../../base/serial-queue";
import { readSmallFile } from "../agent/composer/attachment-store";
import { MAX_ATTACHMENT_BYTES } from "../agent/composer/attachment-thumbnails";

/** In pixels. Models make larger pictures smaller themselves, and some refuse them. */
const MAX_SIDE = 1568;
/** Photographs take many times as much as PNG. */
const MAX_PNG_BYTES = 768 * 1024;
/** Of all pictures in one request, which may have 32 MB and 100 pictures. */
const MAX_LENGTH = 24_000_000;
const MAX_PICTURES = 90;
const AT_ONCE = 4;

export interface ModelPicture {
  mediaType: "image/png" | "image/jpeg";
  /** Base64. */
  data: string;
}

/**
 * For each turn the pictures that its model gets with it, which are given by path. Where not all have
 * room, the newest ones go first. `onUnseen` gets those of the last turn that can't be shown.
 */
export async function modelPictures(
  turns: readonly { pictures?: readonly string[] }[],
  onUnseen?: (path: string) => void,
): Promise<ModelPicture[][]> {
  const shown = turns.map((): ModelPicture[] => []);
  const all = turns.flatMap(({ pictures = [] }, turn) => pictures.map((path) => ({ path, turn })));
  const newestFirst = all.slice(-MAX_PICTURES).reverse();
  const inTurn = createLimitedQueue(AT_ONCE);
  let length = 0;
  const pictures = newestFirst.map(({ path }) =>
    inTurn(() => (length < MAX_LENGTH ? modelPicture(path) : undefined)),
  );
  for (const [index, { path, turn }] of newestFirst.entries()) {
    const picture = await pictures[index];
    length += picture?.data.length ?? 0;
    if (picture && length <= MAX_LENGTH) shown[turn]?.unshift(picture);
    else if (turn === turns.length - 1) onUnseen?.(path);
  }
  return shown;
}

async function modelPicture(path: string): Promise<ModelPicture | undefined> {
  const file = await readSmallFile(path, MAX_ATTACHMENT_BYTES);
  if (!file) return undefined;
  try {
    const { default: sharp } = await import("sharp");
    const limits = { fit: "inside", withoutEnlargement: true } as const;
    const picture = sharp(file).rotate().resize(MAX_SIDE, MAX_SIDE, limits);
    const { format } = await picture.metadata();
    const png = format === "jpeg" ? undefined : await picture.clone().png().toBuffer();
    if (png && png.length <= MAX_PNG_BYTES) {
      return { mediaType: "image/png", data: png.toString("base64") };
    }
    const jpeg = await picture.flatten({ background: "white" }).jpeg({ quality: 80 }).toBuffer();
    return { mediaType: "image/jpeg", data: jpeg.toString("base64") };
  } catch {
    return undefined;
  }
}
