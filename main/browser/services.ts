import { type Lazy, lazy } from "../../base/lazy";
import { BROWSER_EVENT_CHANNEL } from "../../bridge/channels";
import type { ReadyServices, Services } from "../services";
import { type BrowserHost, createBrowserHost } from "./browser-views";
import { createPreviewHost, type PreviewHost } from "./preview-host";
import { createPreviewSessions, type PreviewSessions } from "./preview-sessions";

export interface BrowserServices {
  /** The documents that are shown as what they are. */
  previewSessions: PreviewSessions;
  requirePreviewHost: Lazy<PreviewHost>;
  requireBrowserHost: Lazy<BrowserHost>;
}

export function createBrowserServices(
  { desktop }: ReadyServices,
  later: () => Services,
): BrowserServices {
  const previewSessions = createPreviewSessions((ref) => later().documents.documentPath(ref));
  return {
    previewSessions,
    requirePreviewHost: lazy(() => createPreviewHost(desktop.views, previewSessions)),
    requireBrowserHost: lazy(() =>
      createBrowserHost({
        views: desktop.views,
        emit: (window, event) => void window.send(BROWSER_EVENT_CHANNEL, event),
        onTabClosed: () => undefined,
      }),
    ),
  };
}
