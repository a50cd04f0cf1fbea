/*
 * Connects the channels of the security settings and of the safeguard's scope to the services that
 * answer them. A registration pairs a channel with a parser for its payload and a handler that
 * gets the parsed result. The services are required inside the handlers, at each request, so
 * registering doesn't create them. Changes to the safeguard and rescans go through handleInTurn,
 * the rest through handle.
 */
import {
  CONNECTIONS_FETCH_HOST_KEY_CHANNEL,
  SAFEGUARD_SCOPE_OPEN_CHANNEL,
  SAFEGUARD_SCOPE_REPORTS_CHANNEL,
  SAFEGUARD_SCOPE_RESCAN_CHANNEL,
  SAFEGUARD_SCOPE_SUMMARY_CHANNEL,
  SECURITY_POLICY_CHANNEL,
  SECURITY_SAFEGUARD_PATTERNS_CHANNEL,
  SECURITY_SAFEGUARD_SET_CHANNEL,
  SECURITY_SAFEGUARD_TEST_CHANNEL,
  SECURITY_SET_PREFERENCE_CHANNEL,
  SECURITY_SUMMARY_CHANNEL,
} from "../../bridge/channels";
import { handle, handleInTurn, ignored, passOn } from "../core/requests";
import type { Services } from "../services";
import { createHostKeyLookup, parseHostKeyRequest } from "./host-key-scan";
import { parseFindingReference, parseRescanRequest } from "./safeguard-scope";
import { securitySummary } from "./security-summary";

export function registerSecuritySettingsRequests(services: Services): void {
  const { knowledgeFolders, projectRoots, requireKeyring, requireSecurity } = services;

  handle(SECURITY_SUMMARY_CHANNEL, ignored, () =>
    securitySummary({
      keyring: requireKeyring(),
      loadProjects: projectRoots.loadProjects,
      loadKnowledgeSources: knowledgeFolders.loadKnowledgeSources,
      loadConnections: services.loadConnections,
      loadMcpConnections: services.loadMcpConnections,
    }),
  );
  handle(SECURITY_POLICY_CHANNEL, ignored, () => requireSecurity().policy());
  // setPreference takes an unknown payload and checks it itself, so a malformed one is answered
  // with a message and the current policy.
  handle(SECURITY_SET_PREFERENCE_CHANNEL, passOn, (payload) =>
    requireSecurity().setPreference(payload),
  );
  handle(SECURITY_SAFEGUARD_TEST_CHANNEL, ignored, () => requireSecurity().selfTest());
  // The rescan is started after a refused or failed change too. It returns nothing to wait for, so
  // the answer doesn't wait for the scan.
  handleInTurn(SECURITY_SAFEGUARD_SET_CHANNEL, passOn, (payload) =>
    requireSecurity().setSafeguard(payload).finally(services.triggerSafeguardRescan),
  );
  handleInTurn(SECURITY_SAFEGUARD_PATTERNS_CHANNEL, passOn, (payload) =>
    requireSecurity().savePatterns(payload).finally(services.triggerSafeguardRescan),
  );

  // The lookup is created once, at registration, and serves all requests on this channel.
  handle(CONNECTIONS_FETCH_HOST_KEY_CHANNEL, parseHostKeyRequest, createHostKeyLookup());
}

export function registerSafeguardScopeRequests({ requireSafeguardScope }: Services): void {
  handle(SAFEGUARD_SCOPE_SUMMARY_CHANNEL, ignored, () => requireSafeguardScope().state().notice);
  handle(SAFEGUARD_SCOPE_REPORTS_CHANNEL, ignored, () => requireSafeguardScope().state().reports);
  // Without a root in the request, everything granted is scanned again.
  handleInTurn(SAFEGUARD_SCOPE_RESCAN_CHANNEL, parseRescanRequest, (root) =>
    root === undefined
      ? requireSafeguardScope().rescanAll()
      : requireSafeguardScope().rescanRoot(root),
  );
  handle(SAFEGUARD_SCOPE_OPEN_CHANNEL, parseFindingReference, (finding) =>
    requireSafeguardScope().openFinding(finding),
  );
}
