/*
 * Connects the request channels to the agent host and the jobs. Payloads either pass unread to the
 * host, which parses them itself, or are parsed here when the handler needs a field of its own.
 * Besides forwarding, the handlers order the history against streamed events, limit how often a
 * failed save is reported, and check a project before it is focused.
 */
import * as channels from "../../bridge/channels";
import { isString } from "../../common/checks";
import { listedJob } from "../../common/jobs";
import { payload } from "../core/payload";
import { handle, ignored, passOn } from "../core/requests";
import type { Services } from "../services";
import { parseFocusGrant } from "./agent-payloads";
import { createConversationNews } from "./chats/conversation-news";

/**
 * An empty list passes `every`, and is answered with no jobs.
 */
const parseMoreJobs = payload("Rejected jobs request", {
  jobIds: (ids): ids is string[] => Array.isArray(ids) && ids.every(isString),
});
const parseUnsaved = payload("Rejected agent request", { attempt: isString });
const parseJobHistory = payload("Rejected job request", { jobId: isString });

/** The agent host parses its payloads itself, so that every caller meets the same checks. */
export function registerAgentHostRequests(services: Services): void {
  const { desktop, projectRoots, quit, requireAgentHost, requireJobs } = services;
  // Kept as a function and called in each handler, so registering alone doesn't ask for the host.
  const host = requireAgentHost;

  handle(channels.AGENT_STATUS_CHANNEL, ignored, () => host().currentStatus());
  handle(channels.AGENT_WORKSPACE_CHANNEL, ignored, () => host().workspace());
  // One instance for all history requests; it is created outside the handler, so it outlives a
  // single request.
  const whatIsNew = createConversationNews();
  handle(channels.AGENT_HISTORY_CHANNEL, passOn, async (lastAnswerId) => {
    const history = await host().history();
    // Lines that came after the history that holds them would be shown twice.
    services.sendAgentEvents();
    return whatIsNew(history, lastAnswerId);
  });

  // The attempt whose problem was already told. If attempt "a" fails to save, the problem is
  // returned once; asking again with "a" gives "" without another save, while "b" saves anew.
  let toldIn = "";
  handle(channels.AGENT_UNSAVED_CHANNEL, parseUnsaved, async ({ attempt }) => {
    // While other windows stay open and no quit is asking with this attempt, there is nothing to
    // warn about yet.
    const isLast = desktop.windows().length <= 1 || quit.isAsking(attempt);
    if (!isLast || attempt === toldIn) return "";
    const problem = await host().save();
    if (problem) toldIn = attempt;
    return problem;
  });

  handle(channels.AGENT_FOCUS_CHANNEL, parseFocusGrant, async (rootId) => {
    // Loaded anew for each request, so a project that has since been removed is refused.
    const roots = await projectRoots.loadProjects();
    if (!roots.some(({ id }) => id === rootId)) throw new Error("Rejected project update");
    return host().focusGrant(rootId);
  });
  handle(channels.AGENT_CLEAR_FOCUS_CHANNEL, ignored, () => host().syncPrimary());

  handle(channels.AGENT_SEND_CHANNEL, passOn, (payload) => host().send(payload));
  handle(channels.AGENT_FOLLOW_UP_CHANNEL, passOn, (payload) => host().followUp(payload));
  handle(channels.AGENT_SAFEGUARD_CONTINUE_CHANNEL, passOn, (payload) =>
    host().continueSafeguard(payload),
  );
  handle(channels.AGENT_SAFEGUARD_DISMISS_CHANNEL, ignored, () => host().dismissSafeguard());
  handle(channels.AGENT_CANCEL_CHANNEL, ignored, () => host().cancel());

  handle(channels.AGENT_NEW_CHAT_CHANNEL, ignored, () => host().newChat());
  handle(channels.AGENT_OPEN_CHAT_CHANNEL, passOn, (payload) => host().openChat(payload));
  handle(channels.AGENT_DELETE_CHAT_CHANNEL, passOn, (payload) => host().deleteChat(payload));

  handle(channels.AGENT_BUILD_PLAN_CHANNEL, ignored, () => host().buildPlan());
  handle(channels.AGENT_PLAN_ACTION_CHANNEL, passOn, (payload) => host().planAction(payload));
  handle(channels.AGENT_PLAN_READ_CHANNEL, ignored, () => host().readPlan());
  handle(channels.AGENT_DISMISS_PLAN_CTA_CHANNEL, ignored, () => host().dismissPlanCta());

  handle(channels.JOBS_LIST_CHANNEL, ignored, services.listJobs);
  handle(channels.JOBS_MORE_CHANNEL, parseMoreJobs, async ({ jobIds }) => {
    const asked = new Set(jobIds);
    const jobs = await requireJobs().all();
    // The answer follows the order of `all()`, not of the request. Ids asked for twice count once,
    // and unknown ones are left out.
    return jobs.filter(({ jobId }) => asked.has(jobId)).map(listedJob);
  });
  handle(channels.JOBS_HISTORY_CHANNEL, parseJobHistory, ({ jobId }) =>
    requireJobs().history(jobId),
  );
}
