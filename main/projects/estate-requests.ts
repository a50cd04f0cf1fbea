/*
 * Connects the estate channels to the services behind them. Refresh and cancel ignore their
 * payload and go straight to the estate, while activation checks its payload, looks the project
 * up, makes it primary through the queue and then passes focus to the agent host.
 */
import {
  ESTATE_ACTIVATE_CHANNEL,
  ESTATE_CANCEL_CHANNEL,
  ESTATE_REFRESH_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isRootId } from "../../common/checks";
import { enqueue } from "../core/global-queue";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";

export function registerEstateRequests({ estate, projectRoots, requireAgentHost }: Services): void {
  handle(ESTATE_REFRESH_CHANNEL, ignored, estate.refreshEstateJson);
  handle(ESTATE_CANCEL_CHANNEL, ignored, estate.requestEstateRefreshCancel);
  handle(ESTATE_ACTIVATE_CHANNEL, parseEstateActivatePayload, async ({ projectId }) => {
    const root = (await projectRoots.loadProjects()).find(({ id }) => id === projectId);
    // An id that matches no loaded project is an ordinary answer, given before anything is queued
    // or focused.
    if (!root) return { ok: false, projectId, root: "" };
    await enqueue(ESTATE_ACTIVATE_CHANNEL, () => projectRoots.setProjectPrimary(projectId));
    await requireAgentHost().focusGrant(projectId);
    return { ok: true, projectId, root: root.path };
  });
}

function parseEstateActivatePayload(payload: unknown): { projectId: string } {
  if (hasExactKeys(payload, ["projectId"]) && isRootId(payload.projectId)) {
    return { projectId: payload.projectId };
  }
  throw new Error("Rejected estate activate");
}
