/*
 * Builds one summary from a real keyring and fixed lists of projects, folders and connections,
 * first unlocked and then locked. The entries are chosen so that some must be left out, and the
 * same loaders serve both calls, so any difference comes from the lock.
 */
import { expect, test } from "vitest";
import type { ConnectionRecord } from "../../common/connections";
import { temporaryFolder } from "../../test/temporary-folder";
import { createKeyring } from "./keyring";
import { securitySummary } from "./security-summary";

const SHOP = "0000000a-0000-4000-8000-000000000001";
const HIDDEN = "0000000b-0000-4000-8000-000000000002";

/**
 * The casts allow records with just the fields that the summary reads.
 */
const web = { kind: "ssh", alias: "web", privateKeyName: "key" } as ConnectionRecord;
const cart = { kind: "database", alias: "cart", passwordRef: "login" } as ConnectionRecord;

test("shows what agents can reach, and names of secrets only while they are unlocked", async () => {
  const keyring = createKeyring({
    userDataRoot: temporaryFolder(),
    knownProjectIds: async () => [SHOP, HIDDEN],
  });
  await keyring.create({ passphrase: "p" });
  const put = (name: string, projectId?: string) =>
    keyring.put({
      name,
      description: "",
      value: "v",
      ...(projectId ? { scope: "project", projectId } : { scope: "global" }),
    });
  await put("key");
  await put("login", SHOP);
  await put("unseen", HIDDEN);
  // Has the form of a name under which a part of an MCP credential is kept, so it mustn't show up
  // as a secret.
  await put("mcp-chunk-0123456789abcdef-00");

  const summary = () =>
    securitySummary({
      keyring,
      // The id is in upper case here and in lower case at the secret, so the two must be matched
      // regardless of case.
      loadProjects: async () => [
        { id: SHOP.toUpperCase(), path: "/shop", visible: true },
        { id: HIDDEN, path: "/hidden", visible: false },
      ],
      loadKnowledgeSources: async () => [{ id: "docs", path: "/docs", agentVisible: false }],
      loadConnections: async () => [web, cart],
      loadMcpConnections: async () => [
        { id: "1", name: "Issues", projectId: null, transport: "http", tokenName: "issues" },
      ],
    });
  // Of four entries two remain: "unseen" belongs to a hidden project, and the chunk is left out.
  // The knowledge folder is listed although agentVisible is false.
  expect(await summary()).toMatchObject({
    keyring: "Unlocked",
    keyringState: "unlocked",
    keyPairs: 2,
    ssh: 1,
    database: 1,
    connections: [web, cart],
    secrets: [
      { name: "key", sshKey: false, connections: ["web"] },
      { name: "login", projectId: SHOP, connections: ["cart"] },
    ],
    paths: [
      { kind: "project", id: SHOP.toUpperCase(), path: "/shop" },
      { kind: "knowledge", id: "docs", path: "/docs" },
    ],
    mcp: [{ tokenName: "issues" }],
  });

  keyring.lock();
  // The numbers of connections stay, while their details and the names of secrets and tokens are
  // gone.
  expect(await summary()).toMatchObject({
    keyring: "Locked",
    keyringState: "locked",
    keyPairs: 0,
    ssh: 1,
    database: 1,
    connections: [],
    secrets: [],
    mcp: [{ tokenName: null }],
  });
});
