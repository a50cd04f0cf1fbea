// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createGrowingMarkdown } from "./growing-markdown";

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
  "```mermaid\nflowchart TD\nA-->B\n```",
  "***",
];

const pick = <T>(from: readonly T[]) => from[Math.floor(Math.random() * from.length)] as T;

function shown(steps: readonly string[]) {
  const host = document.createElement("div");
  const growing = createGrowingMarkdown(host);
  for (const text of steps) {
    growing.update(text);
    while (growing.step());
  }
  growing.finish();
  // How the text is parted follows from how it came, and shows nowhere.
  for (const part of host.querySelectorAll(":scope > .diagram-prose")) {
    part.replaceWith(...part.childNodes);
  }
  return host.innerHTML.replace(/>\s+</g, "><");
}

test("a text that comes line by line ends up as if it had come at once", () => {
  for (let round = 0; round < 200; round += 1) {
    const text = `${Array.from({ length: 8 }, () => pick(BLOCKS)).join(pick(["\n\n", "\n"]))}\n`;
    const lines = text.split(/(?<=\n)/);
    const steps = lines.map((_line, index) => lines.slice(0, index + 1).join(""));
    const some = steps.filter((_step, index) => index === steps.length - 1 || Math.random() < 0.5);
    expect(shown(some), text).toBe(shown([text]));
  }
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
  expect(host.querySelector("p")).toBe(one);
  expect(host.querySelector("li")).toBe(item);
  expect(drawn).toEqual(["one"]);
  growing.finish();
  growing.finish();
  expect(drawn).toEqual(["one", "two\nthree"]);
  show("another text");
  expect(host.textContent?.trim()).toBe("another text");
});
