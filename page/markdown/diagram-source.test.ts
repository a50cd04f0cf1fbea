/*
 * Checks how a Markdown text is parted at its diagrams, which titles show, which diagrams wait to
 * be asked for, and how file names and error messages are made. `split` writes the segments as
 * short strings, so that the first table can compare whole texts.
 */
import { expect, test } from "vitest";
import {
  diagramFileSlug,
  estimateDiagramNodes,
  friendlyDiagramError,
  splitMarkdownDiagrams,
} from "./diagram-source";

/** Prose as it is, diagrams as `<title|source>`, with "!" where the title shows. */
function split(markdown: string) {
  return splitMarkdownDiagrams(markdown).map((segment) =>
    segment.kind === "prose"
      ? segment.text
      : `<${segment.title}${segment.showChromeTitle ? "!" : ""}|${segment.source}>`,
  );
}

// A block closes only at a fence of the same character, at least as long as its opening and with
// nothing but blanks behind it. Without such a line the rest of the text stays prose. The heading
// rows show that a section number and capitals don't count when a title is compared with the
// heading: "flow" repeats "2. Flow".
test.each([
  ["a text without diagrams", "one\r\ntwo\n", ["one\ntwo\n"]],
  ["an empty text", "", [""]],
  ["prose around a diagram", "a\n```mermaid\nx\ny\n```\nb", ["a", "<Diagram|x\ny>", "b"]],
  ["tildes and capitals", "~~~~ MERMAID \nx\n~~~\n```\n~~~~~ ", ["<Diagram|x\n~~~\n```>"]],
  ["a second word", "```mermaid x\ny\n```", ["```mermaid x\ny\n```"]],
  ["a fence that never closes", "a\n```mermaid\nx\n# b", ["a\n```mermaid\nx\n# b"]],
  ["a closing fence with words", "```mermaid\nx\n``` y", ["```mermaid\nx\n``` y"]],
  ["an indented fence", "    ```mermaid\nx", ["    ```mermaid\nx"]],
  ["a diagram shown as code", "````md\n```mermaid\n```\n````", ["````md\n```mermaid\n```\n````"]],
  [
    "titles from the heading above",
    "# 1.4. Flow #\n```mermaid\nx\n```\n```mermaid\ny\n```",
    ["# 1.4. Flow #", "<Flow #|x>", "<Flow #|y>"].map((each) =>
      each.replace("<Flow", "<1.4. Flow"),
    ),
  ],
  [
    "a title that repeats the heading",
    "## 2. Flow\n```mermaid\naccTitle : flow\n```",
    ["## 2. Flow", "<flow|accTitle : flow>"],
  ],
  [
    "a title of its own",
    "## Flow\n```mermaid\ngantt\n  Title: Plan \n```",
    ["## Flow", "<Plan!|gantt\n  Title: Plan >"],
  ],
])("parts %s", (_case, markdown, pieces) => {
  expect(split(markdown)).toEqual(pieces);
});

// The estimate is the larger of the declaring lines and the links plus one. The sequence has 40
// participants and 250 arrows, so 251 wins.
test.each([
  ["301 nodes", Array.from({ length: 301 }, (_, at) => `n${at}[x]`).join("\n"), 301],
  [
    "a sequence",
    `sequenceDiagram\n${"participant A\n".repeat(40)}${"A->>B: hi\n".repeat(250)}`,
    251,
  ],
  ["nothing", " \n", 0],
])("estimates the size of %s", (_case, source, nodes) => {
  expect(estimateDiagramNodes(source)).toBe(nodes);
  const [segment] = splitMarkdownDiagrams(`\`\`\`mermaid\n${source}\n\`\`\``);
  expect(segment).toMatchObject({ defer: nodes > 300 });
});

// The limit itself is still drawn at once. A line of x holds no link or declaration, so only the
// length decides here.
test("defers a source of more than 200,000 characters", () => {
  const defers = [200_000, 200_001].map(
    (length) => splitMarkdownDiagrams(`~~~mermaid\n${"x".repeat(length)}\n~~~`)[0],
  );
  expect(defers).toMatchObject([{ defer: false }, { defer: true }]);
});

test("names saved drawings and explains failures", () => {
  // Runs of other characters become one dash, and a dash at either end is cut. "é" and "?!" leave
  // nothing, hence the fallback name.
  expect(["The Flow: (v2)", "é", "?!"].map(diagramFileSlug)).toEqual([
    "the-flow-v2",
    "diagram",
    "diagram",
  ]);
  expect(["", "Parse error on LINE 7:", "No diagram"].map(friendlyDiagramError)).toEqual([
    "Check the Mermaid source and try again.",
    "Unexpected Mermaid syntax near line 7.",
    "Check the Mermaid source for incomplete or unsupported syntax.",
  ]);
});

test.each([
  ["a long fence before an odd line end", `${"~".repeat(1_000_000)}\u2028`],
  ["a heading of blanks", `# ${" ".repeat(1_000_000)}a\rb`],
  ["old line ends in a diagram", `\`\`\`mermaid\n${"\r".repeat(1_000_000)}x\n\`\`\``],
  ["a code block of very many lines", `\`\`\`\n${"x\n".repeat(400_000)}`],
])("is not held up by %s", (_case, markdown) => {
  expect(splitMarkdownDiagrams(markdown)).toHaveLength(1);
});
