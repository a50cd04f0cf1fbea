import { describe, expect, test } from "vitest";
import {
  cloudKeyId as awsId,
  signedToken as jwt,
  liveValue as live,
  privateKeyHeader as pem,
  apiToken as provider,
  randomText as random,
} from "../../test/made-up-secrets";
import { processorTime } from "../../test/processor-time";
import { classifyFileFindings } from "./secret-detectors";
import { stableHash } from "./stable-hash";

const hash = "0a1b2c3d4e5f60718293a4b5c6d7e8f901234567";

function rules(text: string) {
  return classifyFileFindings(text).map(({ detector_id }) => detector_id.replace("content.", ""));
}

describe("finds", () => {
  test.each([
    ["an API token", `call(${provider})`, "provider_credential"],
    ["a secret key of an AI service", `use sk-${"proj"}-${random}`, "provider_credential"],
    ["a private key", pem("OPENSSH "), "private_key_pem"],
    ["a cloud key id", `id ${awsId}`, "cloud_access_key"],
    [
      "a cloud secret",
      `AWS_SECRET_ACCESS_KEY = '${`${random}/+x9Qp`.slice(0, 40)}'`,
      "aws_secret_access_key high_entropy named_secret",
    ],
    ["a login in a URL", `DB=${"postgres"}://shop:pw@db/shop?a=b`, "connection_string"],
    [
      "a login with a year in its password",
      `${"mysql"}://root:2024#winter@db`,
      "connection_string",
    ],
    ["a password with brackets", `${"password"}: Coffee(2019)$`, "named_secret"],
    ["a password with brackets in quotes", `{ ${"password"}: "Coffee[2019]!" }`, "named_secret"],
    ["a live value behind a label", `API_KEY=${live}`, "named_secret"],
    ["a value in YAML", `  client-secret: "${live}"`, "named_secret"],
    ["a value that a declaration assigns", `apiKey := "${live}"`, "named_secret"],
    [
      "a short token in a header",
      `-H "Authorization: Bearer ${"a1b2c3d4"}e5f6a7b8"`,
      "high_entropy",
    ],
    ["a signed token", `Authorization: Bearer ${jwt}`, "jwt"],
    ["a random text in quotes", `send("${random}")`, "high_entropy"],
    ["a random text within quoted words", `"Bearer ${random} was refused"`, "high_entropy"],
    [
      "a token that an apostrophe before it hides",
      `don't log the example "${random}"`,
      "high_entropy",
    ],
    [
      "slashes written with a backslash",
      `"${random.replace("v", "\\/")}${random.replace("p", "\\/")}"`,
      "high_entropy",
    ],
  ])("%s", (_case, text, expected) => {
    expect(rules(text).sort().join(" ")).toBe(expected);
  });
});

describe("stays silent on", () => {
  test.each([
    ["a placeholder", "API_KEY=YOUR_API_KEY_HERE"],
    ["an example URL", "postgres://user:pass@db.example.com/shop"],
    ["a URL without a password", "https://user@host/a:b@c"],
    ["an encrypted private key", pem("ENCRYPTED ")],
    ["a password of two kinds of characters", "password=abcdef123456"],
    ["a record id", `"123e4567-e89b-42d3-a456-426614174000"`],
    ["a commit id", `token = "${hash}"`],
    ["a package's checksum", `"integrity": "sha512-${random}${random}=="`],
    ["an error message", `"Could not read 3 of the Files in the current Folder, try again"`],
    ["a long name", `"http2.constants.NGHTTP2_DEFAULT_WEIGHT_of_the_session"`],
    ["a link to a commit", `"https://github.com/Org/Repo1/blob/${random}/file.ts"`],
    ["a link to a page", `"https://www.notion.so/acme/Road-Map-Q4-${hash.slice(0, 32)}"`],
    ["a link to a page of code", `"https://bitbucket.org/Acme/Shop2/commits/${hash.slice(0, 40)}"`],
    ["a call", "const password = entry.getPassword()"],
    ["a chain of names", "configuration.authentication.currentTokenProvider"],
    ["a rule for passwords", "password: z.string().min(8).max(64)"],
    ["a made token", "token = str(uuid.uuid4())"],
    ["an item", "this.token = tokens[0].type"],
    ["an item's part that is surely there", "this.token = tokens[0].Type!"],
    ["the beginning of an expression", "password = Coffee(2019)$ + rest"],
    ["a login from a template's gaps", `${"mysql"}://root:\${PASSWORD}@db`],
    ["a typed argument", "(privateKey: Uint8Array): void"],
    ["a badge", "badge.svg?token=a1B2c3D4e5)](https://codecov.io/gh/Org/repo)"],
    ["the place of a key", "private_key = ~/.ssh/id_ed25519"],
    ["a login from variables", `\`${"postgres"}://\${user}:\${password}@\${host}/shop\``],
    ["a login from a shell's variables", "https://oauth2:$GITHUB_TOKEN@github.com/org/repo"],
    ["a port", "http://localhost:5173/@vite/client"],
    ["a document type", `"http://www.apple.com/DTDs/PropertyList-1.0.dtd"`],
    ["a small picture", `"data:image/png;base64,${random}${random}"`],
    ["a constant", `"NGHTTP2_SESSION_ASN1_Old_Data_List_Object"`],
    ["a text with a NUL", `\0 ${provider}`],
  ])("%s", (_case, text) => {
    expect(rules(text)).toEqual([]);
  });
});

test.each([
  ["both secrets of a line", `a ${provider} b ${awsId} c`, "a •••••••• b •••••••• c"],
  [
    "what stands behind a label",
    `key: API_KEY="${live};rest,of-it" # x`,
    `key: API_KEY="••••••••" # x`,
  ],
  ["a whole key on one line", `KEY="${pem()}\\nMIIEvQIBADAN\\n"`, `KEY="••••••••`],
  ["a secret that is found twice", `token="${random}"`, `token="••••••••"`],
  [
    "a secret where no rule finds it",
    `login -p${live} PASSWORD=${live}`,
    "login -p•••••••• PASSWORD=••••••••",
  ],
  ["nothing behind the 180th character", `${"x ".repeat(100)}${provider}`, "x ".repeat(90)],
])("the preview hides %s", (_case, line, preview) => {
  const findings = classifyFileFindings(`first\r\n${line}\r\nlast`);
  expect(new Set(findings.map(({ redacted_preview }) => redacted_preview))).toEqual(
    new Set([preview]),
  );
  expect(findings[0]?.line).toBe(2);
});

test("stops at 128 findings", () => {
  const findings = classifyFileFindings(`${provider}\n`.repeat(200));
  expect(findings.map(({ line }) => line)).toEqual(Array.from({ length: 128 }, (_, i) => i + 1));
});

// Each of these took a pattern that is written without care several seconds.
test.each([
  ["letters", "a".repeat(64 * 1024)],
  ["letters that begin like a token", "ey".repeat(32 * 1024)],
  ["short runs with dots", "eyabcdefgh.".repeat(24 * 1024)],
  ["logins without a host", "http://a:b".repeat(26 * 1024)],
  ["logins with a host at the very end", `${"http://a:b".repeat(26 * 1024)}@`],
  ["ports with a host at the very end", `${"http://a:1/".repeat(23 * 1024)}@b`],
  ["quotes", `"'\``.repeat(80 * 1024)],
  ["labels", "password=Ab1;".repeat(20 * 1024)],
  ["a long value", `password=${"abcd".repeat(64 * 1024)}`],
  ["live values", `password=${live};`.repeat(8 * 1024)],
  [
    "live values that all differ",
    Array.from({ length: 8 * 1024 }, (_, number) => `password=${live}${number};`).join(""),
  ],
  ["label and blanks", `password${" ".repeat(256 * 1024)}`],
])("reads a long line of %s in a moment", (_case, line) => {
  const spent = processorTime();
  classifyFileFindings(line);
  expect(spent()).toBeLessThan(1000);
});

test("hashes every UTF-16 unit whole", () => {
  expect(stableHash("")).toBe("cbf29ce484222325");
  expect(stableHash("abc")).toBe("e71fa2190541574b");
  let expected = 0xcbf29ce484222325n;
  const text = `${random}\u00ff\u0100\uffff😀`.repeat(20);
  for (const unit of text.split("")) {
    expected = BigInt.asUintN(64, (expected ^ BigInt(unit.charCodeAt(0))) * 0x100000001b3n);
  }
  expect(stableHash(text)).toBe(expected.toString(16).padStart(16, "0"));
});
