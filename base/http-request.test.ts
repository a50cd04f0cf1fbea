/*
 * Runs request and download against a real server on this machine, started anew by each test with
 * a listener that plays one behaviour. Trouble on the way has to come back from request as a
 * failure value, while download has to throw and leave no file behind. The shared limits are wide
 * in time, and cases that wait for a limit to pass narrow it.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { download, request } from "./http-request";

/**
 * Port 0 lets the system pick a free one. Connections are cut at the end of the test, since some
 * listeners never finish their answer and would keep the server from closing.
 */
async function serve(answer: RequestListener) {
  const server = createServer(answer);
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

const limits = { timeoutMs: 15_000, maxBytes: 1000 };
const wanted = { silenceMs: 15_000, maxBytes: 1000 };

test("sends a body and reads the answer", async () => {
  const url = await serve((incoming, response) => {
    let body = "";
    incoming.on("data", (chunk) => {
      body += chunk;
    });
    incoming.on("end", () => response.writeHead(201).end(`${incoming.method} ${body}`));
  });
  const body = new TextEncoder().encode("grün");
  expect(await request({ ...limits, url, method: "POST", body })).toMatchObject({
    status: 201,
    text: "POST grün",
  });
});

test("a redirect is an answer, and nobody follows it", async () => {
  const paths: (string | undefined)[] = [];
  const url = await serve(({ url }, response) => {
    paths.push(url);
    response.writeHead(302, { location: "/elsewhere" }).end();
  });
  const headers = { authorization: "Bearer made-up" };
  expect(await request({ ...limits, url, headers })).toMatchObject({
    status: 302,
    headers: { location: "/elsewhere" },
  });
  // A followed redirect would have added "/elsewhere" here.
  expect(paths).toEqual(["/"]);
});

/**
 * Aborted by the listener, so only once the request has reached the server. It stays aborted
 * afterwards, and a request that starts with it would fail without connecting.
 */
const unwanted = new AbortController();

test.each<[string, RequestListener, Partial<Parameters<typeof request>[0]>, object]>([
  ["says too much", (_, response) => response.end("x".repeat(2000)), {}, { failure: "too-large" }],
  ["never ends", (_, response) => response.write("x"), { timeoutMs: 100 }, { failure: "timeout" }],
  ["hangs up", (_, response) => response.destroy(), {}, { failure: "network", code: "ECONNRESET" }],
  [
    "is no longer wanted",
    () => unwanted.abort(),
    { signal: unwanted.signal },
    { failure: "aborted" },
  ],
])("tells of a server that %s", async (_case, answer, options, result) => {
  expect(await request({ ...limits, url: await serve(answer), ...options })).toEqual(result);
});

test("waits for no body that nobody wants", async () => {
  // The answer is left open on purpose: waiting for its end would run into the timeout instead of
  // giving status 200.
  const url = await serve((_, response) => response.writeHead(200, { a: "b" }).write("x"));
  expect(await request({ ...limits, url, maxBytes: 0 })).toMatchObject({
    status: 200,
    headers: { a: "b" },
    text: "",
  });
});

test("an answer ends with the event that is waited for", async () => {
  const url = await serve(async (_, response) => {
    response.writeHead(200, { "content-type": "text/event-stream; charset=utf-8" });
    // Cut at the worst places: "ü" is the bytes c3 bc, which come in two pieces, and so does the
    // blank line \r\n\r\n. Written as latin1, each character is one byte. The stream is never
    // ended, so only the awaited event can finish the request.
    for (const piece of ["data: a\n", "\ndata: gr\xc3", "\xbcn\r\n\r", "\n", "data: c"]) {
      response.write(Buffer.from(piece, "latin1"));
      await setImmediate();
    }
  });
  const isLastEvent = (event: string) => event === "data: grün";
  // Only a part is compared, because "data: c" may arrive in the same chunk as the end of the
  // awaited event and is then in the text too.
  expect(await request({ ...limits, url, isLastEvent })).toMatchObject({
    text: expect.stringContaining("data: a\n\ndata: grün\r\n\r\n"),
  });
});

test("tells of a server that is not there", async () => {
  const url = await serve(() => undefined);
  // Takes for granted that nothing listens on port 1 of this machine.
  const gone = url.replace(/:\d+/, ":1");
  expect(await request({ ...limits, url: gone })).toEqual({
    failure: "network",
    code: "ECONNREFUSED",
  });
});

test("loads a file, and tells how far it is and what it got", async () => {
  const folder = temporaryFolder();
  const file = join(folder, "file");
  const other = join(folder, "other");
  writeFileSync(other, "stays as it is");
  // The link stands where the download goes. It has to be removed and not written through, or the
  // other file would get the content.
  symlinkSync(other, file);
  const url = await serve(async (_, response) => {
    for (const piece of ["one ", "two"]) {
      response.write(piece);
      await setImmediate();
    }
    response.end();
  });
  const seen: number[] = [];
  const loaded = await download({ ...wanted, url, file, onProgress: (bytes) => seen.push(bytes) });
  expect(loaded).toEqual({
    bytes: 7,
    sha512: createHash("sha512").update("one two").digest("base64"),
  });
  // The count is a running total, 4 + 3 = 7. How many calls there are depends on how the chunks
  // arrive, so only the last is checked.
  expect(seen.at(-1)).toBe(7);
  expect([file, other].map((path) => readFileSync(path, "utf8"))).toEqual([
    "one two",
    "stays as it is",
  ]);
});

test.each<[string, RequestListener, string]>([
  ["is missing", (_, response) => response.writeHead(404).end("x"), "HTTP 404"],
  ["lies elsewhere", (_, response) => response.writeHead(302, { location: "/" }).end(), "HTTP 302"],
  ["is too large", (_, response) => response.end("x".repeat(2000)), "larger than expected"],
  ["never ends", (_, response) => response.write("x"), "fell silent"],
  ["never begins", () => undefined, "fell silent"],
  [
    "breaks off",
    (_, response) => {
      // Ten bytes are promised and one is sent. The connection is cut only after that write, so
      // that the break falls within the body.
      response.writeHead(200, { "content-length": 10 }).write("x", () => response.destroy());
    },
    "aborted",
  ],
])("leaves nothing of a file that %s", async (_case, answer, reason) => {
  const folder = temporaryFolder();
  const url = await serve(answer);
  // The short silence serves two cases: one where no headers come, and one where the body stops
  // after its first byte.
  const loading = download({ ...wanted, silenceMs: 200, url, file: join(folder, "file") });
  await expect(loading).rejects.toThrow(reason);
  expect(readdirSync(folder)).toEqual([]);
});

test("tells of a folder that can't take the file", async () => {
  const url = await serve((_, response) => response.end("x"));
  // The folder "gone" is never made, so opening the file fails although the server answers well.
  // The clean-up finds nothing to remove and must not hide that error.
  const file = join(temporaryFolder(), "gone", "file");
  await expect(download({ ...wanted, url, file })).rejects.toThrow("ENOENT");
});
