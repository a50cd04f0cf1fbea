/*
 * Checks readiness, eligibility and the names that agents see. Each row of the table lays a change
 * over one common context and runs the same record through `mcpReadiness` and `isEligible`. State
 * and message are compared as one text, so a row fixes both. The two verdicts are listed apart
 * because they may differ.
 */
import { expect, test } from "vitest";
import { type McpConnectionRecord, newConnection } from "./connection-record";
import { isEligible, type McpListContext, mcpReadiness, mcpRuntimeName } from "./readiness";

const here = "11111111-1111-4111-8111-111111111111";
const elsewhere = "22222222-2222-4222-8222-222222222222";

/**
 * The base of the other records: `web` and `service` are spread from it and so keep its project
 * and its enabled state.
 */
const local = newConnection({
  id: "1234abcd-1111-4111-8111-111111111111",
  name: "Notes",
  transport: "stdio",
  url: null,
  command: ["/bin/notes"],
  projectId: here,
  enabled: true,
  tokenName: null,
});
const web: McpConnectionRecord = {
  ...local,
  transport: "http",
  command: null,
  url: "https://mcp.test",
  tokenName: "t",
};
/**
 * With a `serviceId` the rules are stricter: such a connection is eligible only when it is healthy
 * and has a token name.
 */
const service: McpConnectionRecord = { ...web, serviceId: "github", authState: "healthy" };

const context: McpListContext = {
  activeProjectId: here,
  knownProjectIds: [here, elsewhere],
  external: "allow",
  autoRead: {},
  provider: "claude",
  vaultLocked: false,
  // Any named token counts as present, so a row takes the credential away with a null name or with
  // `locked`.
  credentialAvailable: (name) => name !== null,
};
/**
 * The two go together, as readiness looks at the lock and at the credential separately.
 */
const locked = { vaultLocked: true, credentialAvailable: () => false };
const closed = { activeProjectId: null };

// The order of the checks shows in the rows with `closed`. `web` has a token name but was never
// found healthy, so the missing login is told before the project. `service` is healthy, gets past
// that check and is told to open a project, with "Authenticated" in front.
test.each<[McpConnectionRecord, Partial<McpListContext>, string, boolean]>([
  [local, {}, "ready: Ready", true],
  [local, { external: "ask" }, "ready: Ready. Each tool call asks for Broker approval.", true],
  [local, { external: "block" }, "policy_blocked: Blocked by Global MCP policy", true],
  [local, closed, "scope_excluded: Open a project to use it", false],
  [local, { activeProjectId: elsewhere }, "scope_excluded: Not available in this project", false],
  [
    local,
    { provider: "openai-api" },
    "provider_unsupported: Not attached to the selected agent provider",
    true,
  ],
  [{ ...local, authState: "offline" }, {}, "connection_error: Connection unavailable", true],
  [local, locked, "connection_error: Security vault is locked", true],
  [{ ...local, enabled: false }, closed, "disabled: Connection disabled", false],
  [web, {}, "ready: Ready · sign-in not yet tested", true],
  [web, closed, "authentication_required: Authentication required", false],
  [{ ...web, authState: "expired" }, {}, "authentication_expired: Authentication expired", false],
  [service, {}, "ready: Ready", true],
  [service, closed, "scope_excluded: Authenticated · open a project to use it", false],
  [
    service,
    { ...closed, knownProjectIds: [] },
    "project_missing: Authenticated · saved project was removed",
    false,
  ],
  [service, locked, "connection_error: Security vault is locked", false],
  [{ ...service, tokenName: null }, {}, "authentication_required: Authentication required", false],
  [
    { ...service, authState: "stale" },
    closed,
    "authentication_required: Reauthentication required",
    false,
  ],
  [
    { ...service, authState: "insufficient_scope", lastError: "No" },
    {},
    "insufficient_permissions: No",
    false,
  ],
  [{ ...local, allProjects: true }, { activeProjectId: elsewhere }, "ready: Ready", true],
])("%#: %o in %o", (record, change, expected, eligible) => {
  const now = { ...context, ...change };
  const { readinessState, readinessMessage, runtimeReady } = mcpReadiness(record, now);
  expect(`${readinessState}: ${readinessMessage}`).toBe(expected);
  expect(runtimeReady).toBe(readinessState === "ready");
  // Eligibility looks at neither policy nor provider: `local` under a blocking policy isn't ready,
  // yet it is eligible.
  expect(isEligible(record, now)).toBe(eligible);
});

test("names a connection for agents", () => {
  // Without an alias the name is the service, or "mcp", and the first eight characters of the id;
  // an alias replaces all of it.
  expect([local, service, { ...service, alias: "work" }].map(mcpRuntimeName)).toEqual([
    "mcp-1234abcd",
    "github-1234abcd",
    "work",
  ]);
});
