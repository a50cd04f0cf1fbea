// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { renderDiagramMarkdown } from "./diagram-markdown";
import { createGrowingMarkdown } from "./growing-markdown";

/**
 * Chosen to disturb each other when joined at random: links whose targets may come later, earlier
 * or not at all, a fence that holds a heading, and a name that matches only when case and repeated
 * spaces are ignored.
 */
const BLOCKS = [
  "A paragraph with `code`\nin two lines",
  "# A heading",
  "- one\n- two\n\n  still two\n- three",
  "3. three\n\n4. four",
  "| a | b |\n|---|---|\n| 1 | 2 |\nno row",
  "```ts\nconst a = 1;\n\n# no heading\n```",
  "~~~\nnever closed by ```\n~~~",
  "    indented\n\n    code",
  "> quote\n> - list",
  "Title\n===",
  "see [docs][1] and <b>raw</b>",
  "[1]: https://example.com/docs",
  "[Über  uns]: https://example.com/us",
  "> see [über uns]",
  "```mermaid\nflowchart TD\nA-->B\n```",
  "***",
];

const pick = <T>(from: readonly T[]) => from[Math.floor(Math.random() * from.length)] as T;

/**
 * Feeds the steps to a single host and returns its HTML without the traces of how the text
 * arrived, so that two ways of arriving can be compared.
 */
function shown(steps: readonly string[]) {
  const host = document.createElement("div");
  const growing = createGrowingMarkdown(host);
  for (const text of steps) {
    growing.update(text);
    // Each call draws one piece and answers whether to go on, so the loop needs no body.
    while (growing.step());
    // The agent falls silent for a moment.
    if (Math.random() < 0.2) growing.finish();
  }
  growing.finish();
  // How the text is parted follows from how it came, and shows nowhere.
  for (const part of host.querySelectorAll(":scope > .diagram-prose")) {
    // Puts the contents of each prose part in its place, so the borders between parts vanish.
    part.replaceWith(...part.childNodes);
  }
  // A long list goes on as further ones, and so do its numbers.
  for (const more of host.querySelectorAll<HTMLOListElement>("ol.markdown-run")) {
    const list = more.previousElementSibling as HTMLOListElement;
    // A list from 7 with 100 items must go on at 107, and after joining those, the next at 207. A
    // run with any other number is left standing, so the comparison shows it.
    if (more.start !== list.start + list.childElementCount) continue;
    list.append(...more.children);
    more.remove();
  }
  return host.innerHTML.replace(/>\s+</g, "><");
}

test("a text that comes line by line ends up as if it had come at once", () => {
  for (let round = 0; round < 100; round += 1) {
    const text = `${Array.from({ length: 8 }, () => pick(BLOCKS)).join(pick(["\n\n", "\n"]))}\n`;
    // Splitting behind the line end keeps it with its line, so the joined slices are true
    // beginnings of the text.
    const lines = text.split(/(?<=\n)/);
    const steps = lines.map((_line, index) => lines.slice(0, index + 1).join(""));
    // Drops about half of the beginnings, which makes the text jump by several lines at times. The
    // last one, the whole text, is always kept.
    const some = steps.filter((_step, index) => index === steps.length - 1 || Math.random() < 0.5);
    // The text is passed as the message, since a random case could not be found again without it.
    expect(shown(some), text).toBe(shown([text]));
  }
});

test.each([
  ["items", "7. one\n", (at: number) => `${at}. item [x][1]\n\n     more of it\n`],
  ["rows", "| a | b |\n|:-:|---|\n", (at: number) => `| ${at} | [x][1] |\n`],
  ["lines of code", "```js\n", (at: number) => `const x${at} = "<b>";\n\n`],
  ["lines", "", (at: number) => `Line *${at}* of a [paragraph][1].\n`],
])("keeps %s together when there are very many of them", (_kind, opening, row) => {
  // Counting starts at 8 because the list opens with item 7.
  const rows = Array.from({ length: 700 }, (_row, at) => row(at + 8));
  const closing = opening.startsWith("`") ? "```\n" : "";
  const text = `Before\n\n${opening}${rows.join("")}${closing}\nAfter\n\n[1]: https://example.com/`;
  // Keeps the beginnings at 0, 97, 194 and so on up to 679. None of them has the definition of
  // [1], so the links in finished rows must be made good at the end.
  const steps = rows.flatMap((_row, at) =>
    at % 97 ? [] : `Before\n\n${opening}${rows.slice(0, at).join("")}`,
  );
  const host = document.createElement("div");
  renderDiagramMarkdown(host, text);
  const isCode = opening.startsWith("`");
  const plain = (html: string) => {
    // Spans go because runs of lines are wrapped in them. In code, only space between tags may be
    // dropped, as space within a line counts.
    const text = html.replace(/<\/?span[^>]*>/g, "");
    return isCode ? text.replace(/>\s+</g, "><") : text.replace(/\s/g, "");
  };
  const [grown, whole] = [shown([...steps, text]), host.innerHTML].map(plain);
  // Only where they part: both are very long.
  const at = [...(grown ?? "")].findIndex((letter, index) => letter !== whole?.[index]);
  // When no letter differs the index is −1 and both slices are empty, so this passes.
  expect(grown?.slice(at, at + 200)).toBe(whole?.slice(at, at + 200));
  // Catches what the slices cannot: a grown text that merely stops too early.
  expect(grown?.length).toBe(whole?.length);
});

test("draws a long diagram from all of its source when that has come", () => {
  const host = document.createElement("div");
  const growing = createGrowingMarkdown(host);
  // Makes a text of over 6000 characters, well past the 3 × 1024 at which other fences are drawn
  // in pieces.
  const source = Array.from({ length: 400 }, (_line, at) => `  A${at} --> B${at}`).join("\n");
  const text = `# Flow\n\n\`\`\`mermaid\nflowchart TD\n${source}\n\`\`\`\n`;
  for (let end = 0; end < text.length; end += 500) {
    growing.update(text.slice(0, end));
    while (growing.step());
    // An unfinished source must not be drawn, however long it is.
    expect(host.querySelector(".diagram-host")).toBeNull();
  }
  growing.update(text);
  growing.finish();
  expect(host.querySelectorAll(".diagram-host")).toHaveLength(1);
  expect(host.querySelector("pre")).toBeNull();
});

test("copies the code that a button stands beside, also when a list has grown around it", () => {
  const host = document.createElement("div");
  const copied: string[] = [];
  const copyCode = async (code: string) => {
    copied.push(code);
    return "copied" as const;
  };
  const growing = createGrowingMarkdown(host, { copyCode });
  // Two fences in one item, so that a button tied to the wrong block would copy the other's code.
  const item = "- Run\n  ```sh\n  one\n  ```\n  ```json\n  two\n  ```\n";
  for (const text of [item, `${item}\n- next\n`]) {
    growing.update(text);
    while (growing.step());
  }
  for (const button of host.querySelectorAll("button")) button.click();
  expect(copied).toEqual(["one", "two"]);
});

test("keeps what is drawn and draws only what is new", () => {
  const host = document.createElement("div");
  const drawn: (string | null)[] = [];
  const growing = createGrowingMarkdown(host, {
    onDrawn: (part) => drawn.push(part.textContent?.trim() ?? null),
  });
  const show = (text: string) => {
    growing.update(text);
    while (growing.step());
  };
  show("one\n\n- two\n");
  const [one, item] = [host.querySelector("p"), host.querySelector("li")];
  show("one\n\n- two\n- three\n");
  // Compares the elements themselves: equal content in a new element would fail.
  expect(host.querySelector("p")).toBe(one);
  expect(host.querySelector("li")).toBe(item);
  // The list is the last block and may still grow, so it has not been told yet.
  expect(drawn).toEqual(["one"]);
  growing.finish();
  growing.finish();
  // The second finish adds nothing, and the list is told once, as a whole.
  expect(drawn).toEqual(["one", "two\nthree"]);
  // Does not continue the former text, so everything drawn before has to go.
  show("another text");
  expect(host.textContent?.trim()).toBe("another text");
  const linked = "See [a]\n\n[a]: https://example.com/a\n\n";
  show(linked);
  growing.finish();
  expect(drawn).toContain("See a");
  // Empties the very array that the hook writes to.
  drawn.length = 0;
  show(`${linked}[b]: https://example.com/b\n\nend`);
  growing.finish();
  // "See a" is not told again, since the newly named b does not occur in it. Parts without visible
  // text, such as bare definitions, are left out.
  expect(drawn.filter(Boolean)).toEqual(["end"]);
});
