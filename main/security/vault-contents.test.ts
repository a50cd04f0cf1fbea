/*
 * Checks the JSON that secrets are stored as, from both ends. Secrets go through the encoder and
 * back, hand-written JSON goes to the decoder alone, and broken JSON must make it throw. One test
 * listens in on the conversion of buffers to texts, to show that no value passes through it.
 */
import { afterEach, expect, test, vi } from "vitest";
import { decodeSecrets, encodeSecrets, type StoredSecret } from "./vault-contents";

const secret = (name: string, value: string): StoredSecret => ({
  name,
  scope: "global",
  projectId: null,
  description: 'its "value":"',
  value: Buffer.from(value),
});

afterEach(() => vi.restoreAllMocks());

test("what is written is JSON, and reads the same again", () => {
  const signs = ['"', "\\", "\n", "\u0001", "/", "é", "🎈", "a", '"value":"', "\\u0041"];
  const anySign = () => signs[Math.floor(Math.random() * signs.length)];
  const values = Array.from({ length: 200 }, (_, length) =>
    Array.from({ length: length % 20 }, anySign).join(""),
  );
  // Names must differ, or decoding refuses the list. The first one puts "value" in quotes where no
  // colon follows, so it must not be cut out as a key.
  const secrets = values.map((value, index) => secret(index === 0 ? "value" : `${index}`, value));
  const json = encodeSecrets(secrets);
  const records: { value: string }[] = JSON.parse(json.toString()).secrets;
  expect(records.map(({ value }) => value)).toEqual(values);
  expect(decodeSecrets(json)).toEqual(secrets);
});

test("reads the escapes and blanks that others write", () => {
  const record = '"name": "a", "scope": "global", "projectId": null, "description": ""';
  // The value stands first here, with a blank before its colon. The two surrogate escapes make one
  // character only when they are decoded together.
  const json = `{"secrets": [{"value" : "\\u00e9\\ud83c\\udf88\\/\\t\\"", ${record}}]}`;
  expect(decodeSecrets(Buffer.from(json))[0]?.value.toString()).toBe('é🎈/\t"');
});

test("makes no text of a value, which a lock could not overwrite", () => {
  const texts: string[] = [];
  const read = Buffer.prototype.toString;
  vi.spyOn(Buffer.prototype, "toString").mockImplementation(function (this: Buffer, ...range) {
    texts.push(read.apply(this, range));
    return texts.at(-1) ?? "";
  });
  const [key] = decodeSecrets(encodeSecrets([secret("key", "line one\nline two")]));
  // Before the value is read below, or that reading would be recorded as well.
  vi.restoreAllMocks();
  expect(key?.value.toString()).toBe("line one\nline two");
  expect(texts.join()).toContain('"name":"key"');
  expect(texts.join()).not.toContain("line");
});

/**
 * Complete but for the value, so that each case below adds its own defect.
 */
const fields = '"name":"a","scope":"global","projectId":null,"description":""';

test.each([
  ["no JSON", "{"],
  ["another record", '{"secrets":[],"more":1}'],
  ["a secret without its value", `{"secrets":[{${fields}}]}`],
  ["a value that is no text", `{"secrets":[{${fields},"value":0}]}`],
  ["a value without its end", `{"secrets":[{${fields},"value":"a}]}`],
  ["an unknown escape", `{"secrets":[{${fields},"value":"\\x"}]}`],
  ["the same secret twice", `{"secrets":[{${fields},"value":"1"},{${fields},"value":"2"}]}`],
  ["a project for a global secret", `{"secrets":[{${fields.replace("null", '"p"')},"value":""}]}`],
])("refuses %s", (_case, json) => {
  // No message is compared: an unknown escape already fails while values are cut out, with the
  // error of JSON.parse.
  expect(() => decodeSecrets(Buffer.from(json))).toThrow();
});
