/*
 * Checks which pasted texts the host key parser accepts, and which message it gives for the
 * others. The keys are built here with a correct type prefix and filler bytes, so they pass the
 * parser's checks without being real keys.
 */
import { expect, test } from "vitest";
import { parseHostKey } from "./host-key-line";

/** Key data of a type: the length of its name, the name, and some bytes of a key. */
function keyData(type: string, bytes = 35) {
  // One byte holds the length, which is enough for names below 256 letters: "ssh-ed25519" gives 0,
  // 0, 0, 11.
  const length = [0, 0, 0, type.length].map((byte) => String.fromCharCode(byte)).join("");
  return btoa(length + type + "k".repeat(bytes));
}

const ed25519 = keyData("ssh-ed25519");

test.each([
  [`ssh-ed25519 ${ed25519}`],
  [`# web:22 SSH-2.0\r\n\r\n  web,10.0.0.1 ssh-ed25519\t${ed25519} root at web\n`],
  [`ssh-ed25519 ${ed25519.replace(/=+$/, "")}`],
])("reads %j", (text) => {
  // The third input lacks its padding, which encoding again restores.
  const normalized = `ssh-ed25519 ${ed25519}`;
  expect(parseHostKey(text)).toMatchObject({ ok: true, type: "ssh-ed25519", normalized });
});

// Cutting at 53 characters leaves one over after 13 groups of four, which no base64 text can have.
test.each([
  ["", /^Paste the full/],
  ["x".repeat(4097), /^Paste the full/],
  [`ssh-ed25519 ${ed25519}\nssh-rsa ${keyData("ssh-rsa")}`, /several/],
  ["SHA256:abc", /is a fingerprint/],
  ["256 md5:ab:cd web (ED25519)", /is a fingerprint/],
  [`@cert-authority *.web ssh-ed25519 ${ed25519}`, /^Certificate-authority/],
  [`ssh-dss ${keyData("ssh-dss")}`, /^Unsupported host key type ssh-dss\./],
  ["ssh-dss AAAA", /^Paste the full/],
  ["ssh-ed25519 root@web", /missing its base64/],
  [`ssh-ed25519 ${ed25519.replace(/=+$/, "").slice(0, 53)}`, /not valid base64/],
  [`ssh-ed25519 ${keyData("ssh-rsa")}`, /does not match its type/],
  ["ssh-ed25519 AAAA", /does not match its type/],
])("refuses %j", (text, message) => {
  expect(parseHostKey(text)).toMatchObject({ ok: false, message: expect.stringMatching(message) });
});
