/*
 * Hands the same `services` object to four registration functions in turn: approvals first, then
 * the keyring, then security settings and safeguard scopes, which share one module.
 */
import type { Services } from "../services";
import { registerApprovalRequests } from "./approval-requests";
import { registerKeyringRequests } from "./keyring-requests";
import {
  registerSafeguardScopeRequests,
  registerSecuritySettingsRequests,
} from "./security-requests";

/** Registers every request channel of this subsystem. */
export function registerSecurityRequests(services: Services): void {
  registerApprovalRequests(services);
  registerKeyringRequests(services);
  registerSecuritySettingsRequests(services);
  registerSafeguardScopeRequests(services);
}
