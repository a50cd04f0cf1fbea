import type { DocumentPreview } from "../../common/documents";

type PreviewKind = DocumentPreview["kind"];

/** A file of this kind has these bytes at this place. */
interface Mark {
  kind: PreviewKind;
  /** Any when left out. */
  extensions?: string[];
  matches(bytes: Buffer): boolean;
}

const SVG_SCAN_BYTES = 4096;

/** In this order: pictures are told by their content, whatever they are called. */
const MARKS: Mark[] = [
  {
    kind: "pdf",
    extensions: ["pdf"],
    matches: (bytes) => /^%PDF-[12]\.\d/.test(ascii(bytes, 0, 8)),
  },
  { kind: "image", matches: startsWith(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a) },
  { kind: "image", matches: startsWith(0xff, 0xd8, 0xff) },
  { kind: "image", matches: (bytes) => has(bytes, 0, "RIFF") && has(bytes, 8, "WEBP") },
  { kind: "image", matches: (bytes) => has(bytes, 0, "GIF8") },
  { kind: "image", matches: (bytes) => has(bytes, 0, "BM") },
  { kind: "image", matches: startsWith(0, 0, 1, 0) },
  {
    kind: "image",
    extensions: ["avif"],
    matches: (bytes) => has(bytes, 4, "ftyp") && /^avi[fs]$/.test(ascii(bytes, 8, 12)),
  },
  { kind: "image", extensions: ["svg"], matches: isSvg },
  { kind: "audio", extensions: ["mp3"], matches: (bytes) => has(bytes, 0, "ID3") },
  { kind: "audio", extensions: ["mp3"], matches: startsWithBits(0xff, 0xe0) },
  {
    kind: "audio",
    extensions: ["wav"],
    matches: (bytes) => has(bytes, 0, "RIFF") && has(bytes, 8, "WAVE"),
  },
  { kind: "audio", extensions: ["flac"], matches: (bytes) => has(bytes, 0, "fLaC") },
  {
    kind: "audio",
    extensions: ["ogg", "oga", "opus"],
    matches: (bytes) => has(bytes, 0, "OggS"),
  },
  { kind: "audio", extensions: ["aac"], matches: startsWithBits(0xf6, 0xf0) },
  { kind: "audio", extensions: ["m4a"], matches: (bytes) => has(bytes, 4, "ftyp") },
  { kind: "video", extensions: ["mp4", "m4v"], matches: (bytes) => has(bytes, 4, "ftyp") },
  { kind: "video", extensions: ["webm"], matches: startsWith(0x1a, 0x45, 0xdf, 0xa3) },
];

/** What a media file really holds; nothing for one that the window can't show. */
export function detectPreviewKind(bytes: Buffer, extension: string): PreviewKind | undefined {
  return MARKS.find(
    ({ extensions, matches }) => (extensions?.includes(extension) ?? true) && matches(bytes),
  )?.kind;
}

function ascii(bytes: Buffer, start: number, end: number) {
  return bytes.toString("latin1", start, end);
}

function has(bytes: Buffer, at: number, text: string) {
  return ascii(bytes, at, at + text.length) === text;
}

function startsWith(...start: number[]) {
  return (bytes: Buffer) => bytes.subarray(0, start.length).equals(Buffer.from(start));
}

/** A frame of sound begins with eight set bits; of the next byte only the masked bits are fixed. */
function startsWithBits(mask: number, expected: number) {
  return (bytes: Buffer) => bytes[0] === 0xff && ((bytes[1] ?? 0) & mask) === expected;
}

/** What drawing programs write before the picture itself, one piece at a time. */
const SVG_PREAMBLE = /^(?:\s+|<\?.*?\?>|<!--.*?-->|<!DOCTYPE[^>[]*(?:\[[^\]]*\])?\s*>)/is;

function isSvg(bytes: Buffer) {
  let text = bytes.toString("utf8", 0, SVG_SCAN_BYTES).replace(/^\uFEFF/, "");
  for (let length = 1; length > 0; text = text.slice(length)) {
    length = SVG_PREAMBLE.exec(text)?.[0].length ?? 0;
  }
  return /^<svg[\s>]/i.test(text);
}

const MIME_NAMES: Record<string, string> = {
  svg: "svg+xml",
  ico: "x-icon",
  cur: "x-icon",
  jpg: "jpeg",
  jfif: "jpeg",
  tif: "tiff",
  mp3: "mpeg",
  m4a: "mp4",
  oga: "ogg",
  opus: "ogg",
  m4v: "mp4",
};

export function previewMimeForKind(kind: PreviewKind, extension: string): string {
  if (kind === "html") return "text/html; charset=utf-8";
  if (kind === "pdf") return "application/pdf";
  return `${kind}/${MIME_NAMES[extension] ?? extension}`;
}
