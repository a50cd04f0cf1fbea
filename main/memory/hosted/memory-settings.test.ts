/*
 * Tests the memory settings on a real `quorle.json` in a temporary folder, with a fake keyring and
 * account. They cover the defaults, which stored files are accepted, how endpoint and item name
 * are cleaned up or refused, changes at the same time, and the connection test against a fake
 * service. Refused changes are answered with a message and the settings as they still are, so many
 * tests look at both.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AccountStatus } from "../../../common/account";
import { keyringWith, startHostedMemory } from "../../../test/fakes/hosted-memory";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createSettings } from "../../core/settings";
import { createMemorySettings } from "./memory-settings";
import { createQuorleStore } from "./quorle-file";

interface Stage {
  stored?: string;
  account?: Pick<AccountStatus, "state" | "organizationName">;
  keyring?: ReturnType<typeof keyringWith>;
}

/**
 * Unless told otherwise, the vault is locked, the account is signed out and no file exists yet.
 */
function stage({ stored, account, keyring = keyringWith(undefined) }: Stage = {}) {
  const folder = temporaryFolder();
  const path = join(folder, "quorle.json");
  if (stored !== undefined) writeFileSync(path, stored);
  const settings = createMemorySettings({
    file: createQuorleStore(folder),
    settings: createSettings(folder),
    keyring: () => keyring,
    accountStatus: async () => account ?? { state: "signed-out", organizationName: null },
  });
  return { settings, path, file: () => JSON.parse(readFileSync(path, "utf8")) };
}

test("has defaults, and one mode, whatever was chosen before", async () => {
  const { settings, file } = stage();
  expect(await settings.get()).toMatchObject({
    enabled: false,
    mode: "team",
    memoryItem: "memory_key",
    connectionStatus: "Vantor account sign-in required · local Memory available",
  });
  // Reading alone has written the defaults to disk. Comparing entries and not objects checks the
  // order of the keys as well.
  expect(Object.entries(file())).toEqual([
    ["enabled", false],
    ["mode", "team"],
    ["apiEndpoint", "https://quorle.invalid"],
    ["memoryItem", "memory_key"],
  ]);
  // Another mode is accepted for saving, yet the settings still say "team".
  expect(await settings.setMode({ mode: "local" })).toMatchObject({
    message: "Saved.",
    settings: { mode: "team" },
  });
  expect(await settings.setMode({ mode: "team" })).toMatchObject({ ok: false });
});

// Fields may be absent, but an unknown key, a key in other case, a wrong type or a plain http
// endpoint makes the whole file invalid.
test.each([
  ['{"enabled":true}', true],
  ['{"enabled":"yes"}', false],
  ['{"Enabled":true}', false],
  ['{"enabled":true,"more":1}', false],
  ["[]", false],
  ['{"enabled":true,"apiEndpoint":"http://memory.example"}', false],
])("takes %s for its own, or sets it aside", async (stored, isValid) => {
  const { settings, path } = stage({ stored });
  expect((await settings.get()).enabled).toBe(isValid);
  // A file that is set aside stays next to the new one as `.bad`, while the defaults take its
  // place.
  expect(existsSync(`${path}.bad`)).toBe(!isValid);
});

const item = "memory_key";
// Case, blanks, the default port 443, a closing slash and a leading `$` are evened out. When both
// values are wrong, the endpoint is reported. A name of 65 characters gets a message of its own,
// while one of 81 is refused like a malformed request.
test.each([
  [" HTTPS://Memory.Example:443/ ", item, ["https://memory.example", item]],
  ["https://memory.example:8443", " $ team.key ", ["https://memory.example:8443", "team.key"]],
  ["https://memory.example/v1", item, "QUORLE endpoint is invalid"],
  ["https://memory.example?a", item, "QUORLE endpoint is invalid"],
  ["https://me@memory.example", item, "QUORLE endpoint is invalid"],
  ["http://memory.example", "_", "QUORLE endpoint is invalid"],
  ["https://memory.example", "_key", "Vault item name is invalid"],
  ["https://memory.example", "a b", "Vault item name is invalid"],
  ["https://memory.example", "a".repeat(65), "Vault item name is invalid"],
  ["https://memory.example", "a".repeat(81), "Could not save."],
])("binds %j and %j, or says what is wrong", async (apiEndpoint, memoryItem, expected) => {
  const { settings } = stage();
  const { ok, message, settings: after } = await settings.saveBinding({ apiEndpoint, memoryItem });
  if (ok) expect([after.apiEndpoint, after.memoryItem]).toEqual(expected);
  else expect(message).toBe(expected);
  expect(ok).toBe(typeof expected !== "string");
});

test("keeps changes that come at the same time", async () => {
  const { settings, file } = stage();
  const apiEndpoint = "https://memory.example";
  // Each change reads the whole file and writes it back; without taking turns, the later write
  // would undo the earlier one.
  await Promise.all([
    settings.setEnabled({ enabled: true }),
    settings.saveBinding({ apiEndpoint, memoryItem: "other" }),
    settings.get(),
  ]);
  expect(file()).toEqual({ enabled: true, mode: "team", apiEndpoint, memoryItem: "other" });
  // One key too many refuses the request as a whole, so `enabled` stays true.
  const refused = await settings.setEnabled({ enabled: false, more: true });
  expect(refused).toMatchObject({ ok: false, message: "Could not save." });
  expect(refused.settings.enabled).toBe(true);
});

test("lets memory go to model providers only when the user says so", async () => {
  const account = { state: "offline", organizationName: "  Acme " } as const;
  const { settings } = stage({ account });
  const { settings: after } = await settings.setAgentContext({ enabled: true });
  expect(after.memoryAgentContext).toBe(true);
  expect(after.connectionStatus).toBe("Connected through Acme · local Memory available");
  // 0 is no boolean: it is refused and doesn't count as switching off.
  expect((await settings.setAgentContext({ enabled: 0 })).settings.memoryAgentContext).toBe(true);
});

test.each([
  [undefined, 200, [false, "Unlock the vault"]],
  ["", 200, [false, "Vault item is missing"]],
  ["key", 200, [true, "Connection succeeded."]],
  ["key", 401, [false, "The QUORLE request failed."]],
  ["key", 307, [false, "The QUORLE request failed."]],
  ["two\nlines", 200, [false, "The QUORLE request failed."]],
])("tests the connection with the key %j, answered by %i", async (key, status, expected) => {
  const { origin: apiEndpoint, requests } = await startHostedMemory(() => status);
  const keyring = keyringWith(key);
  const { settings } = stage({ keyring, stored: JSON.stringify({ apiEndpoint }) });
  const { ok, message } = await settings.testConnection(undefined);
  expect([ok, message]).toEqual(expected);
  // A locked vault, an empty key and a key with a line break all fail before anything is sent.
  // After a 307 there is still just one request, as the redirect isn't followed.
  const isSent = key === "key";
  expect(requests).toEqual(
    isSent ? [{ line: "GET /v1/whoami", authorization: "Bearer key", body: "" }] : [],
  );
  // Each copy of the key that was handed out must be overwritten with zeros, whether the test
  // succeeded or not.
  for (const copy of keyring.copies) expect(copy.every((byte) => byte === 0)).toBe(true);
});
