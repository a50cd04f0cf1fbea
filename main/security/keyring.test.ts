/*
 * Tests the keyring through its public functions, with real vault files in temporary folders. Most
 * tests start from a helper that creates a vault and puts secrets in it, then compare one-line
 * summaries of the contents, often again through a second keyring on the same folder that has to
 * read everything from disk. A vault written by another program pins the file format, and damaged
 * copies of it pin how broken files are reported. The lock tests depend on exact timing: they lock
 * between two steps of a running operation, so the order of their calls and awaits matters.
 */
import { mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { describe, expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createKeyring, vaultSessionGate } from "./keyring";
import { vaultFilePath } from "./vault-file";

/**
 * These two ids are the registered projects unless a test passes its own function; a transfer to
 * another id fails.
 */
const SHOP = "00000000-0000-4000-8000-000000000001";
const BANK = "00000000-0000-4000-8000-000000000002";
/**
 * The accented letter is not ASCII, so opening the foreign vault also proves that both programs
 * encode the passphrase alike.
 */
const passphrase = "correct horse é";

/** Written by another program: AES-GCM and Argon2id of Python's cryptography package. */
const FOREIGN_VAULT = Buffer.from(
  [
    "564e54310100000001000000004c00000200000001000000000102030405060708090a0b0c0d0e0f6465666768",
    "696a6b6c6d6e6fe2000000000000007300106ed6749bd67b582ab8163b28a2c90e62b8c5dad54672211e78198f",
    "75a723086493debfa6eade41ee5158ebb52fad70d72c16197746ed1fc57d2646f9e09dc9b5b2b4be00c7314870",
    "4e110ea91014f868bc09cbf691461d9e8bd6812e2b5b09e19e21a056faa1b8c3ebadb95c1d2f4e65995811b3f5",
    "be814b8334e3145415f433427dc1de7d5f761737087f42811506afba873b7f5367725a595470dbf5aa8845d82f",
    "501f05efa9ea5e8bee632b202e5aa4825c4cc72c6866f432a9878975272eb218357b29d87b46e0f39205655757",
    "34da7a26e286df5247c5f3ccaab6d750",
  ].join(""),
  "hex",
);

/**
 * knownProjectIds can be replaced, which lets a test run code in the middle of a change.
 */
function keyringIn(userDataRoot: string, knownProjectIds = async () => [SHOP, BANK]) {
  return createKeyring({ userDataRoot, knownProjectIds });
}

/**
 * The defaults stand before the spread, so a secret can override its description and value. The
 * puts run one after another, and the keyring comes back unlocked.
 */
async function unlocked(...secrets: object[]) {
  const root = temporaryFolder();
  const keyring = keyringIn(root);
  await keyring.create({ passphrase });
  for (const secret of secrets) await keyring.put({ description: "", value: "v", ...secret });
  return { root, path: vaultFilePath(root), keyring };
}

/** Name, scope or project, and value, in the order of the list. */
async function contents(keyring: ReturnType<typeof keyringIn>) {
  // List entries hold no values, so each value is fetched with the entry itself as the identity. A
  // global entry has a null projectId, finds no name in the table and is shown as "global".
  const entries = await keyring.list();
  return entries.map((entry) => {
    const place = { [SHOP]: "shop", [BANK]: "bank" }[entry.projectId ?? ""] ?? entry.projectId;
    return `${entry.name} ${place ?? "global"} ${keyring.copyScopedForOperation(entry)}`;
  });
}

/**
 * A new keyring shares no memory with the old one, so whatever it shows must have come from the
 * file.
 */
async function afterRestart(root: string) {
  const keyring = keyringIn(root);
  await keyring.unlock({ passphrase });
  return contents(keyring);
}

/**
 * Leaves projectId out instead of setting it to null, because a global payload with that key is
 * refused.
 */
const global = (name: string) => ({ name, scope: "global" });
const ofShop = (name: string) => ({ name, scope: "project", projectId: SHOP });

test("a new vault is empty, the owner's alone, and opens with its passphrase only", async () => {
  const { path, keyring } = await unlocked();
  // The exact size of a vault without secrets, so a change of the file layout shows up here.
  expect((await readFile(path)).length).toBe(90);
  // The mask drops the file type bits. 0o600 lets the owner read and write, 0o700 on the folder
  // adds entering it, and nobody else gets anything.
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect((await stat(dirname(path))).mode & 0o777).toBe(0o700);
  await expect(keyring.create({ passphrase })).rejects.toThrow("Vault already exists");
  await expect(keyring.unlock({ passphrase })).rejects.toThrow("Vault is already unlocked");

  // No await: locking answers synchronously.
  expect(keyring.lock()).toEqual({ state: "locked" });
  await expect(keyring.list()).rejects.toThrow("Vault is locked");
  await expect(keyring.unlock({ passphrase: "wrong" })).rejects.toThrow(
    "Vault could not be opened",
  );
  // A wrong passphrase leaves the vault locked and not in error, so the next try can succeed.
  expect(await keyring.status()).toEqual({ state: "locked" });
  expect(await keyring.unlock({ passphrase })).toEqual({ state: "unlocked" });

  keyring.lock();
  // The file vanishes behind the keyring's back, and the status has to notice that.
  await rm(path);
  expect(await keyring.status()).toEqual({ state: "absent" });
  await expect(keyring.unlock({ passphrase })).rejects.toThrow("Vault is absent");
});

describe("a vault from elsewhere", () => {
  // A change may edit the buffer in place and return undefined, or return a new buffer. It works
  // on a copy, since an edit of the shared constant would spoil the cases after it.
  async function planted(change: (file: Buffer) => Buffer | undefined = () => undefined) {
    const root = temporaryFolder();
    const path = vaultFilePath(root);
    const file = Buffer.from(FOREIGN_VAULT);
    const planted = change(file) ?? file;
    await mkdir(dirname(path));
    await writeFile(path, planted);
    return { path, planted, keyring: keyringIn(root) };
  }

  test("opens", async () => {
    const { keyring } = await planted();
    expect(await keyring.status()).toEqual({ state: "locked" });
    await keyring.unlock({ passphrase });
    // The names are equal, so the scope decides the order, "global" before "project". The second
    // line ends in a blank because its value is empty.
    expect(await contents(keyring)).toEqual(["API global süß", "API shop "]);
  });

  // Two groups. Damage to the salt, nonce, ciphertext or tag looks the same as a wrong passphrase,
  // so the state stays "locked". Damage that can be told without the passphrase, such as a wrong
  // version or length, gives "error".
  test.each<[string, (file: Buffer) => Buffer | undefined, string, string]>([
    ["a byte of the salt", flip(30), "Vault could not be opened", "locked"],
    ["a byte of the nonce", flip(45), "Vault could not be opened", "locked"],
    ["a byte of a secret", flip(90), "Vault could not be opened", "locked"],
    ["a byte of the tag", flip(FOREIGN_VAULT.length - 1), "Vault could not be opened", "locked"],
    ["another version", flip(4), "Unsupported vault version", "error"],
    ["more memory", flip(14), "Unsupported vault version", "error"],
    ["another length", flip(52), "Vault file is unreadable", "error"],
    ["a cut end", (file) => file.subarray(0, 59), "Vault file is unreadable", "error"],
    ["no body", (file) => file.fill(0, 52).subarray(0, 60), "Vault file is unreadable", "error"],
    ["another kind of file", () => Buffer.from("PK"), "Vault file is unreadable", "error"],
  ])("with %s changed stays shut and untouched", async (_case, change, message, state) => {
    const { path, planted: file, keyring } = await planted(change);
    await expect(keyring.unlock({ passphrase })).rejects.toThrow(message);
    expect(await keyring.status()).toEqual({ state });
    // Even a file that can't be read blocks the making of a new vault, which would otherwise
    // overwrite it.
    await expect(keyring.create({ passphrase })).rejects.toThrow("Vault already exists");
    expect(await readFile(path)).toEqual(file);
  });

  // A function declaration is hoisted, so the table above can call it already.
  function flip(offset: number) {
    return (file: Buffer) => {
      // XOR with 2 turns over one bit, so the byte is sure to change: 1 becomes 3, and 3 becomes
      // 1.
      file.writeUInt8(file.readUInt8(offset) ^ 2, offset);
      return undefined;
    };
  }
});

test("changes survive a restart, and no value is readable on disk", async () => {
  const { root, path, keyring } = await unlocked(
    { ...global("one"), value: "topsecret" },
    { ...ofShop("two"), value: "2" },
    { ...ofShop("gone"), value: "3" },
  );
  // A put with a known name and scope replaces the secret, so "one" appears once in the result.
  await keyring.put({ ...global("one"), description: "changed", value: "topsecret2" });
  // The copy leaves the shop's secret where it is, and the move then takes it to the bank. So
  // "two" ends up global and with the bank, but no longer with the shop.
  await keyring.copy({ name: "two", fromScope: "project", fromProjectId: SHOP, toScope: "global" });
  await keyring.move({
    name: "two",
    fromScope: "project",
    fromProjectId: SHOP,
    toScope: "project",
    toProjectId: BANK,
  });
  // Changes the global "two" alone; the bank's "two" still has an empty description in the
  // filtered list below.
  await keyring.updateMetadata({ ...global("two"), description: "about two" });
  expect(await keyring.delete(ofShop("gone"))).toEqual({ state: "unlocked" });

  const expected = ["one global topsecret2", "two global 2", "two bank 2"];
  expect(await contents(keyring)).toEqual(expected);
  expect(await keyring.list({ projectId: BANK })).toEqual([
    { name: "two", scope: "project", projectId: BANK, description: "" },
  ]);
  expect(await afterRestart(root)).toEqual(expected);
  // The old value is the beginning of the new one, so a single search covers both.
  expect((await readFile(path)).includes("topsecret")).toBe(false);
});

// Global and shop each hold an "a". The last case turns the final 1 of the shop's id into a 9:
// still well formed, so it passes the payload check and fails because no such project is
// registered.
test.each<[string, (keyring: ReturnType<typeof keyringIn>) => Promise<unknown>, string]>([
  ["copies onto itself", (k) => k.copy(transfer("a", "global", "global")), "Secret already exists"],
  ["copies onto another", (k) => k.copy(transfer("a", "global", SHOP)), "Secret already exists"],
  ["moves onto another", (k) => k.move(transfer("a", "global", SHOP)), "Secret already exists"],
  ["copies nothing", (k) => k.copy(transfer("b", "global", SHOP)), "Unknown secret"],
  ["deletes nothing", (k) => k.delete(ofShop("b")), "Unknown secret"],
  [
    "copies to nowhere",
    (k) => k.copy(transfer("a", "global", SHOP.replace("1", "9"))),
    "Unknown project",
  ],
])("refuses a change that %s", async (_case, change, message) => {
  const { keyring } = await unlocked(global("a"), ofShop("a"));
  await expect(change(keyring)).rejects.toThrow(message);
  // A refused change must leave both secrets as they were.
  expect(await contents(keyring)).toEqual(["a global v", "a shop v"]);
});

/**
 * Takes "global" or a project id for each side. transfer("a", "global", SHOP) gives fromScope
 * "global", toScope "project" and toProjectId SHOP, with no fromProjectId.
 */
function transfer(name: string, from: string, to: string) {
  const place = (side: string, id: string) =>
    id === "global"
      ? { [`${side}Scope`]: id }
      : { [`${side}Scope`]: "project", [`${side}ProjectId`]: id };
  return { name, ...place("from", from), ...place("to", to) };
}

test("a batch goes on past what is there already or not at all", async () => {
  const { keyring } = await unlocked(global("a"), global("b"), ofShop("b"));
  // "none" does not exist and the shop already has a "b", so both are skipped. "a" is copied
  // although it stands between them.
  const items = [global("none"), global("a"), global("b")];
  const target = { toScope: "project", toProjectId: SHOP };
  expect(await keyring.batch({ action: "copy", items, ...target })).toEqual({
    completed: 1,
    skipped: 2,
  });
  // One item above the limit of 200. The batch is refused as a whole, so the global "a" is still
  // there afterwards.
  const tooMany = { action: "delete", items: Array(201).fill(global("a")) };
  await expect(keyring.batch(tooMany)).rejects.toThrow("Rejected keyring request");
  expect(await contents(keyring)).toEqual(["a global v", "a shop v", "b global v", "b shop v"]);
});

test("imports what is new and sound, and changes and deletes names that can't be typed", async () => {
  const { keyring } = await unlocked(ofShop("KNOWN"));
  // Five pairs: KNOWN is held already, the second _NEW repeats a name and LONG has too long a
  // value, which makes three skipped. The first _NEW and EMPTY are imported.
  const text = `KNOWN=1\n_NEW=2\n_NEW=3\nLONG=${"x".repeat(4097)}\nEMPTY=`;
  const place = { scope: "project", projectId: SHOP };
  expect(await keyring.importEnv({ ...place, text })).toEqual({ imported: 2, skipped: 3 });
  expect(await contents(keyring)).toEqual(["_NEW shop 2", "EMPTY shop ", "KNOWN shop v"]);
  // The underscore rules this name out for a new secret, but a secret that exists can be replaced
  // and deleted under it.
  await keyring.put({ ...ofShop("_NEW"), description: "", value: "other" });
  expect(await contents(keyring)).toContain("_NEW shop other");
  await keyring.delete(ofShop("_NEW"));
  // With nothing new to import the answer still counts what was skipped.
  expect(await keyring.importEnv({ ...place, text: "KNOWN=1" })).toEqual({
    imported: 0,
    skipped: 1,
  });
});

// The bank has no "x", so it gets the global one when the fallback is allowed and nothing
// otherwise. An empty project id never falls back, even with the flag. "../x" is no valid name.
test.each([
  [{ name: "x", scope: "global" }, "global"],
  [{ name: "x", scope: "project", projectId: SHOP }, "shop"],
  [{ name: "x", scope: "project", projectId: BANK }, undefined],
  [{ name: "x", scope: "project", projectId: BANK, allowGlobalFallback: true }, "global"],
  [{ name: "x", scope: "project", projectId: "", allowGlobalFallback: true }, undefined],
  [{ name: "../x", scope: "global" }, undefined],
] as const)("an operation that asks for %j gets %s", async (request, expected) => {
  const { keyring } = await unlocked(
    { ...global("x"), value: "global" },
    { ...ofShop("x"), value: "shop" },
  );
  const copy = keyring.copySecretForOperation(request);
  expect(copy?.toString()).toBe(expected);
  // Wiping the copy must not reach the stored secret, which the next request shows by getting the
  // value again.
  copy?.fill(0);
  expect(keyring.copySecretForOperation(request)?.toString()).toBe(expected);
  keyring.lock();
  // On a locked keyring this gives undefined instead of throwing.
  expect(keyring.copySecretForOperation(request)).toBeUndefined();
});

describe("a lock", () => {
  test("wins over an unlock that is under way or waits its turn", async () => {
    const { keyring } = await unlocked();
    keyring.lock();
    // Neither call is awaited before the lock below. Both then resolve with the locked state; they
    // don't reject.
    const unlocks = [keyring.unlock({ passphrase }), keyring.unlock({ passphrase })];
    keyring.lock();
    expect(await Promise.all(unlocks)).toEqual([{ state: "locked" }, { state: "locked" }]);
    expect(keyring.isUnlocked()).toBe(false);
  });

  test("keeps a vault from being made", async () => {
    const keyring = keyringIn(temporaryFolder());
    const created = keyring.create({ passphrase });
    // Waiting for the status gives the creation time to get under way before the lock arrives.
    await keyring.status();
    keyring.lock();
    expect(await created).toEqual({ state: "absent" });
    expect(await keyring.status()).toEqual({ state: "absent" });
  });

  test("stops a change that has written nothing yet", async () => {
    const { root, path, keyring } = await unlocked(global("a"));
    const before = await readFile(path);
    // The callback runs while put checks the project, after its first look at the vault and before
    // its save. Locking there hits exactly that gap.
    const slow = keyringIn(root, async () => {
      slow.lock();
      return [SHOP];
    });
    await slow.unlock({ passphrase });
    const put = slow.put({ ...ofShop("b"), description: "", value: "v" });
    await expect(put).rejects.toThrow("Vault is locked");
    expect(await readFile(path)).toEqual(before);
    // The first keyring has a session of its own on the same file, so the other one's lock does
    // not close it.
    expect(keyring.isUnlocked()).toBe(true);
  });

  test("during a write leaves a vault that opens", async () => {
    const { root, keyring } = await unlocked(global("a"));
    const put = keyring.put({ ...global("b"), description: "", value: "v" });
    // Gives way for one microtask turn, so that the lock arrives after the put was called and
    // before it has finished.
    await Promise.resolve();
    keyring.lock();
    await expect(put).rejects.toThrow("Vault is locked");
    // Asserts the old secret alone. Whether "b" reached the disk depends on how far the write had
    // come.
    expect(await afterRestart(root)).toContain("a global v");
  });

  test("closes every gate for good", async () => {
    const { keyring } = await unlocked();
    const isOpen = vaultSessionGate(keyring);
    expect(isOpen()).toBe(true);
    keyring.lock();
    await keyring.unlock({ passphrase });
    // The old gate stays shut after the second unlock, while a gate made in the new session is
    // open.
    expect([isOpen(), vaultSessionGate(keyring)()]).toEqual([false, true]);
  });
});

test("a failed write keeps the old secret, in memory and on disk", async () => {
  const { root, path, keyring } = await unlocked({ ...global("a"), value: "old" });
  // A folder with something in it now occupies the path of the temporary file, so the write fails.
  // The vault file itself is untouched.
  await mkdir(`${path}.tmp/in-the-way`, { recursive: true });
  await expect(keyring.put({ ...global("a"), description: "", value: "new" })).rejects.toThrow();
  // Put replaces an entry and move alters one, so both ways of changing the list are shown to be
  // undone.
  await expect(keyring.move(transfer("a", "global", SHOP))).rejects.toThrow();
  expect(await contents(keyring)).toEqual(["a global old"]);
  expect(await afterRestart(root)).toEqual(["a global old"]);
});

// No vault is ever created here, yet the answer is "Rejected keyring request" and not that the
// vault is locked. This pins the order: the payload is checked before the state of the vault. In
// the first case projectId is null, but the key as such is already one too many.
test.each<[string, "put" | "delete" | "list" | "copy" | "create", unknown]>([
  [
    "a project for a global secret",
    "put",
    { ...global("a"), projectId: null, description: "", value: "v" },
  ],
  ["an empty value", "put", { ...global("a"), description: "", value: "" }],
  ["a name that no connection can use", "put", { ...global("_a"), description: "", value: "v" }],
  ["a further key", "delete", { ...global("a"), description: "" }],
  ["a project without its id", "delete", { name: "a", scope: "project" }],
  ["null", "list", null],
  ["a missing target", "copy", { name: "a", fromScope: "global" }],
  ["an empty passphrase", "create", { passphrase: "" }],
  ["a passphrase with a NUL", "create", { passphrase: "a\0" }],
])("refuses %s", async (_case, operation, payload) => {
  const keyring = keyringIn(temporaryFolder());
  await expect(keyring[operation](payload)).rejects.toThrow("Rejected keyring request");
});
