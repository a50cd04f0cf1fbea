import { expect, test } from "vitest";
import { outlineFromText } from "./text-outline";

const outline = (path: string, text: string) =>
  outlineFromText(path, text).map(
    ({ name, kind, line, level }) => `${line}:${level} ${kind} ${name}`,
  );

test.each([
  [
    "notes.MD",
    "# One\n\n## Two \n#Three\n#\n####### Seven\n###### Six",
    ["1:0 heading One", "3:1 heading Two", "7:5 heading Six"],
  ],
  [
    "a.py",
    "class Shop(Base):\n    async def open(self):\r\n\tdef close():\nclass Bare:\nx = f(1)",
    ["1:0 class Shop", "2:1 function open", "3:1 function close", "4:0 class Bare"],
  ],
  [
    "a.ts",
    "export class Shop extends Base {\n  open(door) {\n  private close(): void {",
    ["1:0 type Shop extends Base", "3:0 function close"],
  ],
  [
    "a.ts",
    "export default function run() {}\nasync function walk() {}\nexport type Id = string;",
    ["1:0 function run", "2:0 function walk", "3:0 type Id"],
  ],
  ["a.cs", "public record Point(int X, int Y);", ["1:0 type Point", "1:0 function Point"]],
  [
    "a.js",
    "start();\nconst x = load();\n} else if (x) {\n} catch (e) {\nsubclass = 1",
    ["2:0 function load"],
  ],
])("the outline of %s", (path, text, expected) => {
  expect(outline(`src/${path}`, text)).toEqual(expected);
});

test("long files and long names are cut", () => {
  const items = outlineFromText("a.js", `function ${"x".repeat(200)}() {}\n`.repeat(1000));
  expect(items).toHaveLength(400);
  expect(items[0]?.name).toHaveLength(120);
});
