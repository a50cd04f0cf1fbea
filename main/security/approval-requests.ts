/*
 * Connects the approval broker to two request channels: one lists the open cards of all
 * conversations, the other passes on the user's decision once its payload has been parsed.
 */
import { AGENT_APPROVAL_DECIDE_CHANNEL, AGENT_APPROVALS_CHANNEL } from "../../bridge/channels";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";
import { parseApprovalDecision } from "./approval-broker";

export function registerApprovalRequests({ approvals }: Services): void {
  handle(AGENT_APPROVALS_CHANNEL, ignored, () => approvals.pending());
  // An unparsable payload answers false, as does a card that is no longer open.
  handle(
    AGENT_APPROVAL_DECIDE_CHANNEL,
    parseApprovalDecision,
    (decision) =>
      decision !== undefined &&
      approvals.decide(decision.approvalId, decision.allow, decision.applyToJob),
  );
}
