import { Text } from "@codemirror/state";
import { expect, test } from "vitest";
import { lineChanges } from "./line-changes";

const textOf = (lines: readonly string[]) => Text.of([...lines]);
const random = (below: number) => Math.floor(Math.random() * below);

test("a line is found again when others come and go around it", () => {
  const lines = Array.from({ length: 60 }, (_, index) => `line ${index}`);
  const before = textOf(lines);
  const after = textOf([
    "one more",
    "and another",
    ...lines.slice(0, 10),
    "line 10, changed",
    ...lines.slice(15, 40),
    "",
    "}",
    ...lines.slice(40, 59),
  ]);
  const place = lineChanges(before, after).mapPos(before.line(31).from + 3);
  expect(after.lineAt(place).text).toBe("line 30");
  expect(place).toBe(after.lineAt(place).from + 3);
});

test("leads from any text to any other", () => {
  for (let round = 0; round < 2000; round += 1) {
    const some = () =>
      Array.from({ length: 1 + random(8) }, () => ["", "}", "a", "b", "c"][random(5)] ?? "");
    const [before, after] = [textOf(some()), textOf(some())];
    const made = lineChanges(before, after).apply(before);
    expect(made.toJSON(), JSON.stringify([before, after])).toEqual(after.toJSON());
  }
});
