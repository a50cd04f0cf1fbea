import { expect, test } from "vitest";
import { readBlocks } from "./markdown-blocks";

test("finds where blocks and last items begin, also behind a table that ends without a blank line", () => {
  const text = "\npara\n- one\n- two\n  more\n\n| a |\n|---|\n| 1 |\nprose\n```\n- code\n```\n";
  const at = (words: string) => text.indexOf(words);
  expect(readBlocks(text).map(({ start, lastItem }) => [start, lastItem])).toEqual([
    [at("para"), at("para")],
    [at("- one"), at("- two")],
    [at("| a"), at("| a")],
    [at("prose"), at("prose")],
    [at("```"), at("```")],
  ]);
});
