/*
 * Follows a tool from a fresh listing through decideAutoClassification into a saved entry, and
 * from there to the action that gates it. The fixtures are one listing, two server identities and
 * the entry first, which is built once as the modules load and serves the tests as the saved
 * state. Later tests spread or replace parts of it and don't change it.
 */
import { expect, test } from "vitest";
import type { McpToolCatalogEntry } from "../connection-record";
import { mcpServerIdentity } from "./server-identity";
import {
  automaticReadNeedsOnlyOptIn,
  decideAutoClassification,
  effectiveMcpToolAction,
  type FreshTool,
  mcpUserReadIsStale,
  userProvenance,
} from "./tool-action";

const connection = { transport: "http", command: null, serviceId: "linear" } as const;
const linear = mcpServerIdentity({ ...connection, url: "https://mcp.linear.app/mcp" });
/**
 * The address begins with the real one, so only a comparison of the whole origin tells them apart.
 */
const stranger = mcpServerIdentity({ ...connection, url: "https://mcp.linear.app.evil.test/mcp" });

/**
 * The hash is only mixed into a fingerprint, so any two different strings can stand for two
 * definitions.
 */
const fresh: FreshTool = {
  action: "mcp.unknown",
  kind: "read",
  confidence: "high",
  definitionHash: "a",
  definitionComplete: true,
};
const entryOf = (decision: Partial<McpToolCatalogEntry>): McpToolCatalogEntry => ({
  name: "list_issues",
  title: "",
  enabled: true,
  action: "mcp.unknown",
  ...decision,
});
/**
 * With nothing saved before, trust follows from the server and the complete definition alone, so
 * this entry starts out trusted.
 */
const first = entryOf(decideAutoClassification(fresh, linear, undefined));

test("tells a service at its own address from everybody else", () => {
  expect(linear).toEqual({
    identity: "catalog:linear:https://mcp.linear.app",
    verified: true,
    corpusVerified: true,
  });
  expect(stranger).toMatchObject({ verified: false, corpusVerified: false });
});

test("a trusted tool may be judged more kindly later, any other only more strictly", () => {
  const action = (tool: FreshTool, server = linear, saved = first) =>
    decideAutoClassification(tool, server, saved);
  // Unknown ranks 2 and write 1 in severity, so going from first to write is a loosening. Without
  // trust the stricter of the two, mcp.unknown, would have stayed.
  const written = entryOf(action({ ...fresh, action: "mcp.write" }));
  expect(written).toMatchObject({ action: "mcp.write", provenance: { trusted: true } });
  expect(action(fresh, linear, written).action).toBe("mcp.unknown");

  const destructive = entryOf(action({ ...fresh, action: "mcp.delete" }));
  // Trust is lost in three ways: another definition, one that is incomplete, and another server.
  // The fresh action is mcp.unknown with rank 2, so the saved mcp.delete with rank 3 has to win.
  for (const [tool, server] of [
    [{ ...fresh, definitionHash: "b" }, linear],
    [{ ...fresh, definitionComplete: false }, linear],
    [fresh, stranger],
  ] as const) {
    // This entry already carries the new fingerprint, so the second pass sees nothing changed. For
    // hash "b" it is then only the saved trusted: false that keeps trust away.
    const next = entryOf(action(tool, server, destructive));
    expect(next).toMatchObject({ action: "mcp.delete", provenance: { trusted: false } });
    // Trust that is lost doesn't come back by itself.
    expect(action(tool, server, next)).toMatchObject({ provenance: { trusted: false } });
  }
  // Without a hash no fingerprint can be made, so the saved provenance is handed on as it was and
  // no observation is returned.
  const { definitionHash, ...unreadable } = fresh;
  expect(action(unreadable)).toEqual({ action: "mcp.unknown", provenance: first.provenance });
});

test("a checked tool is Read only while everything that this depends on holds", () => {
  const on = { optIn: "allow", safeGuardEnabled: true } as const;
  expect(effectiveMcpToolAction(first, linear, on)).toBe("mcp.read");
  // Same server and complete, so that the fingerprint is the only thing that differs.
  const changed = { identity: linear.identity, fingerprint: "f".repeat(64), complete: true };
  // Its action is mcp.unknown just as for a plain read; the kind in the provenance is what must
  // hold it back.
  const sensitive = decideAutoClassification(
    { ...fresh, kind: "sensitive_read" },
    linear,
    undefined,
  );
  for (const [entry, server, state] of [
    [first, stranger, on],
    [first, linear, {}],
    [first, linear, { ...on, safeGuardEnabled: false }],
    [first, linear, { ...on, optIn: "ask" as const }],
    [{ ...first, observed: changed }, linear, on],
    [entryOf(sensitive), linear, on],
    [{ ...first, actionOverridden: true as const }, linear, on],
  ] as const) {
    expect(effectiveMcpToolAction(entry, server, state)).toBe("mcp.unknown");
  }
  expect(automaticReadNeedsOnlyOptIn(first, linear, { ...on, optIn: "block" })).toBe(true);
  expect(automaticReadNeedsOnlyOptIn(first, linear, on)).toBe(false);
});

// The automatic state is left empty here, so a Read can come only from the user's choice.
test("the user's Read holds for the definition and the server that it was chosen for", () => {
  const chosen = entryOf({
    ...first,
    action: "mcp.read",
    actionOverridden: true,
    provenance: userProvenance(first.observed),
  });
  const effective = (entry: McpToolCatalogEntry, server = linear) => [
    effectiveMcpToolAction(entry, server, {}),
    mcpUserReadIsStale(entry, server.identity),
  ];
  expect(effective(chosen)).toEqual(["mcp.read", false]);
  expect(effective(chosen, stranger)).toEqual(["mcp.unknown", true]);
  const observed = decideAutoClassification(
    { ...fresh, definitionHash: "b" },
    linear,
    first,
  ).observed;
  // The provenance still names definition "a" while the observation names "b", which makes the
  // choice stale.
  expect(effective({ ...chosen, ...(observed && { observed }) })).toEqual(["mcp.unknown", true]);
  // Without the override there is no user's choice that could be stale, yet the saved mcp.read
  // isn't honoured either.
  const { actionOverridden, ...nobodys } = chosen;
  expect(effective(nobodys)).toEqual(["mcp.unknown", false]);
});
