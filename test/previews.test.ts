/*
 * Shows HTML, PDF and audio previews in embedded views and checks what they can reach and how they
 * share keys, focus and room with the window. `preview` opens a view whose `serve` answers from
 * memory, and `load` sends it to an address with a fresh id. That id is kept in `session`, through
 * which `frame` and `text` find the document, so both speak of the preview loaded last. One stage
 * serves all the tests, so a change to its page can reach the tests after it.
 */
import { type AddressInfo, createServer } from "node:net";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { DocumentPreview } from "../common/documents";
import type { ViewResponse } from "../desktop/embedded-views";
import { type OpenView, PLACE, serveSite, stageViews, type ViewsStage } from "./views-stage";

let stage: ViewsStage;
beforeAll(async () => {
  stage = await stageViews();
});
afterAll(() => stage.end());

/**
 * Scripts have no entry of their own and fall under `default-src 'none'`, as do frames. Images may
 * come from the preview's own scheme or from data, not from a server.
 */
const POLICY = "default-src 'none'; img-src vantor-preview: data:; style-src 'unsafe-inline'";

type Files = Record<string, ViewResponse | string>;

/** A preview of the first file; the others lie beside it. */
async function preview(shows: DocumentPreview["kind"], files: Files): Promise<OpenView> {
  const id = crypto.randomUUID();
  const opened = await stage.open({
    kind: "preview",
    id,
    shows,
    async serve(url) {
      const file = files[url.slice(`vantor-preview://session/${id}/`.length)];
      if (typeof file !== "string") return file;
      // Only files given as text get this policy. A ready response keeps its own headers, as the
      // PDF does.
      const headers = { "Content-Type": "text/html", "Content-Security-Policy": POLICY };
      return { status: 200, headers, body: Buffer.from(file) };
    },
  });
  // String keys such as these keep the order in which they were written, so the first one listed
  // is the document that opens.
  await load(opened, id, Object.keys(files)[0] ?? "");
  return opened;
}

/** Of the document that was loaded last: its address tells the session. */
let session = "";
/**
 * Looks the frame up anew at each call, so that it also finds one that has been replaced, and
 * gives undefined once the view is gone.
 */
const frame = () => stage.page.frames().find((each) => each.url().includes(session));

async function load({ view }: OpenView, id: string, path: string) {
  // Set before loading, since the poll below already searches by it.
  session = id;
  await view.load(`vantor-preview://session/${id}/${path}`);
  // The test's own client hears of a frame later than Vantor.
  await expect.poll(frame).toBeDefined();
  await frame()?.waitForLoadState();
}
const text = () => frame()?.locator("body").textContent();

test("a document reaches its own files alone, and says where its links wanted to go", async () => {
  // Collects requests to the web server and bare connections alike. One entry means that something
  // got out.
  const hits: string[] = [];
  const outside = await serveSite(({ url = "" }, response) => {
    hits.push(url);
    response.end();
  });
  // A preconnect opens a connection without sending a request, which a web server's handler would
  // not hear of. This plain listener does.
  const listener = createServer(() => hits.push("connection"));
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((listening) => listener.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void listener.close());
  const { port } = listener.address() as AddressInfo;
  const { view, events } = await preview("html", {
    "doc/a.html": `<a id="beside" href="b.html">beside</a> <a id="missing" href="none.html">missing</a>
      <a id="out" href="${outside}out">out</a> <a id="mail" href="mailto:me@host">mail</a>
      <a id="blank" target="_blank" href="b.html">blank</a> <a id="save" download href="b.html">save</a>
      <img src="${outside}image"><iframe src="${outside}frame"></iframe>
      <link rel="preconnect" href="http://127.0.0.1:${port}">
      <meta http-equiv="refresh" content="0;url=${outside}refresh"><script>document.title = "ran"</script>`,
    "doc/b.html": "the other page",
  });
  // Five clicks, but four events: the link to the missing file is neither blocked nor a new
  // window. The click with Control below brings the fifth event.
  for (const id of ["missing", "out", "mail", "blank", "save"]) {
    await frame()?.locator(`#${id}`).click();
  }
  await frame()
    ?.locator("#beside")
    .click({ modifiers: ["Control"] });
  // Waits for the number first, so that the exact comparison below sees the finished list.
  await expect.poll(() => events.map(({ kind }) => kind)).toHaveLength(5);
  const beside = expect.stringMatching(/^vantor-preview:\/\/session\/[-\w]+\/doc\/b\.html$/);
  expect(events).toEqual([
    { kind: "blocked", url: `${outside}out` },
    { kind: "blocked", url: "mailto:me@host" },
    { kind: "newWindow", url: beside },
    { kind: "download", url: beside },
    { kind: "newWindow", url: beside },
  ]);
  // The click on the missing file must not have replaced the document with an empty or an error
  // page.
  expect(await text()).toContain("missing");
  await frame()?.locator("#beside").click();
  await expect.poll(text).toBe("the other page");
  // Checked after all the clicks and a change of page, so that the image, the frame, the
  // preconnect and the refresh had time to try.
  expect(hits).toEqual([]);
  expect(stage.page.url()).toBe("https://vantor.internal/");
  view.destroy();
  await expect.poll(frame).toBeUndefined();
});

test("a link under the mouse has no address to show, and keeps its look", async () => {
  await preview("html", {
    "doc/a.html": `<style>[href^="#"] { padding: 40px }</style>
      <a href="b.html">plain</a> <a href="#b">styled</a>`,
  });
  const hover = async (name: string) => {
    const link = frame()?.getByText(name);
    await link?.hover();
    // A relative link normally has the host of its document. False for "plain" shows that the
    // address is gone while the mouse is over it. Its padding stays at 0px, so the link wasn't
    // given a `#` address either, which the style would match. The link to `#b` keeps both its
    // host and its 40px.
    return link?.evaluate((element: HTMLAnchorElement) => [
      element.host === location.host,
      getComputedStyle(element).padding,
    ]);
  };
  expect(await hover("plain")).toEqual([false, "0px"]);
  expect(await hover("styled")).toEqual([true, "40px"]);
});

test("the window's shortcuts work in a preview, and close neither it nor the window", async () => {
  const { page, window } = stage;
  const { events } = await preview("html", { "doc/a.html": "<input>" });
  // These listeners sit in the window's own page, so `heard` tells what gets there from the
  // preview. It hangs on `globalThis` because a later `evaluate` can't see the local variable.
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(globalThis, { heard });
    document.addEventListener("keydown", ({ key, ctrlKey }) => heard.push(`${ctrlKey} ${key}`));
    document.addEventListener("pointerdown", () => heard.push("press"));
  });
  const field = frame()?.locator("input");
  await field?.click();
  await page.keyboard.type("text");
  for (const key of ["Control+w", "Control+p", "Escape", "Control+Equal"]) {
    await page.keyboard.press(key);
  }
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard);
  // Neither the typed letters nor the Control key by itself are passed on. Control with the equals
  // key is missing here because it arrives as an event of the view instead.
  await expect.poll(heard).toEqual(["press", "true w", "true p", "false Escape"]);
  await expect.poll(() => events).toEqual([{ kind: "zoomKey", key: "=", code: "Equal" }]);
  expect(await field?.inputValue()).toBe("text");
  expect(window.destroyed).toBe(false);
});

test("the keyboard reaches a document as soon as it is there, and again after a dialog", async () => {
  const { page } = stage;
  const id = crypto.randomUUID();
  const opened = await stage.open({
    kind: "preview",
    id,
    shows: "html",
    async serve() {
      // Runs while the view still waits for its document, so the place already has the focus when
      // that arrives. The `tabIndex` makes sure that the element can take it.
      await page.evaluate(() => {
        const place = document.querySelector<HTMLElement>("#place");
        if (place) place.tabIndex = 0;
        place?.focus();
      });
      // High enough for many pages down, as the poll below may press the key several times.
      const body = Buffer.from("<body style='height: 9000px'>");
      return { status: 200, headers: { "Content-Type": "text/html" }, body };
    },
  });
  await load(opened, id, "doc/a.html");
  // Presses PageDown until the document is more than 300 pixels further down than before: from 0
  // it has to pass 300. A key pressed before the focus has arrived is lost, so each round presses
  // again.
  const turnPage = async () => {
    const before = Number(await frame()?.evaluate(() => scrollY));
    // The focus takes a moment to get into the frame, which is a process of its own.
    const press = async () => {
      await page.keyboard.press("PageDown");
      return frame()?.evaluate(() => scrollY);
    };
    await expect.poll(press).toBeGreaterThan(before + 300);
  };
  await turnPage();
  // Takes the focus away first, so that the click into the view has to bring it back.
  await page.getByLabel("Editor").focus();
  await page.mouse.click(PLACE.x + 50, PLACE.y + 50);
  // The dialog must not open earlier: on closing, a modal dialog returns the focus to the element
  // that had it when it was opened.
  await page.waitForFunction(() => document.activeElement?.tagName === "IFRAME");
  await page.evaluate(() => {
    document.body.append(document.createElement("dialog"));
    document.querySelector("dialog")?.showModal();
  });
  // Closes the dialog. The keys must then reach the document without another click.
  await page.keyboard.press("Escape");
  await turnPage();
});

test("a frame of this machine's own server can't close the window either, nor press its keys", async () => {
  const { page, window } = stage;
  // A click makes this page send a Control+m of its own making. Only keys that were really pressed
  // may get through to the window.
  const address = await serveSite((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`text<script>onclick = () => {
      const made = { key: "m", ctrlKey: true, bubbles: true };
      document.body.dispatchEvent(new KeyboardEvent("keydown", made));
    }</script>`);
  });
  // The window's title serves as the record: each key heard there is added to it.
  await page.evaluate((src) => {
    document.body.append(Object.assign(document.createElement("iframe"), { src }));
    document.title = "";
    document.addEventListener("keydown", ({ key }) => {
      document.title += key;
    });
  }, `${address}allowed`);
  const inner = page.frameLocator("iframe").last().locator("body");
  await inner.click();
  for (const key of ["Control+w", "Control+p", "Control+k"]) await page.keyboard.press(key);
  // The made-up "m" would stand in front, as the click came before the real keys.
  await expect.poll(() => page.title()).toBe("wpk");
  expect(window.destroyed).toBe(false);
  // Tests further down look for an `iframe` in the whole page and would find this one too.
  await page
    .locator("iframe")
    .last()
    .evaluate((frame) => frame.remove());
});

test("a PDF runs no script, and its links lead neither the window away nor a program to start", async () => {
  // The brackets are escaped because brackets also delimit a string in a PDF.
  const messages = "while \\(true\\) app.alert\\('Again'\\);";
  // The place in the list gives the number: the first entry becomes `1 0 obj`. References such as
  // `3 0 R` rely on it, so the order must stay. The first object asks for a script on opening, and
  // the last is a link that covers the whole page.
  const objects = [
    `<</Type/Catalog/Pages 2 0 R/OpenAction<</S/JavaScript/JS(${messages})>>>>`,
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 600]/Annots[4 0 R]>>",
    "<</Type/Annot/Subtype/Link/Rect[0 0 600 600]/A<</S/URI/URI(mailto:me@host)>>>>",
  ].map((body, at) => `${at + 1} 0 obj${body}endobj`);
  // There is no cross-reference table, so the viewer has to find the objects by their `obj` marks.
  // That saves counting byte offsets here.
  const file = ["%PDF-1.4", ...objects, "trailer<</Root 1 0 R>>"].join("\n");
  const headers = { "Content-Type": "application/pdf" };
  const { page } = stage;
  const heard: string[] = [];
  // An alert from the script would show up as a dialog of the page.
  page.on("dialog", (dialog) => heard.push(dialog.message()));
  const { events } = await preview("pdf", {
    "doc/a.pdf": { status: 200, headers, body: Buffer.from(file) },
  });
  // The viewer takes its time before it shows the page.
  const click = async () => {
    // The link fills the page, so the click needs no exact aim. It is repeated until the viewer
    // reacts, and as only the first event is compared, further clicks do no harm.
    await page.mouse.click(PLACE.x + PLACE.width * 0.7, PLACE.y + PLACE.height / 2);
    return events[0];
  };
  await expect.poll(click).toEqual({ kind: "blocked", url: "mailto:me@host" });
  expect(heard).toEqual([]);
  expect(page.url()).toBe("https://vantor.internal/");
});

test("a preview comes back as it was left, also after its place was hidden or its file reloaded", async () => {
  const { view } = await preview("html", { "doc/a.html": `<p style="height:3000px">long</p>` });
  const scrolled = () => frame()?.evaluate(() => scrollY);
  await frame()?.evaluate(() => scrollTo(0, 700));
  const place = stage.page.locator("#place");
  // The place is hidden and shown again while the view is away, so the scroll position must
  // survive both.
  view.hide();
  await place.evaluate((element) => element.setAttribute("hidden", ""));
  await place.evaluate((element) => element.removeAttribute("hidden"));
  view.show();
  expect(await scrolled()).toBe(700);
  // A mark on the old document. Once it is missing the new document is there, and the 700 below
  // can't be that of the old one.
  await frame()?.evaluate(() => Object.assign(globalThis, { old: true }));
  view.reload();
  await expect.poll(() => frame()?.evaluate(() => "old" in globalThis)).toBe(false);
  await expect.poll(scrolled).toBe(700);
});

test("a view has the size of its place, and stays away while that has no room", async () => {
  await preview("html", { "doc/a.html": "<h1>Here</h1>" });
  // The width goes in as an argument, because the function runs in the page and can't see this
  // scope.
  const resize = (width: string) =>
    stage.page.locator("#place").evaluate((element, value) => {
      (element as HTMLElement).style.width = value;
    }, width);
  const look = () => frame()?.locator("h1").isVisible();
  await expect.poll(() => frame()?.evaluate(() => innerWidth)).toBe(PLACE.width);
  // Too narrow to show anything. The element around the frame is hidden then, rather than squeezed
  // to 7 pixels.
  await resize("7px");
  const box = stage.page.locator("iframe").locator("..");
  await expect.poll(() => box.evaluate(({ style }) => style.visibility)).toBe("hidden");
  await resize("500px");
  await expect.poll(() => frame()?.evaluate(() => innerWidth)).toBe(500);
  await expect.poll(look).toBe(true);
  // The stage is shared, so the next test needs the old width back.
  await resize(`${PLACE.width}px`);
});

test("a player gets a long file part by part, through a page of ours that may run its script", async () => {
  const total = 5 * 1024 * 1024;
  const sound = Buffer.alloc(total);
  // In latin1 each character is one byte. In UTF-8 `\xff` would take two and push everything after
  // it out of place.
  sound.write("RIFF\xff\xff\xff\x7fWAVEfmt \x10\0\0\0\x01\0\x02\0", "latin1");
  // The word "data" stands at 36 and its length at 40, so the sound itself starts at 44. Its
  // length is 5,242,880 - 44 = 5,242,836 bytes, which stay zero: silence.
  for (const [at, value] of [
    [24, 44_100],
    [28, 176_400],
    [40, total - 44],
  ] as const) {
    sound.writeUInt32LE(value, at);
  }
  sound.set([4, 0, 16, 0], 32);
  sound.write("data", 36);
  const id = crypto.randomUUID();
  const starts: number[] = [];
  const opened = await stage.open({
    kind: "preview",
    id,
    shows: "audio",
    async serve(url, range) {
      if (url.endsWith("/main")) {
        // Lets a script run only if it carries this nonce, and media load only from the preview's
        // scheme.
        const policy = "default-src 'none'; media-src vantor-preview:; script-src 'nonce-n'";
        const headers = { "Content-Type": "text/html", "Content-Security-Policy": policy };
        const source = `vantor-preview://session/${id}/doc/a.wav`;
        const body = `<video src="${source}"></video><script nonce="n">document.title = "ran"</script>`;
        return { status: 200, headers, body: Buffer.from(body) };
      }
      // Reads ranges with an open end. For `bytes=1048576-` the start is 1,048,576, the length
      // 4,194,304 and the content range `bytes 1048576-5242879/5242880`. A request without a range
      // would put NaN into `starts`.
      const start = Number(/bytes=(\d+)-$/.exec(range ?? "")?.[1]);
      starts.push(start);
      const headers = {
        "Content-Type": "audio/wav",
        "Content-Length": String(total - start),
        "Content-Range": `bytes ${start}-${total - 1}/${total}`,
      };
      return { status: 206, headers, body: sound.subarray(start) };
    },
  });
  await load(opened, id, "main");
  const player = frame()?.locator("video");
  // The first part ends within the twelfth second.
  await player?.evaluate((element) =>
    Object.assign(element as HTMLVideoElement, { muted: true, playbackRate: 8 }).play(),
  );
  const played = () => player?.evaluate((element) => (element as HTMLVideoElement).currentTime);
  // Lies beyond the first part, so the player must have asked again to get here.
  await expect.poll(played).toBeGreaterThan(14);
  expect(starts.length).toBeGreaterThan(1);
  // The title that the policy of the HTML previews forbids a script to set is wanted here.
  expect(await frame()?.title()).toBe("ran");
});
