/*
 * Runs the tool catalog against a real store in a temporary folder, to show what a new listing may
 * change and what it must leave alone. Each test lists tools through `merge`, makes choices as the
 * user would, and lists again.
 */
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { newConnection } from "./connection-record";
import { createMcpConnectionStore } from "./connection-store";
import { createToolCatalog, type DiscoveredTool } from "./tool-catalog";

const id = "11111111-1111-4111-8111-111111111111";
/**
 * The name doubles as the hash, so a tool listed again counts as having the same definition.
 */
const found = (name: string, action: DiscoveredTool["action"] = "mcp.write"): DiscoveredTool => ({
  name,
  action,
  definitionHash: name,
  definitionComplete: true,
});

async function open() {
  const store = createMcpConnectionStore(temporaryFolder());
  const connection = newConnection({
    id,
    name: "a",
    transport: "stdio",
    command: ["/bin/a"],
    url: null,
    projectId: id,
    enabled: true,
    tokenName: null,
  });
  await store.update(() => [connection]);
  const catalog = createToolCatalog(store);
  const merge = async (...tools: DiscoveredTool[]) => {
    const [record] = await catalog.merge([{ connection, tools }]);
    return { names: record?.toolCatalog.map(({ name }) => name), record };
  };
  // The order matters: this `merge` replaces the catalog's own, which takes discoveries.
  return { ...catalog, merge };
}

test("what the user has decided outlasts every listing", async () => {
  const { merge, classify, setEnabled } = await open();
  await merge(found("a"), found("b"), found("c"));
  await classify(id, "a", "mcp.read");
  await setEnabled(id, "b", false);
  const { names, record } = await merge(found("d"));
  // Listed tools come first, then the absent ones with a choice, in their saved order. Nobody had
  // decided about "c", so it is gone.
  expect(names).toEqual(["d", "a", "b"]);
  expect(record?.discoveredToolCount).toBe(1);
  expect((await merge(found("a"))).record?.toolCatalog[0]).toMatchObject({
    name: "a",
    action: "mcp.read",
    actionOverridden: true,
  });
});

test("keeps 500 tools, those that the user has restricted among them", async () => {
  const { merge, setEnabled } = await open();
  const many = Array.from({ length: 600 }, (_tool, index) => found(`t${index}`));
  // The tools must be saved first, since `setEnabled` throws for a name that the catalog doesn't
  // have.
  await merge(...many.slice(590), found("gone"));
  for (const name of ["t599", "t590", "gone"]) await setEnabled(id, name, false);
  const { names, record } = await merge(...many);
  expect(names).toHaveLength(500);
  // The absent "gone" takes one of 500 places and the two restricted tools take two more. That
  // leaves 497 for the others, t0 to t496. Kept tools stay in listing order.
  expect(names?.slice(-4)).toEqual(["t496", "t590", "t599", "gone"]);
  expect(record?.discoveredToolCount).toBe(499);
});

test("a tool that is listed twice counts as the worse of the two", async () => {
  const { merge } = await open();
  // The third listing is milder again and must not undo the second.
  const { record } = await merge(found("a"), found("a", "mcp.delete"), found("a"));
  expect(record?.toolCatalog).toMatchObject([{ name: "a", action: "mcp.delete" }]);
});
