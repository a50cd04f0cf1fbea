import type { Services } from "../services";
import { registerApprovalRequests } from "./approval-requests";

/** Registers every request channel of this subsystem. */
export function registerSecurityRequests(services: Services): void {
  registerApprovalRequests(services);
}
