/*
 * Places each sample line between two plain assignments, so a case shows what the line yields and
 * that a rejected line leaves its neighbours intact.
 */
import { expect, test } from "vitest";
import { parseEnv } from "./env-file";

test.each([
  ["export FOO=bar", "bar"],
  [" FOO = bar # note", "bar"],
  ["FOO=a#b", "a#b"],
  ["FOO='a \\n b'", "a \\n b"],
  ['FOO="x\\ny\\t\\"z\\""', 'x\ny\t"z"'],
  ['FOO="a #b" # note', "a #b"],
  ["FOO='it", "'it"],
  ["FOO=", ""],
  ["FOO=a=b", "a=b"],
  ["# FOO=bar", undefined],
  ["1FOO=bar", undefined],
  ["FOO.BAR=bar", undefined],
  ["=bar", undefined],
  ["export =bar", undefined],
  ["FOO", undefined],
])("reads %j", (line, value) => {
  const pairs = value === undefined ? [] : [{ name: "FOO", value }];
  // The text starts with a byte order mark and mixes CRLF with a lone CR, so both must end a line.
  expect(parseEnv(`\ufeffA=1\r\n${line}\rB=2`)).toEqual([
    { name: "A", value: "1" },
    ...pairs,
    { name: "B", value: "2" },
  ]);
});
