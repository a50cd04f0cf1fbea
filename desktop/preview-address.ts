import type { ViewResponse } from "./embedded-views";

/*
 * The rest of Vantor names a preview's files `vantor-preview://session/ID/PATH`. The browser shows no
 * scheme of ours within a frame, so there each preview has a host of its own, which exists nowhere,
 * and with it a process of its own.
 */
const HOST = "vantor-preview.internal";
export const PREVIEW_REQUESTS = `https://*.${HOST}/*`;

const frameAddress = (id: string) => `https://${id}.${HOST}/`;
const address = (id: string) => `vantor-preview://session/${id}/`;

/** The preview that an address within a frame belongs to. */
export function previewIdIn(url: string): string | undefined {
  const { protocol, hostname } = new URL(url);
  if (protocol !== "https:" || !hostname.endsWith(`.${HOST}`)) return undefined;
  return hostname.slice(0, -HOST.length - 1);
}

export function toFrameAddress(id: string, url: string): string {
  if (!url.startsWith(address(id))) throw new Error("The address is not of this preview");
  return frameAddress(id) + url.slice(address(id).length);
}

/** Addresses of others stay what they are. */
export function fromFrameAddress(id: string, url: string): string {
  return url.startsWith(frameAddress(id)) ? address(id) + url.slice(frameAddress(id).length) : url;
}

/** The user's own files stay as they are; policies and the pages around them name our scheme. */
export function toFrameResponse(id: string, url: string, response: ViewResponse): ViewResponse {
  const headers = Object.entries(response.headers).map(([name, value]) => [
    name,
    /^content-security-policy$/i.test(name) ? translate(id, value) : value,
  ]);
  const isOurs =
    url.startsWith(`${frameAddress(id)}main`) &&
    /^text\/html/i.test(response.headers["Content-Type"] ?? "");
  const body = isOurs
    ? Buffer.from(translate(id, Buffer.from(response.body).toString()))
    : response.body;
  return { status: response.status, headers: Object.fromEntries(headers), body };
}

function translate(id: string, text: string) {
  return (
    text
      .replaceAll(address(id), frameAddress(id))
      // In a policy the scheme stands alone.
      .replaceAll("vantor-preview:", frameAddress(id))
  );
}
