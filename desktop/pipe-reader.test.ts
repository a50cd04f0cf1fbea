/*
 * Feeds raw bytes to connectBrowser and looks at what its listeners and callers get. One test has
 * uploads emptied in a large message about a paused request, and left alone elsewhere. The other
 * lets an answer outgrow the longest string and expects the next one to arrive still.
 */
import { PassThrough } from "node:stream";
import { expect, test, vi } from "vitest";
import { connectBrowser } from "./browser-connection";

/**
 * Shares no factor with the 26 bytes that the trick takes as JSON, so the cuts fall at every place
 * in it, also between a backslash and its sign.
 */
const PIECE_BYTES = 4099;

function connect() {
  const output = new PassThrough();
  const { browser } = connectBrowser(new PassThrough(), output);
  const say = (message: object) => {
    const bytes = Buffer.from(`${JSON.stringify(message)}\0`);
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      output.emit("data", bytes.subarray(at, at + PIECE_BYTES));
    }
  };
  return { browser, output, say };
}

test("an upload is left out of the message about its request, whatever the page has written there", () => {
  const { browser, say } = connect();
  const onRequest = vi.fn();
  const onPicture = vi.fn();
  browser.on("Fetch.requestPaused", onRequest);
  browser.on("Page.screencastFrame", onPicture);
  const trick = `\\"}],"postData":"é\\`;
  // 7.8 MB as JSON, past the 4 MiB above which the reader looks into a message.
  const upload = trick.repeat(300_000);
  const request = {
    url: `http://a/?${trick}`,
    headers: { hasPostData: trick, postData: "x", postDataEntries: "[{", initialPriority: "}" },
    postData: upload,
    hasPostData: true,
    postDataEntries: [{ bytes: upload }, { bytes: "YQ==" }],
    initialPriority: "High",
  };
  const rest = { frameId: "postData", responseHeaders: [{ name: "postData", value: trick }] };
  say({ method: "Fetch.requestPaused", params: { requestId: "1", request, ...rest } });
  // The list itself stays: only the texts within it are emptied, names included.
  const cut = { ...request, postData: "", postDataEntries: expect.any(Array) };
  expect(onRequest.mock.lastCall).toEqual([{ requestId: "1", request: cut, ...rest }]);

  say({ method: "Page.screencastFrame", params: { request } });
  expect(onPicture.mock.lastCall?.[0].request.postData === upload).toBe(true);
  // Too small to be looked into, so its upload stays.
  say({ method: "Fetch.requestPaused", params: { request: { postData: "short" } } });
  expect(onRequest.mock.lastCall).toEqual([{ request: { postData: "short" } }]);
});

test("an answer that no text can hold fails its request alone", async () => {
  const { browser, output, say } = connect();
  const logged = vi.spyOn(console, "error").mockReturnValue();
  const answers = [browser.send("Page.enable"), browser.send("Page.disable")];
  const piece = Buffer.alloc(1024 * 1024);
  output.emit("data", Buffer.from('{"id":1,"result":{"value":"secret'));
  // Filled anew each time: the reader zeroes the buffers it was given, and a zero byte would end
  // the message.
  for (let count = 0; count <= 512; count++) output.emit("data", piece.fill("x"));
  output.emit("data", Buffer.from('"}}\0'));
  await expect(answers[0]).rejects.toThrow("too long");
  expect(String(logged.mock.lastCall)).not.toContain("secret");
  say({ id: 2, result: {} });
  expect(await answers[1]).toEqual({});
});
