import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { createMcpCredentials } from "./credentials";
import {
  decodeCredential,
  encodeOAuthCredential,
  type McpOAuthCredential,
} from "./oauth/credential";

/** Holds what the real one holds: at most 4096 characters under each name. */
function createKeyringStandIn() {
  const secrets = new Map<string, string>();
  return {
    secrets,
    async put(payload: unknown) {
      const { name, value } = payload as { name: string; value: string };
      if (value.length > 4096) throw new Error("Rejected keyring request");
      secrets.set(name, value);
      return { state: "unlocked" as const };
    },
    async delete(payload: unknown) {
      if (!secrets.delete((payload as { name: string }).name)) throw new Error("Unknown secret");
      return { state: "unlocked" as const };
    },
    copySecretForOperation({ name }: { name: string }) {
      const value = secrets.get(name);
      return value === undefined ? undefined : Buffer.from(value);
    },
  };
}

test("keeps a text of any length, and never two of them", async () => {
  const keyring = createKeyringStandIn();
  const { add, replace, read, drop } = createMcpCredentials(() => keyring);
  const name = await add("a");
  for (const [length, entries] of [
    [1, 1],
    [16_384, 7],
    [4096, 1],
    [4097, 3],
    [12_000, 5],
  ] as const) {
    const text = randomBytes(length).toString("base64url").slice(0, length);
    await replace(name, text);
    expect(read(name)).toBe(text);
    expect(keyring.secrets.size).toBe(entries);
  }
  await expect(replace(name, "é".repeat(8193))).rejects.toThrow("too large");
  await drop(name);
  await drop(name);
  expect(keyring.secrets.size).toBe(0);
});

test("answers nothing when a piece is missing or altered", async () => {
  const keyring = createKeyringStandIn();
  const { add, read } = createMcpCredentials(() => keyring);
  const id = await add("a".repeat(9000));
  const whole = new Map(keyring.secrets);
  for (const [name, value] of whole) {
    for (const changed of [undefined, `${value.slice(0, -1)}x`, `${value}=`]) {
      if (changed === undefined) keyring.secrets.delete(name);
      else keyring.secrets.set(name, changed);
      expect(read(id)).toBeUndefined();
      keyring.secrets.set(name, value);
    }
    if (name !== id) expect(read(name)).toBeUndefined();
  }
  expect(read(id)).toHaveLength(9000);
});

test("the old text stays when the new one can't be written", async () => {
  const keyring = createKeyringStandIn();
  const { add, replace, read } = createMcpCredentials(() => keyring);
  const id = await add("a".repeat(9000));
  const put = keyring.put;
  let puts = 0;
  keyring.put = async (payload) => {
    puts += 1;
    if (puts === 3) throw new Error("Vault is locked");
    return put(payload);
  };
  const before = keyring.secrets.size;
  await expect(replace(id, "b".repeat(9000))).rejects.toThrow("Vault is locked");
  expect(read(id)).toBe("a".repeat(9000));
  expect(keyring.secrets.size).toBe(before);
});

test("nothing new is kept for one that has been dropped", async () => {
  const keyring = createKeyringStandIn();
  const { add, replace, drop } = createMcpCredentials(() => keyring);
  const id = await add("a");
  const dropped = drop(id);
  await expect(replace(id, "b".repeat(9000))).rejects.toThrow("gone");
  await dropped;
  expect(keyring.secrets.size).toBe(0);
});

const credential: McpOAuthCredential = {
  kind: "oauth",
  accessToken: 'a"b',
  refreshToken: null,
  expiresAt: 5,
  clientId: "c",
  tokenEndpoint: "https://auth.test/token",
  resource: "https://mcp.test/mcp",
};

test("reads a sign-in in both of its forms, and what was pasted", () => {
  expect(decodeCredential(encodeOAuthCredential(credential))).toEqual(credential);
  const legacy = Buffer.from(JSON.stringify({ ...credential, version: 1 })).toString("base64url");
  expect(decodeCredential(`vantor-mcp-oauth-v1:${legacy}`)).toEqual(credential);
  expect(decodeCredential("pasted")).toEqual({ kind: "bearer", accessToken: "pasted" });
});

test.each([
  ["too few members", '["a",null,5,"https://auth.test/token","c"]'],
  ["a login in the address", '["a",null,5,"https://u:p@auth.test/token","c",null]'],
  ["an address in the clear", '["a",null,5,"http://auth.test/token","c",null]'],
  ["no moment of expiry", '["a",null,-1,"https://auth.test/token","c",null]'],
  ["a line break", '["a\\n",null,5,"https://auth.test/token","c",null]'],
])("a sign-in with %s is none", (_case, members) => {
  expect(decodeCredential(`vantor-mcp-oauth-v2:${members}`)).toBeUndefined();
});
