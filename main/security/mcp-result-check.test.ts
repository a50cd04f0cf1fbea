/*
 * Feeds made-up tool results to classifyMcpResult and checks which rules fire, and at which path.
 * A string in the table goes in raw and takes the plain-text way, where each find is at "$"; other
 * values are written as JSON and walked member by member. The later tests pin which addresses
 * pass, how many values are looked at and what one long name may cost.
 */
import { expect, test } from "vitest";
import { signedToken as jwt, randomText as random } from "../../test/made-up-secrets";
import { processorTime } from "../../test/processor-time";
import { classifyMcpResult } from "./mcp-result-check";

/**
 * The outermost array is at depth 0, and the walk stops at 17, the first depth above the limit of
 * 16: hence "[0]" 17 times for nested(20).
 */
function nested(depth: number): unknown {
  return depth === 0 ? [] : [nested(depth - 1)];
}

const SECRET_NAME = ["content.high_entropy $.<field>", "content.provider_credential $.<field>"];

test.each<[string, unknown, string[]]>([
  ["a token in text", `login\nBearer ${jwt}`, ["content.jwt $"]],
  ["a value below its label", "Password\nXy7abcdefg", ["content.labelled_credential $"]],
  ["the same on one line", "Password\\nXy7abcdefg", ["content.labelled_credential $"]],
  ["a pair", "psql (staging): alice / s3cretw0rd", ["content.labelled_credential $"]],
  ["a date below a label", "Token\n2026-10-01T10:00:00Z", []],
  ["a word below a heading", "Account\nSettings", []],
  ["a version below a key", "key\nv12.20.3-beta.1", []],
  ["a local address", `open "http://localhost:3000/${random}x/y.html"`, ["content.high_entropy $"]],
  ["a random member", { items: [{ token: random }] }, ["content.high_entropy $.items[0].token"]],
  ["a mark of the next page", { pageInfo: { endCursor: random }, next_cursor: random }, []],
  ["a key among page marks", { cursor: `sk-${random}` }, ["content.provider_credential $.cursor"]],
  ["a sentence with one", { text: `see ${random}` }, []],
  ["a member named password", { password: "Ab3defgh" }, []],
  ["a label within a member", { note: "secret\nAb3defgh" }, ["content.labelled_credential $.note"]],
  ["an assignment in a file", { text: `a\nsecret="${random}"` }, ["content.named_secret $.text"]],
  ["a name that is a secret", { [`sk-${random}`]: { uses: 3 } }, SECRET_NAME],
  ["arrays nested too deeply", nested(20), [`content.structure_limit $${"[0]".repeat(17)}`]],
  ["plain values", 42, []],
])("%s", (_case, result, expected) => {
  const text = typeof result === "string" ? result : JSON.stringify(result);
  const { protected: isProtected, diagnostics } = classifyMcpResult(text);
  expect(diagnostics.map(({ ruleId, fieldPath }) => `${ruleId} ${fieldPath}`).sort()).toEqual(
    expected,
  );
  expect(isProtected).toBe(expected.length > 0);
});

test("an address with gaps is no credential, the same without gaps may be one", () => {
  // Joined by slashes the pieces look random, one by one they don't, and only an address with a
  // gap or on this machine is excused for that.
  const pieces = ["Ab1Cd2Ef3", "Gh4Ij5Kl6", "Mn7Op8Qr9", "St0Uv1Wx2"].join("/");
  const result = (host: string) => classifyMcpResult(`curl "https://${host}/${pieces}"`).protected;
  expect([result("<host>"), result("localhost:80"), result("files.host.net")]).toEqual([
    false,
    false,
    true,
  ]);
});

test("tells the shape of a value, and looks at 2048 values at most", () => {
  const [found] = classifyMcpResult(JSON.stringify(random)).diagnostics;
  // 34 characters that all differ give log2(34), about 5.09, which is rounded to 5.1.
  expect(found).toMatchObject({
    valueType: "string",
    shape: { length: 34, charset: "alphanumeric", upper: true, symbol: false, entropy: 5.1 },
  });
  // The array itself is the first value, so elements 0 to 2046 fill the 2048 and element 2047 is
  // the first over the limit. Later ones add a diagnostic each until there are 32.
  const { diagnostics } = classifyMcpResult(JSON.stringify(Array(3000).fill(7)));
  expect(diagnostics).toHaveLength(32);
  expect(diagnostics[0]).toMatchObject({ fieldPath: "$[2047]", valueType: "number" });
});

test("reads a long name once, however many values it has", () => {
  // One object, one array and 2000 elements make 2002 values, below the limit, so nothing may
  // fire. The paths hold "<field>" in place of the 240,000 characters.
  const result = JSON.stringify({ ["a b".repeat(80_000)]: Array(2000).fill("a") });
  const spent = processorTime();
  expect(classifyMcpResult(result).protected).toBe(false);
  expect(spent()).toBeLessThan(5000);
});
