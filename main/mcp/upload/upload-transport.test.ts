import type { ServerResponse } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { testCertificate, testKey, trustTestCertificate } from "../../../test/fakes/mcp-tls";
import { createUploadTransport } from "./upload-transport";

trustTestCertificate();
/**
 * Big enough that a server which answers without waiting for the body does so while bytes are
 * still to be sent, as the 413 row needs.
 */
const body = Buffer.alloc(8 * 1024 * 1024);

type Answer = (response: ServerResponse, received: Promise<number>) => unknown;

/** What becomes of an upload to a server that answers like this. */
async function upload(answer: Answer, options: Parameters<typeof createUploadTransport>[0] = {}) {
  const server = createServer({ cert: testCertificate, key: testKey }, (request, response) => {
    const received = new Promise<number>((resolve) => {
      let length = 0;
      request.on("data", (piece) => {
        length += piece.length;
      });
      request.on("end", () => resolve(length));
    });
    answer(response, received);
  });
  // Port 0 lets the system pick a free port, which the address below is built from.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const send = createUploadTransport({
    // The callback has two shapes: a list when all addresses are asked for, otherwise one address
    // and its family.
    lookup: (_host, { all }, done) =>
      all ? done(null, [{ address: "127.0.0.1", family: 4 }]) : done(null, "127.0.0.1", 4),
    ...options,
  });
  const url = `https://localhost:${(server.address() as AddressInfo).port}/a?sig=1`;
  const request = { url, headers: { "content-type": "text/plain" }, body };
  return send({ ...request, signal: new AbortController().signal }).then(
    () => "sent",
    (error) => error.message,
  );
}

const afterwards =
  (status: number, text = ""): Answer =>
  async (response, received) => {
    // Any other length than 8,388,608 turns the answer into a 500, so "sent" also proves that the
    // whole body arrived.
    const length = await received;
    response.writeHead(length === body.length ? status : 500).end(text);
  };

// The oversized row sends 65,537 characters, one more than the 64 KiB the transport accepts.
test.each<[string, Answer]>([
  ["sent", afterwards(201)],
  ["The upload destination answered with a redirect, which is not followed.", afterwards(307)],
  ["The upload destination returned HTTP 403.", afterwards(403)],
  ["The upload destination sent an oversized response.", afterwards(200, "x".repeat(65_537))],
  [
    "The upload destination returned HTTP 413 before the upload finished.",
    (response) => response.writeHead(413, { "content-length": "0" }).end(),
  ],
  ["The guarded upload failed.", (response) => response.destroy()],
])("%s", async (expected, answer) => {
  expect(await upload(answer)).toBe(expected);
});

test("gives up on a server that takes for ever", async () => {
  const never = () => undefined;
  expect(await upload(never, { timeoutMs: 200 })).toBe("The upload timed out or was cancelled.");
});

test("never sends a file to this machine or its network", async () => {
  const request = { url: "https://localhost/a", headers: {}, body };
  // Nothing has to listen there, since the lookup fails before a connection is made.
  const sent = createUploadTransport()({ ...request, signal: new AbortController().signal });
  await expect(sent).rejects.toThrow("resolved to an address that is not allowed");
});
