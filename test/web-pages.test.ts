/*
 * Drives web pages inside an embedded view the way a user would and checks what comes out at the
 * other end. One stage with a single window serves the whole run: the tests open tabs on it, point
 * them at small local servers, and send mouse and keys to the window rather than to the page.
 * Results are read in three ways: by evaluating script in the page, from the events that the view
 * has told, and from a pixel of the canvas in the window. Pages run beside the test, so most
 * expectations poll. Changes to the shared window, such as an emulated screen, have to be undone
 * when a test finishes.
 */
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { type EmbeddedView, NO_PAGE, type ViewEvent } from "../desktop/embedded-views";
import { processesOf } from "./is-running";
import { type OpenView, PLACE, servePages, serveSite, stageViews } from "./views-stage";

/**
 * Filled in before the first test, so it may be read inside tests and helpers but not while the
 * module is loading.
 */
let stage: Awaited<ReturnType<typeof stageViews>>;
beforeAll(async () => {
  stage = await stageViews();
});
// The arrow matters: `stage` is still undefined when this hook is registered, and is looked up
// when the hook runs.
afterAll(() => stage.end());

/**
 * A random id keeps tabs of different tests apart. Tests in which a dialog must be answered before
 * the page can load open the tab themselves, since waiting for the load here would hold them up
 * for good.
 */
async function openTab(url: string): Promise<OpenView> {
  const opened = await stage.open({ kind: "tab", id: crypto.randomUUID() });
  await opened.view.load(url);
  return opened;
}

/**
 * `returnByValue` brings back a JSON copy instead of a handle to an object in the page, so the
 * expression has to yield something that JSON can carry. A promise is not awaited.
 */
async function run(view: EmbeddedView, expression: string) {
  const { result } = await view.send("Runtime.evaluate", { expression, returnByValue: true });
  return result.value;
}

/**
 * Gives back a function, which `expect.poll` can call again and again; `title(view)()` reads just
 * once.
 */
const title = (view: EmbeddedView) => () => run(view, "document.title");

/** Where an element of the web page lies in the window. */
async function place(view: EmbeddedView, selector: string) {
  // `JSON.stringify` turns the selector into a quoted script string, so quotes inside it do no
  // harm.
  const found = `document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect()`;
  // Until the page has been laid out at the width of its place, its coordinates do not match those
  // of the window.
  await expect.poll(() => run(view, "innerWidth")).toBe(PLACE.width);
  // The fields of a DOMRect are getters on its prototype and would be missing from a copy by
  // value; `toJSON` makes a plain object of them.
  const { x, y, width, height } = await run(view, `${found}.toJSON()`);
  // The centre of the element, moved by the corner of the place: one that starts at x 8 and is 200
  // wide is hit 108 pixels right of `PLACE.x`.
  return { x: PLACE.x + x + width / 2, y: PLACE.y + y + height / 2 };
}

/**
 * The mouse is that of the window, so a click also tests the way from the window into the page.
 */
async function click(view: EmbeddedView, selector: string) {
  // Nobody clicks where there is nothing to see yet.
  await expect.poll(colour).not.toBe("0,0,0,0");
  const { x, y } = await place(view, selector);
  await stage.page.mouse.click(x, y);
}

/**
 * Hands on whole events in the order they came, so that a comparison also notices one too many or
 * an unexpected field.
 */
const refusals = (events: ViewEvent[]) =>
  events.filter(({ kind }) => ["newWindow", "blocked", "download"].includes(kind));

/** The colour in the middle of the picture that the user sees. */
const colour = () =>
  stage.page.evaluate(() => {
    const canvas = document.querySelector("canvas");
    if (!canvas) return "";
    // One pixel is four bytes, and `String` joins them with commas: opaque green reads
    // "0,200,0,255", the last number being the opacity.
    const pixel = canvas.getContext("2d")?.getImageData(canvas.width / 2, canvas.height / 2, 1, 1);
    return String(pixel?.data);
  });

test("a page shows as it is now, also one of another site, and the last of many changes", async () => {
  const site = await servePages({
    "/": `<body style="background:rgb(0,200,0)">`,
    "/blue": `<body style="background:rgb(0,0,200)">`,
  });
  const { view, events } = await openTab(site);
  await expect.poll(colour).toBe("0,200,0,255");
  // The same server under its other name counts as another site, so this step leaves the first
  // site altogether.
  await view.load(`${site}blue`.replace("127.0.0.1", "localhost"));
  await expect.poll(colour).toBe("0,0,200,255");
  // The colour climbs by 5 with each frame, from 5 to 250 in 50 steps, and then stays. Pictures in
  // between may be missed; if the last were dropped, the poll below would wait in vain.
  await run(
    view,
    `let red = 0; const more = () => {
      document.body.style.background = "rgb(" + (red += 5) + ",0,0)";
      if (red < 250) requestAnimationFrame(more);
    }; more()`,
  );
  await expect.poll(colour).toBe("250,0,0,255");
  view.goBack();
  await expect.poll(colour).toBe("0,200,0,255");
  // Going back to the first page leaves nothing behind it and the blue one ahead. The title is
  // empty because the page has none.
  const last = { kind: "state", url: site, title: "", canGoBack: false, canGoForward: true };
  await expect.poll(() => events.findLast(({ kind }) => kind === "state")).toMatchObject(last);
});

test("a page is as sharp as the screen where that has no whole number of pixels for one", async () => {
  const { page } = stage;
  // The inner function runs in the window and cannot see variables of the test, so the width is
  // handed over as an argument.
  const setWidth = (width: string) =>
    page.locator("#place").evaluate((place, width) => {
      place.style.width = width;
    }, width);
  const session = await page.context().newCDPSession(page);
  // Zero for width and height leaves the size as it is; only the density of the screen is
  // emulated.
  const screen = { width: 0, height: 0, deviceScaleFactor: 1.25, mobile: false };
  await session.send("Emulation.setDeviceMetricsOverride", screen);
  // Later tests use the same window and rely on `PLACE`, so both the density and the width go
  // back, even when this test fails.
  onTestFinished(async () => {
    await session.send("Emulation.clearDeviceMetricsOverride");
    await setWidth(`${PLACE.width}px`);
  });
  await openTab(await servePages({ "/": "Sharp" }));
  // At 1.25 pixels of the screen for one of the page, 322 become 402.5, which no picture can have.
  await setWidth("322px");
  /** How far a picture that has come since is stretched, in pixels of the screen. */
  const stretched = () =>
    page.locator("canvas").evaluate((canvas: HTMLCanvasElement) => {
      // A picture from before the change is still of another width and says nothing yet. Within 4
      // of 402.5, it counts as the new one.
      if (Math.abs(canvas.width - 402.5) > 4) return "not there yet";
      // Compares the pixels that the canvas covers on the screen with those it holds. Shown 322
      // wide it covers 402.5, rounded to 403, so a picture of 403 gives 0 and one of 402 gives 1,
      // which would look blurred.
      return Math.round(canvas.getBoundingClientRect().width * devicePixelRatio) - canvas.width;
    });
  await expect.poll(stretched).toBe(0);
});

test("a page has room on a dense screen however often the browser has started there", async () => {
  const session = await stage.page.context().newCDPSession(stage.page);
  const screen = { width: 0, height: 0, deviceScaleFactor: 2, mobile: false };
  await session.send("Emulation.setDeviceMetricsOverride", screen);
  onTestFinished(async () => {
    await session.send("Emulation.clearDeviceMetricsOverride");
  });
  const site = await servePages({ "/": "Room" });
  // Five rounds, because a size that goes wrong a little more with each start would pass the first
  // one.
  for (let start = 1; start <= 5; start += 1) {
    const { view } = await openTab(site);
    // The page counts in its own pixels, so a screen of double density must leave this width
    // unchanged.
    await expect.poll(() => run(view, "innerWidth")).toBe(PLACE.width);
    // The browser ends with its last tab.
    view.destroy();
  }
});

test("the last of many titles is told, and few of those before it", async () => {
  const site = await servePages({
    "/": `<title>0</title><script>const timer = setInterval(() => {
      document.title = Number(document.title) + 1;
      if (document.title === "300") clearInterval(timer);
    }, 4)</script>`,
  });
  // Taken before the tab opens, so that the time allowed for below covers the loading too.
  const startMs = Date.now();
  const { events } = await openTab(site);
  const states = () => events.filter(({ kind }) => kind === "state");
  await expect.poll(() => states().at(-1)).toMatchObject({ title: "300" });
  // About ten states a second are allowed, and three more. The 300 titles need at least 1.2
  // seconds at 4 ms apiece; had it taken 2 seconds, there would have to be fewer than 23 states.
  expect(states().length).toBeLessThan(3 + (Date.now() - startMs) / 100);
});

test("keys, text and shortcuts reach the page, after the window's own shortcuts", async () => {
  const { page, window } = stage;
  const { view } = await openTab(
    await servePages({
      "/": `<textarea></textarea><script>onkeydown = (event) => {
        if (event.ctrlKey) document.title += event.key; }</script>`,
    }),
  );
  // Stands for a shortcut of the window: it claims the key "s" by preventing its default, and such
  // a key must not go on to the page.
  await page.evaluate(() =>
    document.addEventListener("keydown", (event) => event.key === "s" && event.preventDefault()),
  );
  await click(view, "textarea");
  await page.keyboard.type("Ab?");
  await page.keyboard.press("Enter");
  await page.keyboard.insertText("Ü日");
  // The field holds "Ab?", a new line and "Ü日". Backspace takes the "日", ArrowUp leads from behind
  // "Ü" to behind "A", and Delete removes the "b". The caret then stands between "A" and "?".
  for (const key of ["Backspace", "ArrowUp", "Delete"]) await page.keyboard.press(key);
  for (const key of ["Control+s", "Control+w", "Control+k"]) await page.keyboard.press(key);
  const session = await page.context().newCDPSession(page);
  const composing = { text: "に", selectionStart: 1, selectionEnd: 1 };
  // An unfinished composition, as an input method shows it. The text inserted next has to replace
  // it, so no "に" may remain in the field.
  await session.send("Input.imeSetComposition", composing);
  await session.send("Input.insertText", { text: "日本" });
  await expect.poll(() => run(view, "document.querySelector('textarea').value")).toBe("A日本?\nÜ");
  // The page notes keys that are pressed with Control, and Control itself is one of them. "w" and
  // "k" must be there in this order, while "s" must be missing because the window has claimed it.
  expect(await run(view, "document.title")).toMatch(/^(Control)*wControlk$/);
  // Control+w went to the page and must not have closed the window as well.
  expect(window.destroyed).toBe(false);
});

test("what is copied in a page is in the system's clipboard, and the other way round", async () => {
  const { desktop, page } = stage;
  const { view } = await openTab(await servePages({ "/": `<input value="inside"><textarea>` }));
  await click(view, "input");
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  // Copying takes its way through the page and back, so the clipboard is asked until the text is
  // there.
  await expect.poll(desktop.readClipboardText).toBe("inside");
  await desktop.writeClipboardText("outside");
  await click(view, "textarea");
  await page.keyboard.press("Control+v");
  // Typed straight after the shortcut: the "!" has to come behind the pasted text, even if that
  // takes a while to arrive.
  await page.keyboard.type("!");
  const pasted = () => run(view, "document.querySelector('textarea').value");
  await expect.poll(pasted).toBe("outside!");
  // As a click with the middle button does, which pastes what is selected elsewhere.
  await page.getByLabel("Web page").evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", " selected");
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  });
  await expect.poll(pasted).toBe("outside! selected");
  // The text of the last paste came along with its event, so the system's clipboard must still
  // hold what it held before.
  expect(await desktop.readClipboardText()).toBe("outside");
});

test.each([
  ["in a component", "document.querySelector('div').attachShadow({ mode: 'open' })"],
  ["on a page with styles of its own", "document.querySelector('div')"],
])("a list opens in the picture %s", async (_place, root) => {
  // An option this large and red makes the open list cover the middle of the picture, which is the
  // pixel that `colour` reads.
  const option = "width: 800px; height: 600px; background: rgb(200,0,0)";
  // The select is put into either a shadow root or the plain div once the page has loaded.
  // Emptying `adoptedStyleSheets` first throws out styles that a script has added to the document
  // by then, so the list has to open without relying on them.
  const { view } = await openTab(
    await servePages({
      "/": `<div style="width: 200px"></div><script>onload = () => {
        document.adoptedStyleSheets = [];
        ${root}.innerHTML = '<select style="width: 200px"><option style="${option}">One</select>';
      }</script>`,
    }),
  );
  // The div is clicked rather than the select in it, because `document.querySelector` does not
  // look into a shadow root.
  await click(view, "div");
  await expect.poll(colour).toBe("200,0,0,255");
});

test("pages find a mouse, and a browser whose name agrees with what else it says", async () => {
  const { view } = await openTab(await servePages({ "/": "" }));
  expect(await run(view, "matchMedia('(hover: hover) and (pointer: fine)').matches")).toBe(true);
  const name = await run(view, "navigator.userAgent");
  expect(name).not.toContain("Headless");
  const versions = await run(view, "navigator.userAgentData.brands.map(({ version }) => version)");
  // The major version in the user agent must be among those of the brands: "Chrome/130", for
  // instance, asks for a brand with version "130". If the user agent named no Chrome, the search
  // would give undefined and the test would fail.
  expect(versions).toContain(/ Chrome\/(\d+)/.exec(name)?.[1]);
});

test("nothing that a page wants to open leaves its tab, and none of it stops the tab", async () => {
  const pages: Record<string, string> = {
    "/": `<a href="mailto:me@host">m</a> <a target="_blank" href="/new">n</a>
      <button onclick="window.open('mailto:me@host')">o</button> <i><a href="/redirect">r</a></i>
      <b><a href="/save">s</a></b><iframe src="mailto:me@host"></iframe>`,
  };
  // Paths without an entry in `pages` get an empty body. The redirect leads to an address that a
  // browser cannot show itself, and the attachment turns an ordinary link into a download.
  const site = await serveSite(({ url = "" }, response) => {
    response.setHeader("content-type", "text/html");
    if (url === "/redirect") response.writeHead(302, { location: "mailto:other@host" });
    if (url === "/save") response.setHeader("content-disposition", "attachment");
    response.end(pages[url]);
  });
  const { view, events } = await openTab(site);
  const expected: ViewEvent[] = [];
  // The list of expected events grows with each click and is compared as a whole, so an extra
  // event fails the test as much as a missing one. The first round thereby also shows that the
  // frame with a mail address has told nothing. For the redirect, the address it leads to is
  // reported, not the one in the link.
  for (const [selector, event] of [
    ["a", { kind: "blocked", url: "mailto:me@host" }],
    ["a[target]", { kind: "newWindow", url: `${site}new` }],
    ["button", { kind: "newWindow", url: "mailto:me@host" }],
    ["i a", { kind: "blocked", url: "mailto:other@host" }],
    ["b a", { kind: "download", url: `${site}save` }],
  ] satisfies [string, ViewEvent][]) {
    await click(view, selector);
    expected.push(event);
    await expect.poll(() => refusals(events)).toEqual(expected);
  }
  expect(await run(view, "location.href")).toBe(site);
});

test("a page opens nothing by itself, and in a frame of another site it may for who clicks", async () => {
  const site = await serveSite(({ url }, response) => {
    response.setHeader("content-type", "text/html");
    // `site` is read when a request comes, by which time it has been assigned. The other host name
    // makes the frame one of another site.
    const other = site.replace("127.0.0.1", "localhost");
    response.end(
      url === "/"
        ? `<body style="margin:0"><iframe src="${other}inner" style="border:0"></iframe>
          <a href="/link">l</a><script>
            const link = document.querySelector("a");
            for (const type of ["click", "contextmenu"]) {
              link.dispatchEvent(new MouseEvent(type, { ctrlKey: true, bubbles: true, cancelable: true }));
            }
            for (let times = 0; times < 3; times += 1) open("/unasked");
            // Before that, it would wait for the frame, and the click.
            onload = () => setTimeout(() => {
              print();
              document.title = "done";
            });
          </script>`
        : `<a href="/asked" target="_blank" style="position:fixed;inset:0">a</a>`,
    );
  });
  const { view, events } = await openTab(site);
  // The title is set after `print()`, so it also shows that printing has not held up the page.
  await expect.poll(title(view)).toBe("done");
  await expect.poll(async () => (await view.frames()).length).toBe(2);
  // A click may come before the frame can take one.
  const clickUntilAsked = async () => {
    // What the script has opened without a click carries the field `isUnasked`; an event without
    // that field must come from the user's click.
    const asked = () => refusals(events).find((event) => !("isUnasked" in event));
    // Clicks again as long as no such event has come, and stops after that.
    if (!asked()) await click(view, "iframe");
    return asked();
  };
  await expect
    .poll(clickUntilAsked)
    .toEqual({ kind: "newWindow", url: expect.stringMatching("/asked$") });
  // No menu and no file dialog.
  expect(await stage.page.locator("html > div").count()).toBe(0);
});

test.each(["for (;;);", "for (;;) alert('Again')"])(
  "a page with %s can be left",
  async (endless) => {
    // The loop starts 100 ms after the script has run, which leaves the page time to finish
    // loading.
    const site = await servePages({
      "/": `<title>on</title><script>setTimeout(() => { ${endless} }, 100)</script>`,
      "/other": "<title>out</title>",
    });
    const { view, events } = await openTab(site);
    // A page in an endless loop does not answer, so the timer wins after a second. The third
    // argument of `setTimeout` is handed to the callback and becomes the result, "stuck"; a page
    // that is well answers 0.
    const isStuck = () =>
      Promise.race([run(view, "0"), new Promise((late) => setTimeout(late, 1000, "stuck"))]);
    await expect.poll(isStuck).toBe("stuck");
    // A download leaves the tab without a page.
    await expect(view.load("data:application/zip,a")).rejects.toThrow(NO_PAGE);
    await stage.page.getByRole("button", { name: "Reload" }).waitFor();
    await view.load(`${site}other`);
    await expect.poll(title(view)).toBe("out");
    // The page of the second case has asked over and over; no question of it may be left lying
    // above the next page.
    await expect.poll(() => stage.page.getByRole("dialog").count()).toBe(0);
    // Going back runs the script anew, so the page gets stuck a second time.
    view.goBack();
    await expect.poll(isStuck).toBe("stuck");
    const last = () => events.findLast(({ kind }) => kind === "state");
    // A stuck page cannot be asked for its address, so the test reads it from the events.
    await expect.poll(last).toMatchObject({ url: site });
  },
);

test("a page asks the user also after a server has been silent twice", async () => {
  let silences = 0;
  const site = await serveSite(({ url }, response) => {
    // The request is counted but gets no answer, and the page before stays in view while the
    // browser waits.
    if (url === "/silent") silences += 1;
    else {
      response.setHeader("content-type", "text/html");
      response.end(`<button onclick="document.title = confirm('Delete everything?')">`);
    }
  });
  const { view, events } = await openTab(site);
  // A page answers nothing while the next one is awaited.
  const button = await place(view, "button");
  for (const times of [1, 2]) {
    // The wait for a load that is replaced or left hanging may fail, which is of no interest here.
    view.load(`${site}silent`).catch(() => undefined);
    // The second load must not start before the first has reached the server, or there would be no
    // two silences.
    await expect.poll(() => silences).toBe(times);
  }
  // `click` would ask the page for the place of the button and wait in vain, hence the coordinates
  // measured beforehand.
  await stage.page.mouse.click(button.x, button.y);
  await stage.page.getByRole("button", { name: "Cancel" }).click();
  const last = () => events.findLast(({ kind }) => kind === "state");
  // Cancel makes `confirm` return false, which becomes the title. It is read from the events
  // because the page still answers nothing.
  await expect.poll(last).toMatchObject({ title: "false" });
});

test("a busy page on which the user stays loses nothing", async () => {
  let uploads = 0;
  const site = await serveSite(({ url }, response) => {
    response.setHeader("content-type", "text/html");
    if (url === "/upload") {
      uploads += 1;
      // The answer takes two seconds, so the upload is still under way when the test first tries
      // to leave.
      return setTimeout(() => response.end(), 2000);
    }
    // Typing starts an upload and, 50 ms later, a second of work that blocks the page. Whoever
    // wants to leave waits for another 200 ms of work before the question comes.
    response.end(`<textarea></textarea><script>
      const work = (ms) => { for (const end = Date.now() + ms; Date.now() < end; ); };
      oninput = () => {
        fetch("/upload", { method: "POST" }).then(() => { document.title = "sent"; });
        setTimeout(work, 50, 1000);
      };
      onbeforeunload = (event) => { work(200); event.preventDefault(); };
    </script>`);
  });
  const { view } = await openTab(site);
  await click(view, "textarea");
  await stage.page.keyboard.type("a");
  await expect.poll(() => uploads).toBe(1);
  const later = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  // The upload has just arrived; after these 100 ms the long work should have begun, so the page
  // is busy when it is to be left.
  await later(100);
  // Does not wait, since the load cannot end before the question is answered, and staying may make
  // it fail.
  const leave = (path: string) => void view.load(`${site}${path}`).catch(() => undefined);
  const stay = stage.page.getByRole("button", { name: "Stay" });
  leave("one");
  await stay.click();
  // The title changes only if the upload has outlived the attempt to leave.
  await expect.poll(title(view)).toBe("sent");

  // The second comes just before the question, which the user thinks over.
  leave("one");
  // Shorter than the 200 ms that the page works before it asks, so the second address arrives
  // before the question.
  await later(100);
  leave("two");
  // The user takes four seconds, and a page that is waiting for an answer must not be given up as
  // stuck.
  await later(4000);
  await stay.click();
  expect(await title(view)()).toBe("sent");
});

test.each(["an address", "a link"])(
  "Reload asks once more for the page that %s leads to while it is awaited",
  async (from) => {
    let requests = 0;
    const site = await serveSite(({ url }, response) => {
      response.setHeader("content-type", "text/html");
      // The first page holds the link for the second case; the first case loads the slow address
      // directly.
      if (url !== "/slow") return response.end(`<a href="/slow">slow</a>`);
      requests += 1;
      // As a development server that is being started anew.
      if (requests === 3) response.end("<title>there</title>");
    });
    const { view } = await openTab(site);
    let loaded: Promise<void> | undefined;
    if (from === "an address") loaded = view.load(`${site}slow`);
    else await click(view, "a");
    // Each reload waits for the request before it to arrive: the first follows request 1 and the
    // second request 2. Request 3 is then the one that gets an answer.
    for (const times of [1, 2]) {
      await expect.poll(() => requests).toBe(times);
      view.reload();
    }
    await expect.poll(title(view)).toBe("there");
    // Whoever has sent the tab there hears of the page, and not of the requests before.
    await loaded;
  },
);

test("a page's question is answered by whoever listens, else by the user", async () => {
  const { view, events } = await openTab(
    await servePages({ "/": `<button onclick="document.title = prompt('Who?', 'me')">` }),
  );
  // `on` returns the function that ends the listening. While it listens, the prompt is answered
  // with "agent" and no user is needed.
  const stop = view.on((event) => {
    if (event.kind === "question") event.question.answer(true, "agent");
  });
  await click(view, "button");
  await expect.poll(title(view)).toBe("agent");
  stop();
  await click(view, "button");
  const field = stage.page.getByRole("dialog").getByRole("textbox");
  await field.fill("user");
  // With a click on its text or beside it the keyboard stays where it is.
  await stage.page.getByText("Who?").click();
  // The field held "user" and must still have the keyboard after the click on the text, so "s"
  // goes to its end. Enter after the next click must find the dialog in the same way.
  await stage.page.keyboard.type("s");
  await stage.page.mouse.click(PLACE.x + 20, PLACE.y + PLACE.height - 20);
  await stage.page.keyboard.press("Enter");
  await expect.poll(title(view)).toBe("users");
  // The collected events hold both questions, the one that the listener answered and the one left
  // to the user.
  expect(events.filter(({ kind }) => kind === "question")).toHaveLength(2);
});

/** Its title is what was signed in with. */
const serveStaff = () =>
  serveSite(({ headers }, response) => {
    // The header is the word "Basic" and the Base64 form of name and password, joined by a colon.
    // Without a header the second part is empty, and the answer is 401 with a realm, which makes a
    // browser ask.
    const [, secret = ""] = headers.authorization?.split(" ") ?? [];
    response.writeHead(secret ? 200 : 401, {
      "content-type": "text/html",
      "www-authenticate": 'Basic realm="Staff"',
    });
    response.end(`<title>${Buffer.from(secret, "base64")}</title>`);
  });

test("a password in an address is for the site alone", async () => {
  const site = await serveStaff();
  const { events } = await openTab(site.replace("//", "//me:word@"));
  const last = { url: site, title: "me:word" };
  await expect.poll(() => events.findLast(({ kind }) => kind === "state")).toMatchObject(last);
  // An address that still carried the password would contain "word@". The title "me:word" does
  // not, so it may appear in the events.
  expect(JSON.stringify(events)).not.toContain("word@");
});

test("a site that asks for a password gets the user's", async () => {
  const site = await serveStaff();
  const { view } = await stage.open({ kind: "tab", id: crypto.randomUUID() });
  // Not awaited yet: the load ends only after the dialog below has been answered.
  const loaded = view.load(site);
  const dialog = stage.page.getByRole("dialog");
  await dialog.getByLabel("User name").fill("me");
  await dialog.getByLabel("Password").fill("word");
  // What was selected is taken back from the browser before the question goes.
  await stage.page.keyboard.press("Control+a");
  await dialog.getByRole("button", { name: "Sign in" }).click();
  await loaded;
  await expect.poll(title(view)).toBe("me:word");
});

test("a site that refuses a password is asked about again", async () => {
  const right = `Basic ${btoa("me:right")}`;
  const site = await serveSite(({ headers }, response) => {
    response.writeHead(headers.authorization === right ? 200 : 401, {
      "content-type": "text/html",
      "www-authenticate": 'Basic realm="Staff"',
    });
    response.end("<title>in</title>");
  });
  const { view } = await stage.open({ kind: "tab", id: crypto.randomUUID() });
  const loaded = view.load(site);
  // Waiting for an empty field keeps the second round from filling in the first dialog, which
  // still holds "wrong" until it is gone.
  for (const word of ["wrong", "right"]) {
    // The dialog comes anew, with empty fields.
    await expect.poll(() => stage.page.getByLabel("Password").inputValue()).toBe("");
    await stage.page.getByLabel("User name").fill("me");
    await stage.page.getByLabel("Password").fill(word);
    await stage.page.getByLabel("Password").press("Enter");
  }
  await loaded;
  await expect.poll(title(view)).toBe("in");
});

test("one sign-in counts for all that a page shows of a site", async () => {
  const pictures = Array.from({ length: 12 }, (_picture, at) => `<img src="/${at}">`);
  let served = 0;
  const site = await serveSite(({ url, headers }, response) => {
    // The page itself is open to everyone, while its pictures want a sign-in, so twelve requests
    // may be refused at about the same time.
    const isOpen = url === "/" || headers.authorization !== undefined;
    response.writeHead(isOpen ? 200 : 401, {
      "content-type": "text/html",
      "www-authenticate": 'Basic realm="Staff"',
    });
    if (isOpen) served += 1;
    // The empty icon spares the server a request of the browser for one, which would upset the
    // count.
    response.end(isOpen ? `<link rel=icon href=data:,>${pictures.join("")}` : "");
  });
  const { view } = await stage.open({ kind: "tab", id: crypto.randomUUID() });
  const loaded = view.load(site);
  // Signs in with empty fields. That is enough, since the server checks just whether the header is
  // there.
  await stage.page.getByLabel("User name").press("Enter");
  await loaded;
  await expect.poll(() => served).toBe(1 + pictures.length);
  expect(await stage.page.getByRole("dialog").count()).toBe(0);
});

test("frames of other sites are listed with the page's own, each behind the one around it", async () => {
  const site = await serveSite(({ url }, response) => {
    response.setHeader("content-type", "text/html");
    const other = site.replace("127.0.0.1", "localhost");
    response.end(url === "/" ? `<iframe src="${other}a"></iframe><iframe src="/b"></iframe>` : url);
  });
  const { view } = await openTab(site);
  const paths = async () => {
    const frames = await view.frames();
    const expression = "location.pathname";
    const answers = frames.map(async ({ id, send }) => {
      // Frames of one site can share a connection, where a plain evaluation would run in the
      // outermost of them. A context made for the frame's id makes sure that the right one
      // answers.
      const { executionContextId: contextId } = await send("Page.createIsolatedWorld", {
        frameId: id,
      });
      return (await send("Runtime.evaluate", { expression, contextId })).result.value;
    });
    // `Promise.all` keeps the order of the frames, whichever answers first, as in "/,/a,/b".
    return (await Promise.all(answers)).join();
  };
  // Asking a frame that is just being replaced may fail, and then the poll tries again. The page
  // must come first; its two frames may come in either order.
  await expect.poll(() => paths().catch(() => "")).toMatch(/^\/,(\/a,\/b|\/b,\/a)$/);
});

test("a page comes back when the browser of all tabs has ended by itself", async () => {
  const site = await servePages({ "/": "<title>here</title>" });
  const { view } = await openTab(site);
  await expect.poll(title(view)).toBe("here");
  // All that it has started say what they are for.
  const isBrowser = (pid: string) =>
    !readFileSync(`/proc/${pid}/cmdline`, "utf8").includes("--type=");
  // The other processes of Chromium have `--type=` in their command line, so the one without it is
  // the browser itself.
  const browser = processesOf(`${stage.profileFolder}-tabs`).find(isBrowser);
  process.kill(Number(browser), "SIGKILL");
  await stage.page.getByRole("button", { name: "Reload" }).click();
  // Evaluation may fail while there is no browser yet; the empty string lets the poll go on.
  await expect.poll(() => title(view)().catch(() => "")).toBe("here");
  // The new browser has to be told the size of the place again.
  await expect.poll(() => run(view, "innerWidth")).toBe(PLACE.width);
});

test("a server of this machine that speaks no HTTPS shows its page, also once it has started", async () => {
  const server = createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end("<title>here</title>");
  });
  // Port 0 lets the system choose. The number is then used a second time, so that the server comes
  // back where it was missed.
  const listen = (port = 0) =>
    new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  await listen();
  const { port } = server.address() as AddressInfo;
  // Frees the port again, which makes the first load fail with a refused connection.
  server.close();
  const { view, events } = await stage.open({ kind: "tab", id: crypto.randomUUID() });
  await expect(view.load(`https://localhost:${port}/`)).rejects.toThrow("ERR_CONNECTION_REFUSED");
  await listen(port);
  onTestFinished(() => void server.close());
  // Repeats the address that failed. It still says https, which this server does not speak, so the
  // page can only come over http.
  view.reload();
  await expect.poll(title(view)).toBe("here");
  // The failed attempt must not remain as a step to go back to.
  const last = { url: `http://localhost:${port}/`, canGoBack: false };
  await expect.poll(() => events.findLast(({ kind }) => kind === "state")).toMatchObject(last);
});

test("sign-ins stay when the last tab closes", async () => {
  // One entry for each request, undefined where no cookie came along. The empty icon in the page
  // keeps the browser from asking for one, so entry 0 is the first visit and entry 1 the second.
  const sent: (string | undefined)[] = [];
  const address = await serveSite(({ headers }, response) => {
    sent.push(headers.cookie);
    // The first cookie has no age and would normally go when the browser ends; the second lasts.
    // Both have to be there on the second visit.
    response.setHeader("set-cookie", ["visit=1", "account=2; max-age=9999"]);
    response.setHeader("content-type", "text/html");
    response.end("<link rel=icon href=data:,>");
  });
  // Cookies are kept for a folder of a host, whatever the port: another run has none there.
  const site = `${address}${crypto.randomUUID()}/`;
  const first = await openTab(site);
  first.view.destroy();
  await openTab(site);
  expect(sent[0]).toBeUndefined();
  // Sorted, because the order in which the browser sends them does not matter here.
  expect(sent[1]?.split("; ").sort()).toEqual(["account=2", "visit=1"]);
});
