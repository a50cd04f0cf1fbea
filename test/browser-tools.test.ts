import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { BrowserEvent } from "../common/views";
import type { App } from "./app";
import { hear, openChat, send } from "./chat-app";

declare global {
  interface Window {
    tabEvents: BrowserEvent[];
  }
}

/** Says in its last paragraph what has happened to it. */
const SHOP = `<!doctype html><title>Shop</title>
<label for="name">Your name</label><input id="name">
<input type="password" value="hunter2" aria-label="Secret">
<select aria-label="Size"><option value="s">Small</option><option value="l">Large</option></select>
<input type="file" aria-label="Photo">
<button onclick="say('Hello ' + document.querySelector('#name').value)">Greet</button>
<button onclick="say(confirm('Really buy?') ? 'Bought' : 'Kept')">Buy</button>
<iframe src="/inner" width="300" height="100"></iframe>
<p>Welcome</p>
<script>
  const say = (text) => { document.querySelector("p").textContent = text; };
  const [name, , photo] = document.querySelectorAll("input");
  name.onkeydown = ({ key, keyCode }) => say(key + " " + keyCode);
  photo.onchange = async () => say(photo.files[0].name + ": " + await photo.files[0].text());
  document.querySelector("select").onchange = ({ target }) => say("Size " + target.value);
</script>`;
const INNER = `<title>Inner</title><button onclick="parent.say('From within')">In</button>`;

async function openShop(): Promise<string> {
  const server = createServer((request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(request.url === "/inner" ? INNER : SHOP);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

const TAB = "11111111-1111-4111-8111-111111111111";

/** A browser tab as the editor opens one, in a place of its own. */
const openTab = ({ page }: App, url: string) =>
  page.evaluate(
    async ([sessionId, address]) => {
      window.tabEvents = [];
      vantor.browser.onEvent((event) => window.tabEvents.push(event));
      const place = Object.assign(document.createElement("div"), {
        style: "position: fixed; inset: 100px 500px 100px 300px",
      });
      place.dataset.view = sessionId;
      document.body.append(place);
      await vantor.browser.create({ sessionId });
      await vantor.browser.attach({ sessionId });
      await vantor.browser.navigate({ sessionId, url: address });
    },
    [TAB, url] as const,
  );

const grant = ({ page }: App, shared: boolean, control: boolean) =>
  page.evaluate((request) => vantor.browser.setGrant(request), {
    sessionId: TAB,
    shared,
    control,
  });

/** One turn with these calls. Settles with the answers when it is over. */
async function callAll(app: App, ...calls: Record<string, unknown>[]) {
  await app.page.evaluate(() => {
    window.heard = [];
  });
  const steps = calls.map((args) => {
    const isLook = ["snapshot", "list", "context"].includes(String(args.op));
    return { callTool: isLook ? "vantor_browser" : "vantor_browser_control", with: args };
  });
  await send(app, "execute", ...steps);
  return async () => {
    await hear(app, "Completed");
    const texts = await app.page.evaluate(() =>
      window.heard.flatMap((event) => ("text" in event ? [event.text] : [])),
    );
    return texts.filter((text) => text.startsWith("{")).map((text) => JSON.parse(text));
  };
}

interface Node {
  ref: string;
  tag: string;
  name: string;
  text: string;
  value: string;
}

test("an agent looks at a tab and operates it, as far as the user allows it", async () => {
  const { app, project } = await openChat({ isAllowed: true });
  const photo = join(project, "photo.txt");
  writeFileSync(photo, "A cat");
  await openTab(app, await openShop());
  const snapshot = { op: "snapshot" };
  const [hidden] = await (await callAll(app, snapshot))();
  expect(hidden).toMatchObject({ error_code: "tab_not_shared" });

  await grant(app, true, true);
  const [{ generation, page }] = await (await callAll(app, snapshot))();
  expect(page).toMatchObject({ title: "Shop", url: expect.stringMatching(/^http:/) });
  const find = (name: string) =>
    page.nodes.find(
      (node: Node) => node.tag !== "label" && [node.name, node.text].includes(name),
    ) ?? {};
  expect(find("Secret").value).toBe("[REDACTED]");
  const on = (name: string, op: string, more = {}) => ({
    op,
    element: find(name).ref,
    generation,
    ...more,
  });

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
    on("Photo", "files", { paths: [photo] }),
    snapshot,
  );
  const card = app.page.getByRole("group", { name: "Broker approval" });
  await card.getByText("Browser fill on 127.0.0.1").waitFor();
  await card.getByText("Your name").waitFor();
  await card.getByText("Remember this decision").click();
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  await card.getByText("Browser upload of 1 file(s)").waitFor();
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  const answers = await work();
  const said = answers.flatMap((answer) => answer.page?.nodes.at(-1).text ?? []);
  expect(said).toEqual(["Hello Ada", "Size l", "Backspace 8", "photo.txt: A cat"]);
  const fields = answers.flatMap((answer) => answer.page?.nodes[1].value ?? []);
  expect(fields).toEqual(["Ada", "Ada", "Ad", "Ad"]);
});
