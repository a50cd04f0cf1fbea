/*
 * Starts the whole app on a temporary home folder that holds one project, opens that project's
 * Markdown file and looks at its rendered preview. The text of the guide and the checks belong
 * together, because each trap in the text has its counterpart among the assertions. The project
 * list and the files have to be on disk before the app starts.
 */
import { cpSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApp } from "./app";
import { temporaryFolder } from "./temporary-folder";

/**
 * The script and the `onerror` handler would both change the window title to "run", which is how
 * the test would notice that one of them ran.
 */
const GUIDE = `# Guide

A [link][other], a <script>document.title = "run"</script> <img src=x onerror="document.title='run'">
and pictures: ![Logo](docs/logo.png "The logo") ![Outside](../outside.png)

\`\`\`mermaid
flowchart LR
  A[One] --> B[Two]
\`\`\`

Signs: &copy; &semi; &lt;b&gt; &NotEqualTilde; &notit; &nothing;

[other]: docs/other.md
`;

test("a Markdown file is shown with its project's pictures, and nothing in it runs", async () => {
  const home = temporaryFolder();
  const project = join(home, "project");
  mkdirSync(join(project, "docs"), { recursive: true });
  mkdirSync(join(home, "Vantor Dev"));
  const icon = join(import.meta.dirname, "../page/assets/icon.png");
  // The outside picture really exists, at `../outside.png` as seen from the project, so it is its
  // place that makes it unavailable and not a missing file.
  for (const copy of [join(project, "docs/logo.png"), join(home, "outside.png")])
    cpSync(icon, copy);
  writeFileSync(join(project, "guide.md"), GUIDE);
  writeFileSync(join(project, "docs/other.md"), "# Other\n");
  const root = { id: "00000000-0000-4000-8000-00000000000a", path: project, visible: true };
  writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots: [root] }));

  const { page, stop } = await startApp({ home });
  const preview = page.locator("#editor-preview");
  await page.locator("#tree").getByText("guide.md").dblclick();
  await page.getByRole("tab", { name: /guide\.md/ }).waitFor();
  await page.locator("#markdown-toggle").click();
  await preview.getByAltText("Logo").waitFor();
  await expect.poll(() => preview.getByText("Image unavailable").count()).toBe(1);
  await preview.locator(".diagram-host svg, .diagram-host canvas").first().waitFor();
  await expect.poll(() => page.title()).toBe("Vantor");
  // `&NotEqualTilde;` stands for two code points. HTML itself would read `&notit;` as "¬it;",
  // since `&not` needs no semicolon there, but Markdown leaves unknown names as they are written.
  await preview.getByText("Signs: © ; <b> ≂̸ &notit; &nothing;", { exact: true }).waitFor();

  // Styles count only where Vantor itself has put them.
  const node = preview.locator(".diagram-host .node rect").first();
  // An SVG shape without a style is filled with black, so another colour shows that the diagram's
  // own styles are in force.
  const colorOf = (element: Element) => getComputedStyle(element).fill;
  const color = await node.evaluate(colorOf);
  expect(color).not.toBe("rgb(0, 0, 0)");
  await page.evaluate(() => {
    const style = document.createElement("style");
    style.textContent = "rect { fill: red !important }";
    // The rule is `!important`, so it would turn the boxes red if the page accepted a style
    // element that was added this way.
    document.head.append(style);
  });
  expect(await node.evaluate(colorOf)).toBe(color);

  await preview.getByRole("link", { name: "link" }).click();
  await page.getByRole("tab", { name: /other\.md/ }).waitFor();
  // The link has opened a tab in the editor, and the window itself has not navigated away.
  expect(page.url()).toBe("https://vantor.internal/");
  await stop();
});
