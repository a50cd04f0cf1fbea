import type { Sender } from "../../desktop/desktop";
import type { EmbeddedView, EmbeddedViews } from "../../desktop/embedded-views";
import { createPlacedViews } from "./placed-views";
import { createPreviewResources } from "./preview-resource";
import type { PreviewSession, PreviewSessions } from "./preview-sessions";
import { previewZoomForKey } from "./preview-zoom";

export type PreviewHost = ReturnType<typeof createPreviewHost>;

/** Shows documents in the page's own place for them. They read, and reach nothing else. */
export function createPreviewHost(views: EmbeddedViews, sessions: PreviewSessions) {
  const answer = createPreviewResources(sessions);
  const placed = createPlacedViews(views, sessions.end);

  function zoom(session: PreviewSession, view: EmbeddedView) {
    const factor = sessions.zoomOf(session);
    if (session.kind !== "image") return view.zoom(factor);
    // The page around it fits a picture to the view, and must know how much larger it is to be.
    const expression = `window.__vantorSetPreviewZoom?.(${factor})`;
    view.send("Runtime.evaluate", { expression }).catch(() => undefined);
  }

  return {
    /** Settles when the document is there. It is not shown before `attach`. */
    async create(sender: Sender, sessionId: string): Promise<void> {
      const session = sessions.find(sessionId);
      if (!session) throw new Error("Invalid preview session");
      const isNew = !placed.has(sender, sessionId);
      const view = await placed.open(sender, {
        kind: "preview",
        id: sessionId,
        shows: session.kind,
        serve: (url, range) => answer(sessionId, url, range),
      });
      if (isNew) {
        view.on((event) => {
          if (event.kind !== "zoomKey") return;
          const chosen = previewZoomForKey(sessions.zoomOf(session), event);
          if (chosen === undefined) return;
          sessions.setZoom(session, chosen);
          zoom(session, view);
        });
      }
      await view.load(startOf(session));
      zoom(session, view);
    },
    /** Works for a session that was never shown. */
    destroy(sender: Sender, sessionId: string): void {
      placed.end(sender, sessionId);
      sessions.end(sessionId);
    },
    attach: (sender: Sender, sessionId: string): void => void placed.attach(sender, sessionId),
    detach: placed.detach,
    detachAll: placed.detachAll,
    setBounds: placed.setBounds,
    /** Leads back to the session's own file where a link has led to another. */
    async reload(sender: Sender, sessionId: string): Promise<void> {
      const session = sessions.find(sessionId);
      const view = await placed.find(sender, sessionId);
      if (!session || !view) return;
      const { result } = await view.send("Runtime.evaluate", { expression: "location.pathname" });
      const start = startOf(session);
      if (start.endsWith(`/${sessionId}${result.value}`)) view.reload();
      else await view.load(start);
    },
  };
}

function startOf({ sessionId, kind, entryUrl }: PreviewSession): string {
  const isDocument = kind === "html" || kind === "pdf";
  return isDocument ? entryUrl : `vantor-preview://session/${sessionId}/main`;
}
