/*
 * Checks the outline on short texts in several languages. The first table compares line, level,
 * kind and name; the second compares only lines and names, in texts where definitions stand among
 * calls, comments and imports that must yield nothing. The last test goes beyond the limits on
 * items and name length.
 */
import { expect, test } from "vitest";
import { outlineFromText } from "./text-outline";

const outline = (path: string, text: string) =>
  outlineFromText(path, text).map(
    ({ name, kind, line, level }) => `${line}:${level} ${kind} ${name}`,
  );

// Levels come from the marks in Markdown, where six give 5, and elsewhere from the indentation in
// steps of four: a tab gives 1, but the two blanks before `open(door)` give 0. "#Three", a lone
// "#" and seven marks are no headings. One line may yield two items, as the C# record does.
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
    ["1:0 type Shop extends Base", "2:0 function open", "3:0 function close"],
  ],
  [
    "a.ts",
    "export default function run() {}\nasync function walk() {}\nexport type Id = string;",
    ["1:0 function run", "2:0 function walk", "3:0 type Id"],
  ],
  ["a.cs", "public record Point(int X, int Y);", ["1:0 type Point", "1:0 function Point"]],
  [
    "a.js",
    "start();\nconst x = load();\n} else if (x) {\n} catch (e) {\nsubclass = 1\nit('runs', () => {",
    [],
  ],
])("the outline of %s", (path, text, expected) => {
  // The folder in front shows that the reader is chosen by the file's name at the end of the path.
  expect(outline(`src/${path}`, text)).toEqual(expected);
});

/** Each definition's name stands between angle quotes. */
test.each([
  [
    "a.ts",
    `import { type Shop, open } from "./shop";
import {
  type Door,
} from "./door";
// function closed() { of a type that nobody knows
/* An old one:
   close() {
*/
const shop = require("./shop");
export const handler = wrap(async (request) => {
  await shop.open({ door: 1 });
  return open(request, {
  throw new Error("No type fits");
  void close();
export class «Till» {
  «constructor»(readonly coins: number) {
  #«count»() {
  *«each»() {
  get «size»(): number {
  private async «pay»(
  static «from»({ coins }: {
export declare function «sell»(door: Door): void;
type «Id» = string; // the class of the thing
export /* so far */ class «Bell» {
let size = 1; // the type of the thing
let sizes = 1; /** the type of the thing */
let door = 1; // as the function open() has it
function* «doors»() {`,
  ],
  [
    "shop.cpp",
    `#include <door.h>
#define «OPEN»(door) door.open()
static std::vector<Door *> «doors»(int count,
int «main»()
Shop::«Shop»(int size)
int Shop::«size»() const {
bool «isOpen»(void);
  Shop::open(door);
  int size = shop.size();
  return size(door);
  std::cout << name(door), price(door);`,
  ],
  [
    "Shop.java",
    "  public «Shop»(int size) {\n  String «name»();\n  new Door(size) {\n  open(door);",
  ],
  ["shop.kt", "fun <T> Door.«open»(by: T) = by\nwithLock(door) {\nval size = measure(door) { 1 }"],
  ["shop.go", "func «open»(door Door) error {\n\tif isOpen(door) {\n\tdoor.Close()"],
  [
    "shop.rb",
    "def «open»(door)\n  puts door.name(1)\n  door.each(2) {\n  size = 1 # the type of the thing",
  ],
  ["shop.sql", "CREATE FUNCTION «open»(int)\nCREATE TABLE «doors» (\nSELECT count(*) FROM doors;"],
  ["shop.css", "a { width: calc(1px + 2px); }\n@media (width > 1px) {\na:not(.b) {"],
])("definitions in %s, and no calls", (path, marked) => {
  // The expected list is read from the marked text itself: a line with quotes gives its number and
  // name, so the Go text gives "1 open", and a line without them gives nothing. A call that is
  // taken for a definition therefore fails the test as an extra entry.
  const expected = marked.split("\n").flatMap((line, index) => {
    // The pattern is greedy and runs to the last closing quote, so a line can mark only one name.
    const [, name] = /«(.+)»/.exec(line) ?? [];
    return name === undefined ? [] : [`${index + 1} ${name}`];
  });
  // The quotes go before the text is read; no line is added or removed, so the numbers still fit.
  const items = outlineFromText(path, marked.replace(/[«»]/g, ""));
  expect(items.map(({ line, name }) => `${line} ${name}`)).toEqual(expected);
});

test("long files and long names are cut", () => {
  // 1000 definitions with names of 200 characters exceed both limits, 400 items and 120
  // characters.
  const items = outlineFromText("a.js", `function ${"x".repeat(200)}() {}\n`.repeat(1000));
  expect(items).toHaveLength(400);
  expect(items[0]?.name).toHaveLength(120);
});
