import { expect, test } from "vitest";
import { attachmentPayload } from "../../common/user-display";
import {
  apiToken,
  cloudKeyId,
  liveValue,
  privateKeyHeader,
  randomText,
  signedToken,
} from "../../test/made-up-secrets";
import { redactTask } from "./decision-context";

const keyEnd = privateKeyHeader().replace("BEGIN", "END");

test.each([
  ["a header", `Authorization: Bearer ${liveValue}`, "[redacted]"],
  ["a bearer token", `bearer ${liveValue}`, "[redacted]"],
  ["an assigned key", `api_key = ${liveValue}`, "[redacted]"],
  ["a provider's token", apiToken, "[redacted]"],
  ["a cloud key", cloudKeyId, "[redacted]"],
  ["a signed token", signedToken, "[redacted]"],
  ["a password", `password: "${liveValue}"`, "password: [redacted]"],
  ["a password in a sentence", "My password is red horse 7.", "My password is [redacted]"],
  ["a password on a line of its own", "Password:\nhunter2", "Password: [redacted]"],
  [
    "one in JSON",
    '{"user": "ada", "password": "hunter"}',
    '{"user": "ada", "password": [redacted]',
  ],
  [
    "one in JSON within JSON",
    String.raw`"{\"pwd\":\"hunter\"}"`,
    String.raw`"{\"pwd\": [redacted]`,
  ],
  ["one in code", "{ 'secret' : `red horse` }", "{ 'secret' : [redacted]"],
  ["a short key in JSON", '{"api_key": "hunter"}', '{"[redacted]'],
  ["a short one", "Log in as ada, adaPassword hunter2", "Log in as ada, adaPassword [redacted]"],
  ["one with a short name", "Log in as ada, pass: hunter", "Log in as ada, pass: [redacted]"],
  ["a token of any service", `Use glpat-${liveValue} for it`, "Use [redacted] for it"],
  ["a database's address", `postgres://me:${liveValue}@db.internal/app`, "[redacted]"],
  ["a private key", `${privateKeyHeader()}\n${randomText}\n${keyEnd}`, "[redacted]"],
  ["half a private key", `${privateKeyHeader("RSA ")}\\n${randomText}`, "[redacted]"],
])("keeps %s from Jev, and tells the rest", (_case, secret, shown) => {
  expect(redactTask(`Look into this:\n${secret}`)).toBe(`Look into this:\n${shown}`);
});

test("tells long words and links that are plain", () => {
  const plain = "The internationalisation of https://app.internal/settings";
  expect(redactTask(plain)).toBe(plain);
});

test("tells the first 500 characters, also where a credential would be cut in two", () => {
  expect(redactTask("x".repeat(600))).toBe("x".repeat(500));
  expect(redactTask(`${"x ".repeat(245)}${apiToken}`)).toBe(`${"x ".repeat(245)}[redacted]`);
});

test("tells the words of a message with files, and nothing of these", () => {
  const file = { id: "", path: "/home/ada/plans/merger.pdf", label: "merger.pdf", image: false };
  expect(redactTask(attachmentPayload("Sum this up", [file]))).toBe("Sum this up");
});
