/*
 * Checks how a stored connection is put into words and how services are sorted within their
 * groups. Both tests start from a connection that is fully usable and change only what a case is
 * about. The table thereby also fixes which condition wins when several hold.
 */
import { expect, test } from "vitest";
import type { McpConnectionSummary } from "../../common/mcp-connections";
import { mcpConnectionStatus } from "./connection-status";
import { groupMcpServices } from "./service-groups";

const signedIn = {
  enabled: true,
  authState: "healthy",
  credentialReady: true,
  readinessState: "ready",
  readinessMessage: "Ready",
};
/**
 * The cast is needed because only the fields that matter to these tests are filled in.
 */
const summary = (part: Partial<McpConnectionSummary>) =>
  ({ ...signedIn, ...part }) as McpConnectionSummary;

// Each row gives the changed fields, the wanted text and the wanted action. The second row is both
// disabled and expired and must read "Turned off"; the third lacks a ready credential, yet must
// ask for the Keyring and not for a reconnect.
test.each<[Partial<McpConnectionSummary>, string, string | null]>([
  [{}, "Connected", null],
  [{ enabled: false, authState: "expired" }, "Turned off", null],
  [
    {
      credentialReady: false,
      readinessState: "connection_error",
      readinessMessage: "Security vault is locked",
    },
    "Unlock your Keyring to use",
    null,
  ],
  [{ credentialReady: false }, "Needs reconnecting", "reconnect"],
  [{ authState: "expired" }, "Needs reconnecting", "reconnect"],
  [{ readinessState: "insufficient_permissions" }, "Needs more access", "reconnect"],
  [{ authState: "offline" }, "Can't reach the service", null],
  [{ authState: "unknown", readinessState: "authentication_required" }, "Not connected", "connect"],
  [
    {
      readinessState: "scope_excluded",
      readinessMessage: "Authenticated · open a project to use it",
    },
    "Connected: Open a project to use it",
    null,
  ],
  [
    {
      readinessState: "scope_excluded",
      readinessMessage: "Authenticated · not available in this project",
    },
    "Connected: Only used in another project",
    null,
  ],
  [{ readinessState: "policy_blocked" }, "Connected: Blocked by your Global Policy", null],
])("a connection with %j reads %j", (part, wanted, action) => {
  const { text, note, ...status } = mcpConnectionStatus(summary(part));
  // Text and note are joined with a colon only if there is a note, so one string checks both.
  expect([note ? `${text}: ${note}` : text, status.action]).toEqual([wanted, action]);
});

test("what can be used stands first under its heading, the rest in its order", () => {
  const records = ["notion", "atlassian", "sentry"].map((serviceId) => summary({ serviceId }));
  // Notion comes before Atlassian in the records but after it in the result: being connected moves
  // a service ahead of Linear, while the order of the records has no say.
  const shown = groupMcpServices(records).map(({ services }) => services.map(({ id }) => id));
  expect(shown).toEqual([
    ["github", "gitlab", "bitbucket"],
    ["atlassian", "notion", "linear"],
    ["sentry", "supabase"],
  ]);
});
