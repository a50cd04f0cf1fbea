/*
 * Checks how a reference before the caret is found, turned into a catalog query and ranked against
 * the rows.
 */
import { expect, test } from "vitest";
import { composerCatalogQuery, composerToken, rankCompletions } from "./completion-token";

/** The caret stands at "|". */
test.each([
  ["look at @src/a|", { kind: "file", query: "src/a", start: 8 }],
  ['@"my fi|', undefined],
  ['@"src|', { kind: "file", query: "src", start: 0 }],
  ["use $| now", { kind: "vault", query: "", start: 4 }],
  ["a\n#db|\nb", { kind: "connection", query: "db", start: 2 }],
  ["/ref|", { kind: "skill", query: "ref", start: 0 }],
  ["/ref|actor", undefined],
  ["me@home|", undefined],
  ["no|", undefined],
])("finds what is being completed in %s", (marked, token) => {
  // Taking out the bar leaves all before it in place, so its index is the caret. In the "#db" case
  // that is 5, and 5 - 2 - 1 gives start 2.
  expect(composerToken(marked.replace("|", ""), marked.indexOf("|"))).toEqual(token);
});

test("asks for everything by the name of the kind", () => {
  const queries = [
    composerCatalogQuery({ kind: "file", query: "Mentions" }),
    composerCatalogQuery({ kind: "skill", query: "skills" }),
    composerCatalogQuery({ kind: "vault", query: "secrets" }),
  ];
  // The vault has no catalog word, so "secrets" stays an ordinary query.
  expect(queries).toEqual(["", "", "secrets"]);
});

test("ranks names before folders, and short names before long ones", () => {
  const row = (label: string, insert = label) => ({ label, detail: "", insert });
  // "x.ts" matches only through its insert text, and "y" not at all, yet it is kept, in last
  // place.
  const rows = [row("x.ts", "read/x.ts"), row("README.md"), row("readers"), row("read"), row("y")];
  expect(rankCompletions(rows, "read").map(({ label }) => label)).toEqual([
    "read",
    "readers",
    "README.md",
    "x.ts",
    "y",
  ]);
});
