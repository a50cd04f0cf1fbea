/*
 * Builds the tile of an attached file: a thumbnail that opens large for pictures, an icon with a
 * name for the rest. A tile is returned at once, and its picture is loaded and drawn afterwards.
 * Thumbnail and large view share `loadPreview` and `drawAttachment`, and both show the same words
 * when either step fails. The large view uses one dialog for all attachments.
 */
import type { AttachmentPreview } from "../../common/composer";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { fileIcon, resolveFileIcon } from "../shell/file-icons";
import { icon } from "../shell/icons";
import type { ShownAttachment } from "./chat-state";

/** Where a picture has no size of its own yet. */
const FALLBACK_SIZE = { width: 104, height: 80 };
const UNAVAILABLE = "Image unavailable";

/** A file that goes out with a message, or went out with one. Pictures show what is in them. */
export function attachmentTile(
  conversationId: string,
  attachment: ShownAttachment,
  onRemove?: () => void,
): HTMLElement {
  const { id, label, image } = attachment;
  // A label of nothing but spaces falls back to the general name.
  const name = showDirectionControls(label.trim()) || "Attached file";
  // The preview is asked for by id, so a picture that has none yet gets the icon tile.
  const isPicture = image && id !== "";
  const tile = isPicture
    ? el(
        "div",
        { className: "attachment-tile attachment-image" },
        thumbnail(conversationId, attachment),
      )
    : el(
        "div",
        { className: "attachment-tile", title: name },
        fileIcon(resolveFileIcon(label, false)),
        el("span", { className: "truncate" }, name),
      );
  if (!onRemove) return tile;
  const remove = el("button", {
    type: "button",
    className: "icon-button attachment-remove",
    title: "Remove attachment",
    ariaLabel: `Remove ${label}`,
    onclick(event) {
      // Keeps the click from also reaching handlers on the elements around the tile.
      event.stopPropagation();
      onRemove();
    },
  });
  remove.append(icon("close"));
  tile.append(remove);
  return tile;
}

function thumbnail(conversationId: string, attachment: ShownAttachment) {
  const { label } = attachment;
  // A starting size that holds the place; `drawAttachment` replaces it with the measured one.
  const canvas = el("canvas", { title: label, width: 224, height: 176 });
  const button = el(
    "button",
    {
      type: "button",
      ariaLabel: `Show ${label}`,
      className: "attachment-open",
      onclick: () => enlargeAttachment(conversationId, attachment),
    },
    canvas,
  );
  // Not awaited, so the caller can put the button on the page in the meantime. On failure the
  // whole button is replaced, and with it goes the way to the large view.
  void (async () => {
    const preview = await loadPreview(conversationId, attachment);
    if (preview && (await drawAttachment(canvas, preview.bytes))) return;
    button.replaceWith(el("span", { className: "attachment-missing" }, UNAVAILABLE));
  })();
  return button;
}

async function loadPreview(
  conversationId: string,
  { id }: ShownAttachment,
): Promise<AttachmentPreview | undefined> {
  const previews = await vantor.composer
    .thumbnail({ conversationId, ids: [id] })
    .catch(() => undefined);
  const preview = previews?.[0];
  // A preview marked unavailable, one without bytes and a failed request all end up as undefined.
  return preview?.available && preview.bytes.length > 0 ? preview : undefined;
}

/** Fits the picture into the canvas. False when it can't be drawn. */
async function drawAttachment(canvas: HTMLCanvasElement, bytes: Uint8Array): Promise<boolean> {
  try {
    const picture = await createImageBitmap(new Blob([bytes.slice()], { type: "image/png" }));
    // An element without layout measures 0, and then the fallback counts.
    const width = canvas.clientWidth || FALLBACK_SIZE.width;
    const height = canvas.clientHeight || FALLBACK_SIZE.height;
    const density = window.devicePixelRatio || 1;
    // The canvas gets device pixels, not CSS pixels: 104 by 80 at a density of 2 becomes 208 by
    // 160. At least 1 keeps the canvas from being empty.
    canvas.width = Math.max(1, Math.round(width * density));
    canvas.height = Math.max(1, Math.round(height * density));
    // The smaller ratio keeps the whole picture visible. A 400 by 200 picture in 208 by 160 gets
    // min(0.52, 0.8), is drawn 208 by 104, and starts at y = 28 to sit in the middle.
    const scale = Math.min(canvas.width / picture.width, canvas.height / picture.height);
    const [shownWidth, shownHeight] = [picture.width * scale, picture.height * scale];
    const [x, y] = [(canvas.width - shownWidth) / 2, (canvas.height - shownHeight) / 2];
    const context = canvas.getContext("2d");
    context?.drawImage(picture, x, y, shownWidth, shownHeight);
    picture.close();
    return context !== null;
  } catch {
    return false;
  }
}

/**
 * Made at the first enlargement and used again, with its content replaced for each picture.
 */
let dialog: HTMLDialogElement | undefined;

/** Shows the picture large. */
async function enlargeAttachment(conversationId: string, attachment: ShownAttachment) {
  // Loaded before the dialog opens, so the dialog starts with either the canvas or the message.
  const preview = await loadPreview(conversationId, attachment);
  const canvas = el("canvas", { ariaLabel: attachment.label, role: "img" });
  const missing = el("p", {}, UNAVAILABLE);
  const close = el("button", { type: "button", onclick: () => dialog?.close() }, "Close");
  dialog ??= el("dialog", { className: "attachment-preview", ariaLabel: "Attached image" });
  dialog.replaceChildren(preview ? canvas : missing, el("footer", {}, close));
  document.body.append(dialog);
  dialog.showModal();
  // Drawn after `showModal`, because the canvas has no layout to measure while the dialog is
  // closed and would get the fallback size.
  if (preview && !(await drawAttachment(canvas, preview.bytes))) canvas.replaceWith(missing);
}
