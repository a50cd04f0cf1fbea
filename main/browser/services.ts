/*
 * Builds the services behind browser tabs, document previews and the agents' browser tools. The
 * sessions and the upload store are made at once, while the hosts are lazy and made when first
 * required. Tabs of the window and calls of agents go through one and the same browser host. What
 * belongs to other subsystems is reached through `later`, and an agent's question is turned into
 * an approval card on the way there.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { quietly } from "../../base/quietly";
import { BROWSER_EVENT_CHANNEL } from "../../bridge/channels";
import { type Lazy, lazy } from "../../common/lazy";
import { isPackaged } from "../core/build-facts";
import { approvalArguments, approvalPreview } from "../security/approval-text";
import type { ReadyServices, Services } from "../services";
import { createAgentCalls } from "./agent-calls";
import type { GateInput } from "./browser-gate";
import { type BrowserHost, createBrowserHost } from "./browser-host";
import { type BrowserToolHost, createBrowserToolHost } from "./browser-tool-host";
import { createBrowserUploads } from "./browser-uploads";
import { createPreviewHost, type PreviewHost } from "./preview-host";
import { createPreviewSessions, type PreviewSessions } from "./preview-sessions";

export interface BrowserServices {
  /** The documents that are shown as what they are. */
  previewSessions: PreviewSessions;
  requirePreviewHost: Lazy<PreviewHost>;
  requireBrowserHost: Lazy<BrowserHost>;
  /** Starts after the window opens. Without it agents have no browser tools. */
  requireBrowserToolHost: Lazy<BrowserToolHost>;
}

const MAX_SUMMARY_CHARACTERS = 400;

/**
 * `later` is called only inside callbacks, never while this function itself runs, so the other
 * services need not be there yet. Keep it so when adding to it.
 */
export function createBrowserServices(
  { agentHostParts, desktop, userDataRoot }: ReadyServices,
  later: () => Services,
): BrowserServices {
  const previewSessions = createPreviewSessions((ref) => later().documents.documentPath(ref));
  const uploads = createBrowserUploads({
    userDataRoot,
    safeguardPatterns: () => later().requireSecurity().protectedPatterns(),
  });

  const requireBrowserHost = lazy(() =>
    createBrowserHost({
      views: desktop.views,
      hasDevTools: !isPackaged,
      emit: (window, event) => void window.send(BROWSER_EVENT_CHANNEL, event),
      // A tab's copies of uploaded files go when it closes; nothing waits for that.
      onTabClosed: (id) => void quietly(() => uploads.removeCopies(id)),
    }),
  );

  /** No answer counts that comes too late. */
  const approve: GateInput["approve"] = (question, timeoutMs, signal) => {
    const { turn, tool, action, perCall, site, summary, shown } = question;
    // `site` may be empty, and the card then names `browser` as its connection. `perCall` is left
    // out altogether unless it is set.
    const card = {
      jobId: turn.jobId,
      conversationId: turn.conversationId,
      capability: action,
      connection: site || "browser",
      actionClass: action,
      toolName: tool,
      preview: approvalPreview(summary, MAX_SUMMARY_CHARACTERS),
      arguments: approvalArguments(shown),
      ...(perCall && { perCall }),
    };
    return later().approvals.request(card, timeoutMs, signal, false);
  };

  const requireBrowserToolHost = lazy(() => {
    // Reading starts now and the promise itself is handed on. The empty catch only keeps a failure
    // from counting as unhandled; whoever awaits `script` still gets the error.
    const script = readFile(join(import.meta.dirname, "..", "injected", "agent-hands.js"), "utf8");
    // Whoever needs it is told.
    script.catch(() => undefined);
    // Vantor was killed before it could do so.
    void quietly(uploads.removeCopies);
    return createBrowserToolHost({
      userDataRoot,
      turnGrants: later().turnGrants,
      handle: createAgentCalls({
        host: requireBrowserHost(),
        // Asked anew for each action, so no decision is held here from an earlier one.
        decisionFor: (action) => later().requireSecurity().decision(action),
        approve,
        uploads,
        script,
      }),
    });
  });
  // `existing` looks without creating, so asking for the address doesn't start the tool host;
  // until there is one, the answer is null.
  agentHostParts.browserTool = () => requireBrowserToolHost.existing()?.address() ?? null;

  return {
    previewSessions,
    requirePreviewHost: lazy(() => createPreviewHost(desktop.views, previewSessions)),
    requireBrowserHost,
    requireBrowserToolHost,
  };
}
