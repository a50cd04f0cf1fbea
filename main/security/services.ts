import { AGENT_APPROVALS_EVENT_CHANNEL } from "../../bridge/channels";
import type { Services } from "../services";
import { ApprovalBroker } from "./approval-broker";

export interface SecurityServices {
  approvals: ApprovalBroker;
}

export function createSecurityServices(services: Services): SecurityServices {
  const approvals = new ApprovalBroker();
  approvals.setObserver(() =>
    services.broadcast(AGENT_APPROVALS_EVENT_CHANNEL, approvals.pending()),
  );
  return { approvals };
}
