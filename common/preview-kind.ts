import type { DocumentPreview } from "./documents";

type PreviewKind = DocumentPreview["kind"];

const PREVIEW_EXTENSIONS: Record<PreviewKind, string[]> = {
  html: ["html", "htm"],
  image: ["png", "jpg", "jpeg", "jfif", "bmp", "gif", "webp", "ico", "svg", "avif"],
  video: ["mp4", "m4v", "webm"],
  audio: ["mp3", "wav", "flac", "ogg", "oga", "m4a", "aac", "opus"],
  pdf: ["pdf"],
};

/** Media that the window can't show and that are no text either. */
const UNSUPPORTED_EXTENSIONS = [
  "dib",
  "tif",
  "tiff",
  "cur",
  "heic",
  "heif",
  "jxr",
  "wdp",
  "mov",
  "mkv",
  "avi",
  "wmv",
  "mpg",
  "mpeg",
  "m2ts",
  "3gp",
  "wma",
  "aiff",
  "aif",
  "amr",
];

/** How the window shows a file of this name; nothing for those that open as text. */
export function previewKindFromFilename(path: string): PreviewKind | undefined {
  const extension = previewExtension(path);
  const kinds = Object.keys(PREVIEW_EXTENSIONS) as PreviewKind[];
  return kinds.find((kind) => PREVIEW_EXTENSIONS[kind].includes(extension));
}

export function isUnsupportedMedia(path: string): boolean {
  return UNSUPPORTED_EXTENSIONS.includes(previewExtension(path));
}

/** In lower case. Empty for names such as ".png", which begin with their only dot. */
export function previewExtension(path: string) {
  return /[^/]\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? "";
}
