import { PassThrough } from "node:stream";
import { expect, test, vi } from "vitest";
import { connectBrowser } from "./browser-connection";
import type { GuardedFrame } from "./guarded-frames";
import type { LayerOperations } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { createPreviewFrames } from "./preview-frames";

test("pictures wait until the browser has taken those before, but never for another preview's", async () => {
  const input = new PassThrough();
  const output = new PassThrough();
  const connection = connectBrowser(input, output);
  const taken = new Map<string, number>();
  let written = "";
  input.on("data", (text) => {
    const messages = (written + text).split("\0");
    written = messages.pop() ?? "";
    for (const { id, method, params } of messages.map((each) => JSON.parse(each))) {
      if (method === "Fetch.fulfillRequest") taken.set(params.requestId, id);
    }
  });
  const say = (message: object) => output.write(`${JSON.stringify(message)}\0`);

  const world = { call: async () => undefined, tell: () => undefined };
  const previews = createPreviewFrames(
    connection.session("page"),
    world as unknown as PageWorld<LayerOperations>,
  );
  const ask = (sessionId: string, resourceType: string, name: string) => {
    const request = {
      url: `https://${sessionId}.vantor-preview.internal/doc/${name}`,
      headers: {},
    };
    return { requestId: `${sessionId} ${name}`, frameId: sessionId, resourceType, request };
  };
  async function open(id: string) {
    const body = Buffer.from("text");
    const serve = async () => ({ status: 200, headers: {}, body });
    const view = await previews.create({ kind: "preview", id, shows: "html", serve });
    previews.answerRequest(ask(id, "Document", "a.html") as never);
    await vi.waitFor(() => expect(taken.has(`${id} a.html`)).toBe(true));
    previews.attached({ id, outerId: id, session: connection.session(id) } as GuardedFrame);
    for (const name of ["1", "2", "3", "4"]) {
      say({ sessionId: id, method: "Fetch.requestPaused", params: ask(id, "Image", name) });
    }
    return view;
  }
  const sent = () => [...taken.keys()].filter((name) => !name.endsWith(".html"));

  const first = await open("a");
  await vi.waitFor(() => expect(sent()).toEqual(["a 1", "a 2"]));
  const second = await open("b");
  await vi.waitFor(() => expect(sent()).toEqual(["a 1", "a 2", "b 1", "b 2"]));
  // Refused, since the player has jumped meanwhile: that counts as well.
  const gone = { message: "Invalid InterceptionId." };
  say({ id: taken.get("b 1"), error: gone });
  await vi.waitFor(() => expect(sent().slice(4)).toEqual(["b 3"]));
  const third = await open("c");
  await vi.waitFor(() => expect(sent().slice(5)).toEqual(["c 1", "c 2"]));
  // Loaded anew: the next pictures wait for none of those before.
  const fourth = await open("d");
  await vi.waitFor(() => expect(sent().slice(7)).toEqual(["d 1", "d 2"]));
  for (const [type, name] of Object.entries({ Document: "b.html", Image: "5" })) {
    say({ sessionId: "d", method: "Fetch.requestPaused", params: ask("d", type, name) });
    await vi.waitFor(() => expect(taken.has(`d ${name}`)).toBe(true));
  }
  // Closed half-way, or crashed: what is left is neither read nor sent.
  first.destroy();
  connection.forget("a");
  say({ sessionId: "c", method: "Inspector.targetCrashed" });
  for (const name of ["c 1", "c 2", "d 1", "d 2"]) say({ id: taken.get(name), error: gone });
  say({ id: taken.get("b 2"), result: {} });
  await vi.waitFor(() => expect(sent().slice(9)).toEqual(["d 5", "b 4"]));
  for (const view of [second, third, fourth]) view.destroy();
});
