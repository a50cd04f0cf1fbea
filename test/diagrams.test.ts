/*
 * Draws Mermaid sources in a browser page and checks the drawing, the controls around it and what
 * it reports back. The script in SHOW runs in that page and leaves two globals there: one builds a
 * fresh diagram view, the other gathers the view's callbacks. openDiagrams opens a stage with this
 * script and wraps both globals for the tests, so a test calls it first, draws, and then looks at
 * the page. Reading the gathered callbacks empties them, so each check sees just what happened
 * since the last one.
 */
import { readFile } from "node:fs/promises";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { openStage } from "./stage";

/**
 * The options in more are spread last, so a test can override any default, as with defer: true.
 * replaceChildren drops the view before, so selectors such as .diagram-canvas meet the newest one
 * alone.
 */
const SHOW = `
  import { createDiagramHost } from "./markdown/diagram-view";
  window.told = [];
  window.show = (source, more = {}) => {
    const view = createDiagramHost({
      source, title: "The Flow", showTitle: true, large: false, defer: false,
      onExpand: () => told.push("expand"), onLink: (href) => told.push(href), ...more,
    });
    document.body.replaceChildren(view);
  };
`;

/**
 * Both exist in the page alone. The declarations let callbacks for page.evaluate compile; used
 * outside such a callback, the names would throw a ReferenceError.
 */
declare function show(source: string, more?: object): void;
declare const told: string[];

async function openDiagrams() {
  const stage = await openStage({ script: SHOW, markup: "", size: { width: 600, height: 700 } });
  // Registered as soon as the stage is open, so it is closed even when a later step of the setup
  // or the test fails.
  onTestFinished(stage.close);
  const { page } = stage;
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  return {
    page,
    // Both values travel in one array because page.evaluate passes on a single argument. The wait
    // ends on a drawing or on a shown error, so sources that cannot be drawn return as well.
    async draw(source: string, more = {}) {
      await page.evaluate(([text, options]) => show(text as string, options as object), [
        source,
        more,
      ] as const);
      await page.waitForSelector(".diagram-canvas svg, .diagram-error:not([hidden])");
    },
    // splice(0) hands over the list and empties it in one step. When polled, each try consumes
    // what it reads, so two reports that arrive between different tries are never seen together.
    told: () => page.evaluate(() => told.splice(0)),
    zoom: () => page.textContent(".diagram-zoom"),
  };
}

/** One of each kind, and a word that its drawing must show. */
const KINDS = {
  "flowchart LR\n A[Start] -->|label| B{Check}": "label",
  'flowchart LR\n A["`**bold** text`"] --> B["one<br/>two"]': "bold",
  "sequenceDiagram\n actor U as User\n U->>S: Ask\n Note over U,S: A note": "A note",
  "classDiagram\n class Animal {\n +int age\n }\n Animal <|-- Duck : label": "label",
  "stateDiagram-v2\n [*] --> Still : label\n note right of Still : a note": "a note",
  'erDiagram\n A ||--o{ B : places\n B {\n int id PK "the key"\n }': "the key",
  "gantt\n title A plan\n dateFormat YYYY-MM-DD\n section One\n Task :a1, 2024-01-01, 30d": "Task",
  'pie title Pets\n "Dogs" : 386\n "Cats" : 85': "Dogs",
  "journey\n title My day\n section Work\n Make tea: 5: Me": "Make tea",
  'gitGraph\n commit id: "first"\n branch dev\n commit': "first",
  "mindmap\n root((middle))\n  Origins": "Origins",
  "timeline\n title History\n 2002 : LinkedIn": "LinkedIn",
  "quadrantChart\n x-axis Low --> High\n quadrant-1 Expand\n A: [0.3, 0.6]": "Expand",
  "requirementDiagram\n requirement r {\n id: 1\n text: the text.\n risk: high\n verifymethod: test\n }":
    "the text",
  'C4Context\n Person(a, "Customer", "A customer")': "Customer",
  "sankey-beta\n\nCoal,Power,10": "Coal",
  'xychart-beta\n title "Sales"\n x-axis [jan, feb]\n bar [5, 6]': "Sales",
  'block-beta\n columns 2\n a["One"] b["Two"]': "Two",
  'packet-beta\n0-15: "Source Port"': "Source Port",
  "kanban\n Todo\n  [Create docs]": "Create docs",
  "architecture-beta\n service db(database)[Store]": "Store",
};

test("every kind of diagram keeps its words", async () => {
  const { page, draw } = await openDiagrams();
  const shown: Record<string, boolean> = {};
  for (const [source, word] of Object.entries(KINDS)) {
    await draw(source);
    const text = (await page.textContent(".diagram-canvas")) ?? "";
    // A drawing may break or pad its text, so runs of white space count as one space before a
    // phrase like "the key" is looked for.
    shown[source] = text.replace(/\s+/g, " ").includes(word);
  }
  // Misses are gathered and compared at the end, so one failure lists every source that lost its
  // word instead of stopping at the first.
  expect(Object.keys(shown).filter((source) => !shown[source])).toEqual([]);
});

test("is moved by dragging, and opens large by a click or a key", async () => {
  const { page, draw, told: heard, zoom } = await openDiagrams();
  await draw("flowchart TD\n A[Start] --> B[End]");
  const drag = async (distance: number) => {
    await page.mouse.move(100, 200);
    await page.mouse.down();
    await page.mouse.move(100 + distance, 200);
    await page.mouse.up();
  };
  const place = () => page.$eval(".diagram-canvas", (canvas) => canvas.getBoundingClientRect().x);
  const before = await place();
  // Three pixels still count as a click: the view asks to be expanded and the canvas stays put.
  // Thirty pixels count as a drag: the canvas moves by exactly 30 and nothing is reported.
  await drag(3);
  await expect.poll(heard).toEqual(["expand"]);
  expect(await place()).toBe(before);
  await drag(30);
  await expect.poll(place).toBe(before + 30);
  expect(await heard()).toEqual([]);

  await page.focus(".diagram-host");
  await page.keyboard.press("Enter");
  // Enter on a button inside the host must work that button alone. Were it also taken as Enter on
  // the host, the list below would hold "expand" twice.
  await page.focus("text=Source");
  await page.keyboard.press("Enter");
  await expect.poll(heard).toEqual(["expand"]);
  await expect
    .poll(() => page.inputValue(".diagram-source"))
    .toBe("flowchart TD\n A[Start] --> B[End]");
  await page.click("text=Fit");

  await page.keyboard.press("=");
  const larger = await zoom();
  // A plain wheel must leave the zoom as it is, and with Control it takes off 12 points. The last
  // check counts from the same number, so a label of 112 has to end as 100; a zoom by the plain
  // wheel would show there too.
  await page.mouse.move(100, 200);
  await page.mouse.wheel(0, 100);
  await expect.poll(zoom).toBe(larger);
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, 100);
  await page.keyboard.up("Control");
  expect(Number.parseInt((await zoom()) ?? "", 10)).toBe(Number.parseInt(larger ?? "", 10) - 12);
});

test("is copied and saved, a picture at twice its size", async () => {
  const { page, draw } = await openDiagrams();
  await draw("flowchart TD\n A[Start] --> B[End]");
  const choose = async (label: string) => {
    await page.click("text=⋯");
    await page.click(`.popup-menu >> text=${label}`);
  };
  await choose("Copy Markdown");
  await expect.poll(() => page.textContent(".diagram-status")).toBe("Markdown copied.");
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(
    "```mermaid\nflowchart TD\n A[Start] --> B[End]\n```",
  );
  // Measured in the viewBox, which does not depend on how far the view is zoomed. A width of 100.3
  // would give a PNG of ceil(200.6) = 201 pixels.
  const size = await page.$eval(".diagram-canvas svg", (svg) => {
    const { width, height } = (svg as SVGSVGElement).viewBox.baseVal;
    return { width, height };
  });
  const save = async (label: string) => {
    // The wait starts before the click that causes the download; started afterwards, it could miss
    // the event.
    const download = page.waitForEvent("download");
    await choose(label);
    const file = await download;
    return { name: file.suggestedFilename(), content: await readFile(await file.path()) };
  };
  const picture = await save("Export PNG");
  expect(picture.name).toBe("the-flow.png");
  expect(await sharp(picture.content).metadata()).toMatchObject({
    width: Math.ceil(size.width * 2),
    height: Math.ceil(size.height * 2),
  });
  // A picture in one flat colour has an entropy of zero, so an empty image of the right size fails
  // here.
  expect((await sharp(picture.content).stats()).entropy).toBeGreaterThan(0);
  const drawing = await save("Export SVG");
  expect(drawing.content.toString()).toContain(`width="${size.width}"`);

  // The menu's button closes it again.
  await page.click("text=⋯");
  await page.click("text=⋯");
  await expect.poll(() => page.locator(".popup-menu").count()).toBe(0);
});

test("says what is wrong, and leaves large ones to the large view", async () => {
  const { page, draw, told: heard } = await openDiagrams();
  await draw("flowchart TD\n A --");
  // textContent joins neighbouring elements without a space, hence none after "rendered."
  await expect
    .poll(() => page.textContent(".diagram-error:visible"))
    .toMatch(/^Diagram could not be rendered\.Unexpected Mermaid syntax near line \d/);
  // Long, but not large: 1999 comment lines of 100 characters each around a single arrow. Length
  // alone must not keep it from being drawn.
  await draw(`flowchart TD\n A --> B\n${`%% ${"x".repeat(96)}\n`.repeat(1999)}`);
  await expect.poll(() => page.locator(".diagram-canvas svg:visible").count()).toBe(1);
  await draw("flowchart TD\n A --> B", { defer: true });
  await expect.poll(() => page.textContent(".diagram-status")).toBe("Estimated nodes: 2");
  // The buttons go on working while the drawing is deferred, and just the notice itself asks for
  // the large view.
  await page.click("text=View Source");
  expect(await heard()).toEqual([]);
  await page.click("text=Fit");
  await page.click("text=Large diagram deferred");
  await expect.poll(heard).toEqual(["expand"]);
  await draw("flowchart TD\n A --> B", { defer: true, large: true });
  await expect.poll(() => page.locator(".diagram-canvas svg:visible").count()).toBe(1);
});

test("says that it is still being drawn", async () => {
  const { page, draw } = await openDiagrams();
  // The promise runs its function at once, so load already holds the real resolver when the route
  // below is set up.
  let load = () => {};
  const loaded = new Promise<void>((resolve) => {
    load = resolve;
  });
  // Holds back the worker's script until load is called, then lets the request go on to its usual
  // handler.
  await page.route("**/diagram.worker.js", async (route) => {
    await loaded;
    await route.fallback();
  });
  // Not awaited yet: draw returns when there is a drawing, and that needs the load() further down.
  const drawn = draw("flowchart TD\n A --> B");
  const note = page.getByText("Drawing the diagram…");
  await note.waitFor();
  load();
  await drawn;
  expect(await note.isVisible()).toBe(false);
});

test("shares nothing with the same diagram elsewhere, which may be hidden", async () => {
  const { page, draw } = await openDiagrams();
  // A reference to an id goes to the first element in the page that has it, so a drawing that
  // shared ids could take its parts from a hidden one. The same source must therefore get new ids
  // each time it is drawn.
  const ids = () => page.$$eval(".diagram-canvas [id]", (all) => all.map(({ id }) => id));
  await draw("sankey-beta\n\nCoal,Power,10");
  const first = await ids();
  await draw("sankey-beta\n\nCoal,Power,10");
  const second = await ids();
  expect(second).toHaveLength(first.length);
  expect(first.filter((id) => second.includes(id))).toEqual([]);
});

test("takes the colours of the theme", async () => {
  const { page, draw } = await openDiagrams();
  const markup = () => page.innerHTML(".diagram-canvas");
  await draw("flowchart TD\n A --> B");
  const dark = await markup();
  // Nothing is drawn anew by the test here, so a change in the markup must come from the view's
  // own answer to the event.
  await page.evaluate(() => {
    document.documentElement.dataset.theme = "light";
    document.dispatchEvent(new CustomEvent("vantor-theme"));
  });
  await expect.poll(markup).not.toBe(dark);
});
