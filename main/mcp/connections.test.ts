import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { McpCatalogSavePayload, McpServerSavePayload } from "../../common/mcp-connections";
import { MCP_SERVICES } from "../../common/mcp-services";
import { openMcpStage } from "../../test/fakes/mcp-stage";
import { apiToken } from "../../test/made-up-secrets";
import { createMcpConnections } from "./connections";

const stage = await openMcpStage();
const { services, ask, projectId, projectPath } = stage;
const storePath = join(services.userDataRoot, "mcp_connections.json");
const stored = () => JSON.parse(readFileSync(storePath, "utf8")).connections;
const secretNames = async () => (await services.requireKeyring().list()).map(({ name }) => name);

beforeEach(async () => {
  for (const { id } of await ask("vantor:mcp:list")) await ask("vantor:mcp:delete", { id });
});

const web: McpServerSavePayload = {
  name: " Docs ",
  transport: "http",
  url: "http://127.0.0.1:1/mcp",
  enabled: true,
  projectId,
};
const local: McpServerSavePayload = {
  name: "Notes",
  transport: "stdio",
  command: ["node", "-v"],
  enabled: true,
  projectId,
};
const linear: McpCatalogSavePayload = {
  serviceId: "linear",
  nickname: "",
  endpoint: "https://mcp.linear.app/mcp",
  alias: "",
  enabled: true,
  projectId,
  allProjects: false,
  scopes: ["read"],
  scopesSelected: true,
};
const id = "11111111-1111-4111-8111-111111111111";

test.each<[object, string]>([
  [{ ...web, shell: "x" }, "Rejected MCP record"],
  [{ ...web, name: " " }, "Rejected MCP record"],
  [{ ...web, projectId: null }, "Rejected MCP record"],
  [{ ...web, projectId: id }, "Unknown project"],
  [{ ...web, id }, "Unknown MCP server"],
  [{ ...web, url: "http://localhost:1/mcp" }, "Rejected MCP URL"],
  [{ ...web, url: "https://user:pass@mcp.test" }, "Rejected MCP URL"],
  [{ ...web, url: "https://mcp.test/?token=abc" }, "contains a credential"],
  [{ ...local, command: ["node;rm"] }, "Rejected MCP command"],
  [{ ...local, command: ["./node"] }, "Rejected MCP command"],
  [{ ...local, command: ["no-such-program"] }, "Rejected MCP command"],
  [{ ...local, command: [projectPath] }, "Rejected MCP command"],
  [{ ...local, command: ["run.cmd"] }, "Rejected MCP command"],
  [{ ...local, command: ["node", apiToken] }, "contains a credential"],
])("refuses to save %o", async (server, text) => {
  await expect(ask("vantor:mcp:save", server as McpServerSavePayload)).rejects.toThrow(text);
  expect(await ask("vantor:mcp:list")).toEqual([]);
});

test("saves a program by its full path, and an address with its token in the keyring", async () => {
  await ask("vantor:mcp:save", local);
  const [, saved] = await ask("vantor:mcp:save", { ...web, token: "first" });
  const [notes, docs] = stored();
  expect(notes.command).toEqual([expect.stringMatching(/\/node$/), "-v"]);
  expect(docs).toMatchObject({ name: "Docs", url: web.url });
  expect(saved).toMatchObject({
    credentialReady: true,
    readinessState: "authentication_required",
  });
  expect(readFileSync(storePath, "utf8")).not.toContain("first");
  expect(await secretNames()).toEqual([docs.tokenName]);

  // Another address must not get the old one's token.
  const moved = { ...web, id: docs.id, url: "http://127.0.0.1:2/mcp" };
  expect((await ask("vantor:mcp:save", moved))[1]).toMatchObject({ tokenName: null });
  expect(await secretNames()).toEqual([]);
  const summary = JSON.stringify(await ask("vantor:mcp:list"));
  expect(summary).toContain('"commandName":"node"');
  expect(summary).not.toContain("/node");
});

test("a service has one connection, and other permissions need another sign-in", async () => {
  const first = await ask("vantor:mcp:catalog-save", { ...linear, alias: " @@issues " });
  expect(first).toMatchObject({
    invalidated: false,
    records: [{ name: "Linear", alias: "issues" }],
  });
  const notion = { ...linear, serviceId: "notion", alias: "issues" };
  await expect(ask("vantor:mcp:catalog-save", notion)).rejects.toThrow("already in use");

  const signedIn = stored().map((record: object) => ({ ...record, authState: "healthy" }));
  writeFileSync(storePath, JSON.stringify({ connections: signedIn }));
  const again = { ...linear, scopes: ["write", "read"] };
  const { id, invalidated, records } = await ask("vantor:mcp:catalog-save", again);
  expect([id, invalidated, records.length]).toEqual([first.id, true, 1]);
  expect(records[0]).toMatchObject({ authState: "stale", lastError: "Reauthentication required." });
  await expect(ask("vantor:mcp:check", { id: projectId })).rejects.toThrow("Unknown MCP server");
});

test("a change that can't be saved costs no sign-in", async () => {
  const { id } = await ask("vantor:mcp:catalog-save", linear);
  const connections = await services.mcpConnections.load();
  const signedIn = connections.map((each) => ({ ...each, tokenName: "token" }));
  const dropped: string[] = [];
  const onFullDisk = createMcpConnections({
    store: {
      load: async () => signedIn,
      async update(change) {
        await change(signedIn);
        throw new Error("The disk is full");
      },
    },
    knownProjectIds: async () => [projectId],
    putToken: async () => undefined,
    dropToken: async (name) => dropped.push(name),
    onServersChanged: () => undefined,
  });
  const changed = { ...linear, id, projectId, allProjects: true, scopes: ["write"] };
  const save = onFullDisk.saveService(changed);
  await expect(save).rejects.toThrow("full");
  await expect(onFullDisk.remove(id)).rejects.toThrow("full");
  expect(dropped).toEqual([]);
});

test("what was meant for one project stays closed to all others when it is removed", async () => {
  await ask("vantor:mcp:catalog-save", linear);
  await ask("vantor:mcp:save", local);
  const states = async () =>
    (await ask("vantor:mcp:list")).map(({ readinessState }) => readinessState);
  const before = await states();
  const projects = await services.projectRoots.loadProjects();
  await services.projectRoots.removeProjectRoot(projectId);
  // The first one would need a sign-in before all else.
  expect(await states()).toEqual(["authentication_required", "project_missing"]);
  expect(stored()).toMatchObject([
    { allProjects: false, projectId },
    { allProjects: false, projectId },
  ]);
  // The folder gets its id again.
  await services.projectRoots.replaceProjectRoots(projects);
  expect(await states()).toEqual(before);
});

const record = {
  id,
  name: "Docs",
  transport: "http",
  command: null,
  url: "https://mcp.test/mcp",
  projectId,
  enabled: true,
  tokenName: null,
};
const tool = { name: "a", title: "a", enabled: true, action: "mcp.write" };

test("reads what older versions wrote, and mends what it can", async () => {
  const tools = [{ ...tool, action: "mcp.read", provenance: { source: "me" } }];
  const policy = { read: "auto", write: "ask", delete: "block", unknown: "inherit" };
  const old = { ...record, lastError: "/etc/passwd", toolCatalog: tools, policyOverrides: policy };
  writeFileSync(storePath, JSON.stringify({ connections: [old] }));
  expect(await ask("vantor:mcp:list")).toMatchObject([
    {
      lastError: "",
      tools: [{ name: "a", action: "mcp.unknown" }],
      connectionPolicy: { read: "inherit" },
    },
  ]);
});

test.each([
  ["no store", {}],
  ["a further key", { connections: [], more: 1 }],
  ["a token", { connections: [{ ...record, token: "x" }] }],
  ["an address in the clear", { connections: [{ ...record, url: "http://mcp.test" }] }],
  ["two tools of one name", { connections: [{ ...record, toolCatalog: [tool, tool] }] }],
  [
    "a tool with an action that tools don't have",
    { connections: [{ ...record, toolCatalog: [{ ...tool, action: "mcp.external" }] }] },
  ],
])("keeps a copy of a file with %s", async (_case, content) => {
  const copies = () =>
    readdirSync(services.userDataRoot).filter((name) =>
      name.startsWith("mcp_connections.json.bad-"),
    );
  const before = copies().length;
  writeFileSync(storePath, JSON.stringify(content));
  expect(await ask("vantor:mcp:list")).toEqual([]);
  expect(copies()).toHaveLength(before + 1);
});

test("changes what tools may do only while the keyring is open", async () => {
  const two = [tool, { ...tool, name: "b", enabled: false }];
  writeFileSync(storePath, JSON.stringify({ connections: [{ ...record, toolCatalog: two }] }));
  const choice = { id, toolName: "a", action: "mcp.read" } as const;
  const policy = { read: "ask", write: "ask", delete: "block", unknown: "block" } as const;
  services.lockKeyring();
  await expect(ask("vantor:mcp:tool-override", choice)).rejects.toThrow(
    "Unlock the Security vault",
  );
  await expect(ask("vantor:mcp:policy-override", { id, policy })).rejects.toThrow("Unlock");
  const wrong = { id, policy: {} } as never;
  await expect(ask("vantor:mcp:policy-override", wrong)).rejects.toThrow("Unlock");
  await services.requireKeyring().unlock({ passphrase: "open sesame" });

  await expect(ask("vantor:mcp:policy-override", wrong)).rejects.toThrow("Rejected MCP");

  const missing = { ...choice, toolName: "c" };
  await expect(ask("vantor:mcp:tool-override", missing)).rejects.toThrow("Unknown MCP tool");
  await ask("vantor:mcp:policy-override", { id, policy });
  expect(await ask("vantor:mcp:tool-override", choice)).toMatchObject([
    { connectionPolicy: policy, tools: [{ action: "mcp.read", classifiedByUser: true }, {}] },
  ]);
  expect(await ask("vantor:mcp:tool-reset", { id })).toMatchObject({
    recheck: "pending",
    summaries: [
      {
        connectionPolicy: { read: "inherit", unknown: "inherit" },
        tools: [
          { action: "mcp.unknown", classifiedByUser: false },
          { name: "b", enabled: false },
        ],
      },
    ],
  });
});

test("the catalog's addresses are sound", () => {
  expect(MCP_SERVICES.map(({ id }) => id)).toHaveLength(8);
  for (const { endpoint } of MCP_SERVICES) expect(new URL(endpoint).protocol).toBe("https:");
});
