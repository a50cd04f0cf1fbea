import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { PreviewOptions, ViewResponse } from "./embedded-views";
import type { FrameMarkup } from "./layer-operations";

/** Each preview has a host of its own that exists nowhere, and so a process of its own. */
const HOST = "vantor-preview.internal";
export const PREVIEW_REQUESTS = `https://*.${HOST}/*`;

const addressOf = (id: string) => `https://${id}.${HOST}/`;
const schemeAddressOf = (id: string) => `vantor-preview://session/${id}/`;

/** The id in an address of a preview's host. */
export function previewIdIn(url: string): string | undefined {
  const { protocol, hostname } = new URL(url);
  if (protocol !== "https:" || !hostname.endsWith(`.${HOST}`)) return undefined;
  return hostname.slice(0, -HOST.length - 1);
}

/** The browser knows no scheme of ours within a frame. */
export function toFrameAddress(id: string, url: string): string {
  const start = schemeAddressOf(id);
  if (!url.startsWith(start)) throw new Error("The address is not of this preview");
  return addressOf(id) + url.slice(start.length);
}

export function frameMarkup(shows: PreviewOptions["shows"]): FrameMarkup {
  if (shows === "pdf") return { allow: "", background: "#fff" };
  if (shows === "html") return { sandbox: "", allow: "", background: "#fff" };
  // A page of ours that fits the picture, or says why a film doesn't play.
  return { sandbox: "allow-scripts", allow: "autoplay", background: "transparent" };
}

/** Answers one request of a preview's frame; another host's is refused. */
export async function answerPreviewRequest(
  session: BrowserSession,
  preview: Pick<PreviewOptions, "id" | "serve"> | undefined,
  { requestId, request }: Protocol.Fetch.RequestPausedEvent,
) {
  const id = previewIdIn(request.url);
  const answer =
    preview && id === preview.id
      ? await preview
          .serve(
            schemeAddressOf(id) + request.url.slice(addressOf(id).length),
            request.headers.Range ?? request.headers.range,
          )
          .catch(() => undefined)
      : undefined;
  // Leaves the frame as it was.
  if (!answer) return session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  const { status, headers, body } = inFrame(preview?.id ?? "", answer);
  session.tell("Fetch.fulfillRequest", {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body).toString("base64"),
  });
}

function inFrame(id: string, response: ViewResponse): ViewResponse {
  const headers = Object.entries(response.headers).map(([name, value]) => [
    name,
    /^content-security-policy$/i.test(name) ? translate(id, value) : value,
  ]);
  return { ...response, headers: Object.fromEntries(headers) };
}

/** Full addresses first: in a policy the scheme stands alone. */
function translate(id: string, text: string) {
  return text
    .replaceAll(schemeAddressOf(id), addressOf(id))
    .replaceAll("vantor-preview:", addressOf(id));
}
