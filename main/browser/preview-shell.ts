import type { PreviewSession } from "./preview-sessions";

/** The page around a medium has scripts and styles of its own, and no others. */
const SHELL_NONCE = "vantor-preview-shell";

/** For HTML documents: no script runs, and nothing comes from outside the project. */
export const HTML_POLICY = [
  "default-src 'none'",
  "img-src vantor-preview: data:",
  "media-src vantor-preview:",
  "frame-src vantor-preview:",
  "style-src 'unsafe-inline'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

export const MEDIA_POLICY = [
  "default-src 'none'",
  "img-src vantor-preview:",
  "media-src vantor-preview:",
  `script-src 'nonce-${SHELL_NONCE}'`,
  "style-src 'unsafe-inline'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

const STYLES = `
  html, body { height: 100%; margin: 0; background: #111; color: #ddd; font: 14px system-ui; }
  body { display: grid; place-content: safe center; justify-items: center; }
  body:not(.image) { overflow: hidden; }
  body.video { background: #000; }
  video { display: block; max-width: 100vw; max-height: 100vh; }
  .audio video { width: min(640px, calc(100vw - 32px)); max-height: 96px; height: 54px; }
  img { display: block; }
  p { margin: 16px; text-align: center; }
  [hidden] { display: none; }
`;

/** A picture is shrunk to fit, but never enlarged; the zoom comes on top of that. */
const imageScript = (zoom: number) => `
  let zoom = ${zoom};
  const fit = () => {
    const { naturalWidth: width, naturalHeight: height } = medium;
    if (!width || !height) return;
    const scale = Math.min(1, innerWidth / width, innerHeight / height) * zoom;
    medium.style.width = Math.max(1, Math.round(width * scale)) + "px";
    medium.style.height = Math.max(1, Math.round(height * scale)) + "px";
  };
  window.__vantorSetPreviewZoom = (value) => {
    if (Number.isFinite(value)) zoom = Math.min(3, Math.max(0.5, value));
    fit();
  };
  medium.addEventListener("load", fit);
  addEventListener("resize", fit);
  fit();
`;

/** The page in which a picture is fitted, or sound and film get their controls. */
export function mediaShell(
  { relativePath }: PreviewSession,
  kind: "image" | "audio" | "video",
  zoom: number,
): string {
  // Relative to this page, so it holds wherever the window's browser believes this page to be.
  const source = `doc/${relativePath.split("/").map(encodeURIComponent).join("/")}`;
  const medium = {
    image: `<img id="medium" src="${source}" alt="">`,
    audio: `<video id="medium" controls playsinline preload="metadata" src="${source}"></video>`,
    video: `<video id="medium" controls src="${source}"></video>`,
  }[kind];
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Preview</title>
<style>${STYLES}</style>
</head>
<body class="${kind}">
${medium}
<p id="preview-error" role="alert" hidden>This ${kind} cannot be previewed because it is malformed or uses an unsupported codec.</p>
<script nonce="${SHELL_NONCE}">
  const medium = document.getElementById("medium");
  const fail = () => {
    medium.hidden = true;
    document.getElementById("preview-error").hidden = false;
  };
  medium.addEventListener("error", fail);
  // It may have failed before anybody listened.
  if (medium.error || (medium.complete && !medium.naturalWidth)) fail();
  ${kind === "image" ? imageScript(zoom) : ""}
</script>
</body>
</html>`;
}
