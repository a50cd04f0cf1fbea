import { execFileSync } from "node:child_process";
import { generateKeyPairSync } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createKeyring } from "./keyring";
import {
  attachSshPrivateKey,
  checkSshPrivateKey,
  createSshKeyStaging,
  saveAttachedSshKey,
  sshKeyNamesByProject,
} from "./ssh-keys";

const SHOP = "00000000-0000-4000-8000-000000000001";

/** The private and the public half. */
function generate(...options: string[]): [string, string] {
  const path = join(temporaryFolder(), "key");
  const noPassphrase = options.includes("-N") ? [] : ["-N", ""];
  execFileSync("ssh-keygen", ["-q", "-f", path, ...noPassphrase, ...options]);
  return [readFileSync(path, "utf8"), readFileSync(`${path}.pub`, "utf8")];
}

const pem = generateKeyPairSync("rsa", { modulusLength: 2048 })
  .privateKey.export({ type: "pkcs1", format: "pem" })
  .toString();

describe("of the keys that ssh-keygen makes", () => {
  test.each([
    ["ssh-ed25519", ["-t", "ed25519"]],
    ["ssh-rsa", ["-t", "rsa", "-b", "4096"]],
    ["ssh-rsa", ["-t", "rsa", "-b", "2048", "-m", "PEM"]],
    ["ecdsa-sha2-nistp256", ["-t", "ecdsa", "-m", "PEM"]],
    ["ecdsa-sha2-nistp521", ["-t", "ecdsa", "-b", "521"]],
  ])("%s %j is accepted, its public half isn't", async (type, options) => {
    const [text, publicKey] = generate(...options);
    expect(await checkSshPrivateKey(text)).toEqual({ ok: true, type, text });
    expect(await refusal(publicKey)).toMatch(/^That is a public key/);
  });

  test.each([
    [/is passphrase-protected/, ["-N", "secret"]],
    [/is passphrase-protected/, ["-N", "secret", "-m", "PEM"]],
    [/is passphrase-protected/, ["-N", "secret", "-m", "PKCS8"]],
    [/^Vantor cannot read this key format/, ["-m", "PKCS8"]],
  ])("%s: %j", async (message, options) => {
    expect(await refusal(generate("-t", "ecdsa", ...options)[0])).toMatch(message);
  });
});

async function refusal(content: string) {
  const check = await checkSshPrivateKey(content);
  return check.ok ? undefined : check.message;
}

test.each([
  ["nothing but blanks", " \r\n", /^The file is empty/],
  [
    "a certificate",
    "-----BEGIN CERTIFICATE-----\nMII\n-----END CERTIFICATE-----",
    /^That file is not/,
  ],
  [
    "PuTTY's text format",
    "PuTTY-User-Key-File-3: ssh-ed25519\nEncryption: none",
    /^That file is not/,
  ],
  ["a binary key", "0\u0082\0", /^Choose a text private key/],
  ["a broken key", `-----BEGIN RSA PRIVATE ${"KEY"}-----\nMIIE\n`, /^Vantor cannot read/],
  ["a very long key", "x".repeat(4096), /limit of 4096 characters/],
])("refuses %s", async (_case, content, message) => {
  expect(await refusal(content)).toMatch(message);
});

test("stores a key with the line breaks that SSH wants", async () => {
  const check = await checkSshPrivateKey(`\ufeff\r\n${pem.trim().replaceAll("\n", "\r\n")}`);
  expect(check).toMatchObject({ ok: true, text: pem });
});

async function attached(fileName = "My Key (1).pem") {
  const folder = temporaryFolder();
  const keyring = createKeyring({ userDataRoot: folder, knownProjectIds: async () => [SHOP] });
  await keyring.create({ passphrase: "p" });
  const staging = createSshKeyStaging(keyring.lockEpoch);
  writeFileSync(join(folder, fileName), pem);
  const attach = () => attachSshPrivateKey(keyring, staging, async () => [join(folder, fileName)]);
  const attachment = await attach();
  if (!attachment.ok) throw new Error(attachment.message);
  const save = (change: object = {}) =>
    saveAttachedSshKey(keyring, staging, {
      attachmentId: attachment.attachmentId,
      name: "",
      description: "",
      replace: false,
      scope: "global",
      ...change,
    });
  return { keyring, staging, attach, save };
}

const EXPIRED = "The attached key expired or the Keyring was locked. Choose the key file again.";

test("saves an attached key once, named after its file, and replaces it only when told to", async () => {
  const { keyring, attach, save } = await attached();
  expect(await save()).toEqual({
    ok: true,
    name: "My-Key-1-",
    keyType: "ssh-rsa",
    message: "Created SSH private key My-Key-1-.",
  });
  expect(await save()).toEqual({ ok: false, message: EXPIRED });
  expect(await keyring.list()).toMatchObject([
    { name: "My-Key-1-", description: "SSH private key (ssh-rsa) imported from My Key (1).pem" },
  ]);

  const again = await attach();
  const attachmentId = again.ok ? again.attachmentId : "";
  expect(await save({ attachmentId })).toMatchObject({ ok: false, message: /already exists here/ });
  expect(await save({ attachmentId, replace: true })).toMatchObject({ ok: true });
  expect(await keyring.list()).toHaveLength(1);
});

test("a key is gone after a lock and after ten minutes", async () => {
  const locked = await attached();
  locked.keyring.lock();
  expect(await locked.save()).toMatchObject({ message: /^Unlock the Keyring/ });
  await locked.keyring.unlock({ passphrase: "p" });
  expect(await locked.save()).toEqual({ ok: false, message: EXPIRED });

  const old = await attached();
  const later = performance.now() + 11 * 60_000;
  // Whatever the system's clock says.
  const clock = vi.spyOn(performance, "now").mockReturnValue(later);
  expect(await old.save()).toEqual({ ok: false, message: EXPIRED });
  clock.mockRestore();
});

test("holds no key that was picked while the keyring locked", async () => {
  const { keyring, staging } = await attached();
  const answer = await attachSshPrivateKey(keyring, staging, async () => {
    const path = join(temporaryFolder(), "late.pem");
    writeFileSync(path, pem);
    keyring.lock();
    return [path];
  });
  expect(answer).toMatchObject({ ok: false, message: /^Unlock the Keyring/ });
});

test("replaces also what only a .env file could name, but names nothing so", async () => {
  const { keyring, save } = await attached();
  const name = `_${"LONG".repeat(20)}`;
  await keyring.importEnv({ scope: "global", text: `${name}=old` });
  expect(await save({ name: `${name}_2`, replace: true })).toMatchObject({ ok: false });
  expect(await save({ name, replace: true })).toMatchObject({ ok: true, name });
  expect(await keyring.list()).toHaveLength(1);
});

test("refuses names that no connection can use", async () => {
  const { save } = await attached("...pem");
  expect(await save()).toEqual({ ok: false, message: "Enter a name for this key." });
  expect(await save({ name: "my key" })).toMatchObject({ message: /^Use letters, numbers/ });
});

test("tells which keys each project can use", async () => {
  const { keyring } = await attached();
  const put = (name: string, value: string, projectId?: string) =>
    keyring.put({
      name,
      description: "",
      value,
      ...(projectId ? { scope: "project", projectId } : { scope: "global" }),
    });
  await put("shared", pem);
  await put("shadowed", pem);
  await put("shadowed", "a password", SHOP);
  await put("own", pem, SHOP);
  const names = await sshKeyNamesByProject(keyring, await keyring.list(), [SHOP, "another"]);
  expect(Object.fromEntries(names)).toEqual({
    [SHOP]: ["shared", "own"],
    another: ["shadowed", "shared"],
  });
});
