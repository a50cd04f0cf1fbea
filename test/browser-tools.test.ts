/*
 * Lets a scripted agent look at and operate real pages in a browser tab, each served by a small
 * local server of the test. One app serves all tests: `openTab` replaces the last test's tab,
 * `share` grants the agent access to it, and `callAll` sends a turn of tool calls. That turn is
 * awaited in two steps, so that a test can answer approval cards between sending and reading. Tab
 * events gather in `window.tabEvents`, which tells when a page has loaded.
 */
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import type { BrowserEvent } from "../common/views";
import type { App } from "./app";
import { callAll } from "./browser-calls";
import { openChat, prepareHome } from "./chat-app";
import { testCertificate, testKey } from "./fakes/mcp-tls";
import { temporaryFolder } from "./temporary-folder";

declare global {
  interface Window {
    /**
     * Holds what has happened since `openTab`, or the test itself, last emptied it. Waiting for a
     * title relies on that.
     */
    tabEvents: BrowserEvent[];
  }
}

/** Says in its last paragraph what has happened to it. */
const SHOP = `<!doctype html><title>Loading</title>
<label for="name">Your name</label><input id="name">
<input type="password" value="hunter2" aria-label="Secret">
<select aria-label="Size"><option value="s">Small</option><option value="l">Large</option></select>
<input type="file" aria-label="Photo">
<a href="/help" target="_blank">Help</a>
<button onclick="say('Hello ' + document.querySelector('#name').value)">Greet</button>
<button title="By post" onclick="say(confirm('Really buy?') ? 'Bought' : 'Kept')">Buy</button>
<button onclick="say(prompt('How many?', 'one'))">Count</button>
<iframe src="/inner" width="300" height="50"></iframe>
<iframe src="OTHER/inner" width="300" height="50"></iframe>
<p>Welcome</p>
<script>
  // With its frames.
  onload = () => { document.title = "Shop"; };
  open("/advertisement");
  const say = (text) => { document.querySelector("p").textContent = text; };
  const [name, secret, photo] = document.querySelectorAll("input");
  // As a click on "Show" does.
  secret.type = "text";
  onmessage = ({ data, origin }) => say(data + (origin === location.origin ? " here" : " there"));
  name.onkeydown = ({ key, keyCode }) => say(key + " " + keyCode);
  photo.onchange = async () => say(photo.files[0].name + ": " + await photo.files[0].text());
  document.querySelector("select").onchange = ({ target }) => say("Size " + target.value);
</script>`;
/**
 * Posts its whole value at each input, not just the new character: after "b", typing "c" reports
 * "bc".
 */
const INNER = `<title>Inner</title><input aria-label="Within" oninput="parent.postMessage(value, '*')">`;

async function openShop(): Promise<string> {
  const server = createServer((request, response) => {
    response.setHeader("Content-Type", "text/html");
    // To the browser it is another site, which gets a process of its own.
    const other = `http://localhost:${request.socket.localPort}`;
    // Every path but `/inner` gets the shop, `/help` and `/advertisement` included. `replace`
    // changes the first match only, which is enough for the one frame that needs the other host.
    response.end(request.url === "/inner" ? INNER : SHOP.replace("OTHER", other));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

let app: App;
let project: string;
const home = temporaryFolder(afterAll);
beforeAll(async () => {
  // `openChat` prepares a home only when it is given none, so the project's grant has to be
  // written here.
  await prepareHome({ home, isAllowed: true });
  ({ app, project } = await openChat({ home }));
  await app.page.evaluate(() => {
    vantor.browser.onEvent((event) => window.tabEvents.push(event));
    const place = Object.assign(document.createElement("div"), {
      id: "web-page",
      style: "position: fixed; inset: 100px 500px 100px 300px",
    });
    document.body.append(place);
  });
});
// `openChat` stops its app by itself only when called within a test. This one was opened in
// `beforeAll`, so it has to be stopped here.
afterAll(() => app.stop());
// A turn that the last test has left, with what it asks of the user.
beforeEach(() => app.page.evaluate(() => vantor.agent.cancel()));

/** A browser tab as the editor opens one, in a place of its own, where it follows the last test's. */
const openTab = (url: string) =>
  app.page.evaluate(async (address) => {
    const place = document.querySelector("#web-page") as HTMLElement;
    const last = place.dataset.view;
    const sessionId = crypto.randomUUID();
    // The element also remembers the session: `share` and the next `openTab` read its id from
    // here.
    place.dataset.view = sessionId;
    await vantor.browser.create({ sessionId });
    // Not before, since the browser of all tabs ends with the last one.
    if (last) await vantor.browser.destroy({ sessionId: last });
    // Emptied after the old tab is gone and before the new one navigates, so that a title of the
    // last page can't end a wait too early.
    window.tabEvents = [];
    await vantor.browser.attach({ sessionId });
    await vantor.browser.navigate({ sessionId, url: address });
  }, url);

/** Lets agents see the tab and operate it. */
const share = () =>
  app.page.evaluate(async () => {
    const sessionId = document.querySelector<HTMLElement>("#web-page")?.dataset.view ?? "";
    await vantor.browser.setGrant({ sessionId, shared: true, control: true });
  });

interface Node {
  ref: string;
  tag: string;
  name: string;
  text: string;
  value: string;
}

/** The shop in a tab, which the agent may operate. */
async function openShopTab() {
  await openTab(await openShop());
  // The title turns from "Loading" to "Shop" at the load event, which waits for both frames. An
  // earlier snapshot could miss their fields.
  await app.page.waitForFunction(() =>
    window.tabEvents.some((event) => event.kind === "state" && event.title === "Shop"),
  );
  // The inner await ends once the turn is sent, the outer one once it is completed and its answers
  // are read. This snapshot has to come before `share`, since it checks that an unshared tab stays
  // hidden.
  const [hidden] = await (await callAll(app, { op: "snapshot" }))();
  expect(hidden).toMatchObject({ error_code: "tab_not_shared" });
  await share();
  // Element refs go back to the tools together with the generation of the snapshot they came from,
  // so both are kept from this one answer.
  const [{ generation, page }] = await (await callAll(app, { op: "snapshot" }))();

  // A label bears the same text as its field. Without the filter "Your name" would find the label
  // first, and `on` takes the first match.
  const all = (name: string): Node[] =>
    page.nodes.filter(
      (node: Node) => node.tag !== "label" && [node.name, node.text].includes(name),
    );
  const on = (name: string, op: string, more = {}) => {
    const [found] = all(name);
    return { op, element: found?.ref, generation, ...more };
  };
  const card = app.page.getByRole("group", { name: "Broker approval" });
  // Answers one card, and waits until it shows the text. With `forAll` the box has to be ticked
  // before Allow, as that closes the question.
  const allow = async (text: string, { forAll = false } = {}) => {
    await card.getByText(text).first().waitFor();
    if (forAll) await card.getByText("Remember this decision").click();
    await card.getByRole("button", { name: "Allow" }).press("Enter");
  };
  return { page, generation, all, on, allow };
}

/** What the shop has said in each snapshot. */
const said = (answers: { page?: { nodes: Node[] } }[]) =>
  answers.flatMap(({ page }) => page?.nodes.find(({ tag }) => tag === "p")?.text ?? []);

test("an agent looks at a tab and operates it, as far as the user allows it", async () => {
  const { page, generation, all, on, allow } = await openShopTab();
  const photo = join(project, "photo.txt");
  writeFileSync(photo, "A cat");
  expect(page).toMatchObject({ title: "Shop", url: expect.stringMatching(/^http:/) });
  // The page's script has already made this a plain text field, and still its value must not reach
  // the agent.
  expect(all("Secret")).toMatchObject([{ value: "[REDACTED]" }]);
  expect(all("Within")).toMatchObject([{ ref: "f1:el_1" }, { ref: "f2:el_1" }]);

  const snapshot = { op: "snapshot" };
  // Both frames hold the same field, in page order: `here` is in the frame of the tab's own
  // origin, `there` in the one on localhost.
  const [here, there] = all("Within").map(({ ref: element }) => ({ element, generation }));
  // Each snapshot reads the paragraph before the next action overwrites it. Filling "Ad" and
  // typing "a" gives "Ada", which Greet puts into "Hello Ada"; choosing by the label "large"
  // reports the option's value, "l".
  const work = await callAll(
    app,
    on("Your name", "fill", { value: "Ad" }),
    on("Your name", "type", { value: "a" }),
    on("Greet", "click"),
    snapshot,
    on("Size", "select", { value: "large" }),
    snapshot,
    on("Your name", "press", { key: "Backspace" }),
    snapshot,
    { op: "type", value: "a", ...here },
    snapshot,
    { op: "type", value: "b", ...there },
    snapshot,
    { op: "press", key: "c", ...there },
    snapshot,
    on("Photo", "files", { paths: [photo] }),
    snapshot,
    { op: "files", paths: [photo], ...there },
    on("Help", "click"),
  );
  // Three answers must do for the whole turn. The remembered one covers the clicks, keys and
  // typing that follow, even in the other site's frame, but an upload asks again, and so does the
  // next one into that frame. One more question would leave the turn waiting.
  await allow("Browser fill on 127.0.0.1", { forAll: true });
  await allow("Browser upload of 1 file(s)");
  // It would go to another site than the tab's.
  await allow(", in a frame of localhost:");
  const answers = await work();
  expect(said(answers)).toEqual([
    "Hello Ada",
    "Size l",
    "Backspace 8",
    "a here",
    "b there",
    "bc there",
    "photo.txt: A cat",
  ]);
  const opened = await app.page.evaluate(() =>
    window.tabEvents.flatMap((event) => (event.kind === "openTab" ? event.url : [])),
  );
  // Exactly one address: the click on Help asks for a new tab, while the advertisement that the
  // page opens by itself while loading does not.
  expect(opened).toEqual([expect.stringMatching("/help$")]);
});

test("an agent answers the dialogs that it raises", async () => {
  const { on, allow } = await openShopTab();
  // The first decision answers a dialog that is already open. The dismissal is sent before the
  // second click on Buy and holds for the dialog which that click raises, so the snapshot right
  // after it reads "Kept". Accepting a prompt without a value takes its default, "one".
  const work = await callAll(
    app,
    on("Buy", "click"),
    { op: "snapshot" },
    { op: "dialog", decision: "accept" },
    { op: "snapshot" },
    { op: "dialog", decision: "dismiss" },
    on("Buy", "click"),
    { op: "snapshot" },
    on("Count", "click"),
    { op: "dialog", decision: "accept" },
    { op: "snapshot" },
    on("Count", "click"),
    { op: "dialog", decision: "accept", value: "two" },
    { op: "snapshot" },
  );
  await allow('"element_name": "Buy"', { forAll: true });
  // Remembering the click on Buy covers the later clicks, but each acceptance of a dialog asks
  // anew. Dismissing one asks nothing, so no answer is planned for it.
  for (const question of ["Really buy?", "How many?", "value_characters"]) await allow(question);
  const answers = await work();
  // The click returns while its dialog is still open. Until that is answered, a snapshot is
  // refused.
  expect(answers[0]).toMatchObject({ ok: true, dialog: { message: "Really buy?" } });
  expect(answers[1]).toMatchObject({ ok: false, error_code: "dialog_open" });
  expect(said(answers)).toEqual(["Bought", "Kept", "one", "two"]);
});

test("a redirect leads an agent to another site only when the user allows it, or typed it", async () => {
  const server = createServer((request, response) => {
    response.setHeader("Content-Type", "text/html");
    // With the dot at its end it is a host of its own, which needs no entry anywhere.
    const other = `http://localhost.:${request.socket.localPort}/account`;
    // The title is the path requested, so "/account" shows that the redirect has been followed to
    // the other host.
    if (request.url === "/out") response.writeHead(302, { location: other });
    response.end(`<title>${request.url}</title>`);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const shows = (path: string) =>
    app.page.waitForFunction(
      (title) => window.tabEvents.some((event) => event.kind === "state" && event.title === title),
      path,
    );
  await openTab(`${site}/shop`);
  await shows("/shop");
  await share();
  // The navigation itself succeeds without a question, since its address is on the tab's site.
  // Only the look at the page it ends on needs approval.
  const [navigated] = await (await callAll(app, { op: "navigate", url: `${site}/out` }))();
  expect(navigated).toMatchObject({ ok: true });
  await shows("/account");
  // Kept unfinished on purpose: the turn can't complete before its card is answered below.
  const look = await callAll(app, { op: "snapshot" });
  const card = app.page.getByRole("group", { name: "Broker approval" });
  await card.getByText("Lets agents go on to localhost.:").waitFor();
  await card.getByRole("button", { name: "Block" }).press("Enter");
  expect(await look()).toMatchObject([{ error_code: "USER_DECLINED" }]);

  const typed = `${site}/out`.replace("//", "//me:word@");
  // Calls the browser directly instead of through a tool, as when the user enters the address,
  // here with a user name and password in it.
  await app.page.evaluate(async (url) => {
    // Otherwise the "/account" of the first visit would end the wait below at once.
    window.tabEvents = [];
    const sessionId = document.querySelector<HTMLElement>("#web-page")?.dataset.view ?? "";
    await vantor.browser.navigate({ sessionId, url });
  }, typed);
  await shows("/account");
  // No card is answered here, so the snapshot has to pass without one.
  const [seen] = await (await callAll(app, { op: "snapshot" }))();
  expect(seen).toMatchObject({ ok: true, page: { title: "/account" } });
});

test("an agent can't go on past the browser's warning of a bad certificate", async () => {
  const server = createSecureServer({ cert: testCertificate, key: testKey }, (_request, response) =>
    response.end("<title>Trap</title>"),
  );
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  await openTab(`https://127.0.0.1:${port}/`);
  await share();
  const look = async () => {
    const [{ generation, page }] = await (await callAll(app, { op: "snapshot" }))();
    return { generation, nodes: (page?.nodes ?? []) as Node[] };
  };
  // The warning takes a moment to appear, so snapshots are repeated until its button is among the
  // nodes. An answer without a page counts as no nodes.
  await expect.poll(async () => (await look()).nodes.map(({ text }) => text)).toContain("Advanced");
  const { generation, nodes } = await look();
  const button = nodes.find(({ text }) => text === "Advanced");
  // The agent may read the warning but neither click nor press a key on it, not even with a valid
  // ref and generation.
  const calls = [
    { op: "click", element: button?.ref, generation },
    { op: "press", key: "t", generation },
  ];
  for (const answer of await (await callAll(app, ...calls))()) {
    expect(answer).toMatchObject({ ok: false, error_code: "execution_failed" });
  }
});

test("an advertisement that hangs keeps no agent from the page around it", async () => {
  const server = createServer((request, response) => {
    response.setHeader("Content-Type", "text/html");
    // Another site runs in a process of its own, so its endless loop leaves the page around it
    // able to respond.
    const other = `http://localhost:${request.socket.localPort}/hang`;
    const hang = "<script>setTimeout(() => { document.title = 'Hangs'; while (true); })</script>";
    const page = `<title>News</title><button onclick="textContent='Read'">Open</button>`;
    response.end(request.url === "/hang" ? hang : `${page}<iframe src="${other}"></iframe>`);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  await openTab(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await share();
  const texts = async () => {
    const [{ page }] = await (await callAll(app, { op: "snapshot" }))();
    return page?.nodes.map(({ text }: Node) => text);
  };
  // The hung frame adds nothing to the nodes, and the snapshot still completes with the button of
  // the outer page.
  await expect.poll(texts).toEqual(["Open"]);
});
