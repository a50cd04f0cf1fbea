/*
 * Exercises saving, deleting and loading of connections end to end: raw payloads pass through the
 * request parsers into the editing functions, and the outcome is read back from a JSON file in a
 * temporary folder. The keyring is a map in memory, so a test can see which secrets were placed
 * and which were taken back. Payloads stand beside the records that should come of them, which
 * shows what gets filled in or normalized. The refusals run against a store that already holds a
 * server and a database routed through it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { deleteConnection, saveConnection } from "./connection-editing";
import { parseConnectionDelete, parseConnectionSave } from "./connection-request";
import { createBrokerConnectionStore } from "./connection-store";

const SHOP = "00000000-0000-4000-8000-000000000001";
const BANK = "00000000-0000-4000-8000-000000000002";
const GONE = "00000000-0000-4000-8000-000000000003";
const WEB = "00000000-0000-4000-8000-00000000000a";
const SALES = "00000000-0000-4000-8000-00000000000b";
const KEY = "AAAAC3NzaC1lZDI1NTE5AAAAIGFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFh";

/**
 * As a user would send it: no kind, since whatever isn't a database is checked as SSH, and a host
 * key line with a host name before the key and a comment after it.
 */
const web = {
  alias: "web",
  host: "web.test",
  port: 22,
  user: "deploy",
  privateKeyName: "key",
  pinnedHostKey: `web.test ssh-ed25519 ${KEY} me@here`,
  permission: "auto",
  projectId: SHOP,
  enabled: true,
  terminalProfileId: "bash",
};
/**
 * The same server once parsed: the kind is filled in and the key line is cut down to its type and
 * key.
 */
const storedWeb = { ...web, id: WEB, kind: "ssh", pinnedHostKey: `ssh-ed25519 ${KEY}` };

const sales = {
  kind: "database",
  alias: "sales",
  host: "db.test",
  port: 3306,
  engine: "mysql",
  database: "shop",
  usernameRef: "user",
  passwordRef: "password",
  projectId: SHOP,
  sshConnectionId: WEB,
};
/**
 * The payload leaves out the switch and both policies, so these are the defaults that the request
 * parser has to supply.
 */
const storedSales = {
  ...sales,
  id: SALES,
  enabled: true,
  queryPolicy: {
    read: "auto",
    dataModification: "ask",
    schemaModification: "ask",
    administrative: "block",
    unrestricted: false,
    allowMultipleStatements: false,
  },
  resultPolicy: { maxRows: 500, maxBytes: 2_097_152, timeoutSeconds: 30 },
};

/** A store with these records, and what a save finds around it. */
function openStore(connections: object[] = []) {
  const folder = temporaryFolder();
  const path = join(folder, "connections.json");
  writeFileSync(path, JSON.stringify({ connections }));
  const store = createBrokerConnectionStore(folder);
  const secrets = new Map<string, string>();
  const keyring = {
    async put(payload: unknown) {
      const { name, value } = payload as { name: string; value: string };
      // Lets a test fail the second of two puts: the username is stored first, then a password of
      // "fails" throws.
      if (value === "fails") throw new Error("Vault is locked");
      secrets.set(name, value);
      return { state: "unlocked" } as const;
    },
    async delete(payload: unknown) {
      secrets.delete((payload as { name: string }).name);
      return { state: "unlocked" } as const;
    },
  };
  // Both projects see the same names, so a refusal for BANK comes from its project or route and
  // not from a credential. "text" is visible but not listed as an SSH key, which separates the two
  // key errors.
  const names = ["key", "text", "user", "password"];
  const surroundings = {
    projectIds: [SHOP, BANK],
    profileIds: ["bash"],
    secretNames: new Map([SHOP, BANK].map((id) => [id, names])),
    sshKeyNames: new Map([SHOP, BANK].map((id) => [id, ["key"]])),
  };
  return {
    store,
    secrets,
    path,
    // Being async turns an error thrown by the parser into a rejected promise, so that `rejects`
    // catches it like one from the store.
    save: async (payload: unknown) =>
      saveConnection(store, keyring, parseConnectionSave(payload), surroundings),
    remove: async (payload: unknown) =>
      deleteConnection(store, parseConnectionDelete(payload), surroundings.projectIds),
  };
}

test("stores a server and a database behind it, and a login in the keyring alone", async () => {
  const { store, save, secrets, path } = openStore();
  const [saved] = await save(web);
  // The id is drawn at random for a new connection, so it has to be taken from the result.
  expect(saved).toEqual({ ...storedWeb, id: saved?.id });
  const typed = { username: "ada", password: "correct horse" };
  const { usernameRef: _user, passwordRef: _password, ...bare } = sales;
  const all = await save({ ...bare, sshConnectionId: saved?.id, credentialInput: typed });
  // The list comes back sorted by alias, so the database that was saved last stands first.
  expect(all.map(({ alias }) => alias)).toEqual(["sales", "web"]);
  expect(all[0]).toMatchObject({ queryPolicy: storedSales.queryPolicy, enabled: true });
  expect([...secrets.values()]).toEqual(["ada", "correct horse"]);
  // A Map keeps the order of insertion: the first key must be the record's usernameRef and the
  // second its passwordRef.
  expect(all[0]).toMatchObject(
    Object.fromEntries(
      [...secrets.keys()].map((name, at) => [["usernameRef", "passwordRef"][at], name]),
    ),
  );
  expect(readFileSync(path, "utf8")).not.toContain("horse");
  expect(await store.load()).toEqual(all);

  // The username of this attempt is stored before the password fails. The count must be back at
  // the two secrets of the earlier save, which shows that the first put was undone.
  const failing = { ...typed, password: "fails" };
  const other = { ...bare, alias: "other", sshConnectionId: saved?.id, credentialInput: failing };
  await expect(save(other)).rejects.toThrow("Vault is locked");
  expect(secrets.size).toBe(2);
  expect(await store.load()).toEqual(all);
});

const ROUTE = "Select an enabled SSH connection from this project";
// Every row spoils a payload in one respect and names a part of the expected message. Rows without
// an id would also clash with a stored alias, "web" or "sales"; they still get their own message
// because a connection's parts are checked before its alias.
test.each<[string, object, string]>([
  ["a secret in the clear", { ...web, more: { password: "x" } }, "Rejected connection"],
  ["a further key", { ...web, more: 1 }, "Rejected connection"],
  ["another kind", { ...web, kind: "ftp" }, "Rejected connection"],
  ["no choice", { ...web, enabled: undefined }, "Choose whether the connection is enabled."],
  ["a fingerprint", { ...web, pinnedHostKey: "SHA256:abc" }, "That is a fingerprint."],
  [
    "a blocked profile",
    { ...web, terminalProfileId: "fish" },
    "Select an enabled terminal profile",
  ],
  ["a hidden project", { ...web, projectId: GONE }, "Unknown project"],
  ["an unknown key", { ...web, privateKeyName: "other" }, "Select a credential visible"],
  ["a key that is none", { ...web, privateKeyName: "text" }, "Select a valid SSH private key"],
  ["an unknown id", { ...web, id: GONE }, "Unknown connection"],
  ["an alias in use", { ...web, alias: "SALES" }, "alias is already used in this project"],
  ["another project", { ...web, id: WEB, projectId: BANK }, "project binding cannot be changed"],
  ["a database as a server", { ...web, id: SALES }, "project binding cannot be changed"],
  ["a server as a database", { ...sales, id: WEB }, "connection kind cannot be changed"],
  ["another engine", { ...sales, engine: "postgresql" }, "Only MySQL or MariaDB over SSH"],
  ["no route", { ...sales, sshConnectionId: null }, "Only MySQL or MariaDB over SSH"],
  ["a route that is none", { ...sales, sshConnectionId: SALES }, ROUTE],
  ["another project's route", { ...sales, projectId: BANK }, ROUTE],
  ["half a login", { ...sales, credentialInput: { username: "a" } }, "Enter both the database"],
  [
    "a login of two lines",
    { ...sales, credentialInput: { username: "a", password: "b\nc" } },
    "can't hold line breaks",
  ],
])("refuses %s", async (_case, payload, text) => {
  const { save, store } = openStore([storedWeb, storedSales]);
  // A refusal must also leave the list untouched, so the state before is kept for comparison.
  const before = await store.load();
  await expect(save(payload)).rejects.toThrow(text);
  expect(await store.load()).toEqual(before);
});

test("a server without its project may move, and one in use stays", async () => {
  // The first server has no project and shares the alias "web" with the second. Moving it to BANK
  // causes no clash, because aliases are compared within one project.
  const { save, remove } = openStore([
    { ...storedWeb, id: GONE, projectId: null },
    storedWeb,
    storedSales,
  ]);
  const moved = await save({ ...web, id: GONE, projectId: BANK });
  expect(moved.find(({ id }) => id === GONE)).toMatchObject({ projectId: BANK });
  await expect(remove({ id: WEB, projectId: SHOP })).rejects.toThrow("used by a database route");
  // The id exists, but under SHOP: with the wrong project it counts as unknown.
  await expect(remove({ id: WEB, projectId: BANK })).rejects.toThrow("Unknown connection");
  // The order matters: once the database is gone, nothing routes through the server and it can go
  // too. The moved server is the one that remains.
  await remove({ id: SALES, projectId: SHOP });
  expect(await remove({ id: WEB, projectId: SHOP })).toHaveLength(1);
});

// Each list would be refused for one flaw, yet the sound records beside it aren't loaded either.
// In the last row the key `token` is enough, whatever it holds.
test.each<[string, object[]]>([
  ["one that lacks its project", [storedSales, { ...storedWeb, projectId: undefined }]],
  ["two of one id", [storedWeb, { ...storedWeb, alias: "other" }]],
  ["a place for a secret", [{ ...storedWeb, more: [{ token: "" }] }]],
])("sets a file aside that has %s", async (_case, records) => {
  const { store, path } = openStore(records);
  expect(await store.load()).toEqual([]);
  // The refused file must survive under the name ending in ".bad" with all its records, so that
  // nothing is lost.
  expect(JSON.parse(readFileSync(`${path}.bad`, "utf8")).connections).toHaveLength(records.length);
});

test("reads records of older versions", async () => {
  // Takes away the three fields that get defaults on loading: kind, enabled and terminal profile.
  // The key "ssh-rsa AAAA" has to come back unchanged, while the unknown `more` is dropped.
  const { kind: _kind, enabled: _enabled, terminalProfileId: _profile, ...old } = storedWeb;
  const { store } = openStore([{ ...old, pinnedHostKey: "ssh-rsa AAAA", more: 1 }]);
  expect(await store.load()).toEqual([
    { ...storedWeb, pinnedHostKey: "ssh-rsa AAAA", terminalProfileId: null },
  ]);
});
