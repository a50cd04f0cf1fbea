import type { Protocol } from "devtools-protocol";
import { createLimitedQueue, type SerialQueue } from "../base/serial-queue";
import type { BrowserSession } from "./browser-connection";
import type { EmbeddedView, PreviewOptions, ViewEvent, ViewResponse } from "./embedded-views";
import type { FrameReport } from "./frame-reports";
import type { GuardedFrame } from "./guarded-frames";
import type { FrameMarkup, LayerOperations } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { createPdfViewer, type PdfViewer } from "./pdf-viewer";
import { fromFrameAddress, previewIdIn, toFrameAddress, toFrameResponse } from "./preview-address";
import { createViewEvents } from "./view-events";

const PART_BYTES = 2 * 1024 * 1024;
/** While the browser takes one, the next is read and written. More would only hold up others. */
const ANSWERS_AT_ONCE = 2;
const newQueue = () => createLimitedQueue(ANSWERS_AT_ONCE);

interface PreviewFrames {
  create(options: PreviewOptions): Promise<EmbeddedView>;
  /** True when the request was a preview's, and is being answered. */
  answerRequest(request: Protocol.Fetch.RequestPausedEvent): boolean;
  attached(frame: GuardedFrame): void;
  detached(frame: GuardedFrame): void;
  reported(frame: GuardedFrame, report: FrameReport): void;
  refuseDownload(url: string, frameId: string): boolean;
  zoomKey(report: { id: string; key: string; code: string }): void;
  end(): void;
}

interface Preview extends PreviewOptions {
  /** Known from the first request on. */
  frameId?: string;
  /** Its own process and those of frames within it, the outer ones first. */
  frames: GuardedFrame[];
  /** For what its document asks for. */
  inTurn: SerialQueue;
  pdf: PdfViewer | undefined;
  emit(event: ViewEvent): void;
  /** Nothing stands behind the address that is being loaded. */
  refused?(): void;
}

/** Documents as frames of the window's page. `page` is the session of that page. */
export function createPreviewFrames(
  page: BrowserSession,
  { call, tell }: PageWorld<LayerOperations>,
): PreviewFrames {
  const previews = new Map<string, Preview>();

  const previewWith = ({ outerId }: GuardedFrame) =>
    [...previews.values()].find(({ frameId }) => frameId === outerId);

  /**
   * Many large pictures at once would fill the memory, and all else that the browser is told would wait
   * for them. A further document doesn't wait for what the one before has asked for.
   */
  async function answerInTurn(
    session: BrowserSession,
    preview: Preview,
    paused: Protocol.Fetch.RequestPausedEvent,
  ) {
    if (paused.resourceType === "Document") return answer(session, preview, paused);
    const { inTurn } = preview;
    await inTurn(async () => {
      // Nobody waits any more for what was asked before the preview was closed or loaded anew, or has
      // crashed.
      const isAwaited = previews.has(preview.id) && preview.inTurn === inTurn;
      if (isAwaited) await answer(session, preview, paused);
    });
  }

  async function create(options: PreviewOptions): Promise<EmbeddedView> {
    const { id, shows } = options;
    const { emit, on } = createViewEvents();
    const pdf =
      shows === "pdf" ? createPdfViewer((url) => emit({ kind: "blocked", url })) : undefined;
    const preview: Preview = {
      ...options,
      frames: [],
      inTurn: newQueue(),
      pdf,
      emit,
    };
    previews.set(id, preview);
    await call("addFrame", id, markupOf(shows));

    async function reload() {
      const [frame] = preview.frames;
      if (!frame) return;
      const { result } = await frame.session.send("Runtime.evaluate", {
        expression: "[scrollX, scrollY].join()",
      });
      const loaded = call("loaded", id);
      frame.session.tell("Runtime.evaluate", { expression: "location.reload()" });
      await loaded;
      // The browser itself would begin at the top.
      preview.frames[0]?.session.tell("Runtime.evaluate", {
        expression: `scrollTo(${result.value})`,
      });
    }

    return {
      async load(url) {
        const refused = new Promise<never>((_resolve, reject) => {
          preview.refused = () => reject(new Error("The preview can't be loaded"));
        });
        await Promise.race([call("load", id, toFrameAddress(id, url)), refused]);
      },
      reload: () => void reload().catch(() => undefined),
      // A preview shows one document; links lead to others of the project.
      goBack: () => undefined,
      goForward: () => undefined,
      show: () => tell("show", id),
      hide: () => tell("hide", id),
      destroy() {
        previews.delete(id);
        tell("remove", id);
      },
      zoom(factor) {
        if (pdf) pdf.zoom(factor);
        else tell("zoom", id, factor);
      },
      openDevTools: () => undefined,
      send(method, ...params) {
        const [frame] = preview.frames;
        if (!frame) return Promise.reject(new Error("The preview has not loaded"));
        return frame.session.send(method, ...params);
      },
      frames: async () =>
        preview.frames.map((frame) => ({ id: frame.id, send: frame.session.send })),
      on,
    };
  }

  return {
    create,
    zoomKey: ({ id, key, code }) => previews.get(id)?.emit({ kind: "zoomKey", key, code }),
    end: () => previews.clear(),
    answerRequest(paused) {
      const id = previewIdIn(paused.request.url);
      if (id === undefined) return false;
      const preview = previews.get(id);
      // The frame's process attaches only when this is answered.
      if (preview && paused.resourceType === "Document") preview.frameId = paused.frameId;
      void answer(page, preview, paused);
      return true;
    },
    refuseDownload(url, frameId) {
      const preview = [...previews.values()].find(({ frames }) =>
        frames.some(({ id }) => id === frameId),
      );
      preview?.emit({ kind: "download", url: fromFrameAddress(preview.id, url) });
      return preview !== undefined;
    },
    attached(frame) {
      const preview = previewWith(frame);
      if (!preview) return;
      preview.frames.push(frame);
      preview.pdf?.attached(frame);
      const { session } = frame;
      session.on("Inspector.targetCrashed", () => {
        preview.inTurn = newQueue();
        preview.emit({ kind: "crashed" });
      });
      session.tell("Inspector.enable");
      session.on("Fetch.requestPaused", (paused) => void answerInTurn(session, preview, paused));
      session.tell("Fetch.enable", { patterns: [{ urlPattern: "http*" }] });
    },
    detached(frame) {
      const preview = previewWith(frame);
      if (preview) preview.frames = preview.frames.filter((each) => each !== frame);
    },
    reported(frame, report) {
      if (report.kind === "newWindow" || report.kind === "download" || report.kind === "blocked") {
        const preview = previewWith(frame);
        preview?.emit({ ...report, url: fromFrameAddress(preview.id, report.url) });
      }
    },
  };
}

function markupOf(shows: PreviewOptions["shows"]): FrameMarkup {
  // Within a sandbox the browser's viewer refuses to show anything.
  if (shows === "pdf") return { allow: "", background: "#fff" };
  if (shows === "html") return { sandbox: "", allow: "", background: "#fff" };
  // A page of ours that fits the picture, or says why a film doesn't play.
  return { sandbox: "allow-scripts", allow: "autoplay; fullscreen", background: "transparent" };
}

/** Whatever is not the preview's own leaves the frame as it was. */
async function answer(
  session: BrowserSession,
  preview: Preview | undefined,
  { requestId, request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent,
) {
  const refuse = () => {
    session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    if (resourceType === "Document") preview?.refused?.();
  };
  if (!preview || previewIdIn(request.url) !== preview.id) return refuse();
  const url = fromFrameAddress(preview.id, request.url);
  const range = request.headers.Range ?? request.headers.range;
  const found = await preview.serve(url, range).catch((error) => {
    console.error("A preview's file could not be read:", error);
    return undefined;
  });
  if (!found) return refuse();
  // It takes the place of the one before, whose pictures nobody will see.
  if (resourceType === "Document" && frameId === preview.frameId) preview.inTurn = newQueue();
  const { status, headers, body } = toFrameResponse(preview.id, request.url, firstPart(found));
  const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }));
  await session.fulfill({ requestId, responseCode: status, responseHeaders }, body);
}

/**
 * A player that asks for all the rest takes it part by part as well. Whatever else Vantor tells the
 * browser meanwhile waits for one part alone.
 */
function firstPart(response: ViewResponse): ViewResponse {
  const [, start, total] =
    /^bytes (\d+)-\d+\/(\d+)$/.exec(response.headers["Content-Range"] ?? "") ?? [];
  if (response.status !== 206 || start === undefined || response.body.length <= PART_BYTES) {
    return response;
  }
  const headers = {
    ...response.headers,
    "Content-Length": String(PART_BYTES),
    "Content-Range": `bytes ${start}-${Number(start) + PART_BYTES - 1}/${total}`,
  };
  return { status: 206, headers, body: response.body.subarray(0, PART_BYTES) };
}
