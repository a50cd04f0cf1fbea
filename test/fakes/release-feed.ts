/*
 * Serves a release list and the one file it names from a local port, until the test ends. The
 * requests read the same `feed` object that the test gets back, so a test can swap the release or
 * take the file away while the server runs, and find the requested paths in `asked`.
 */
import { createHash } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

/** Vantor's website as far as updates need it. Whatever a test changes counts from then on. */
export async function startReleaseFeed(content: string | Buffer) {
  const name = `Vantor-9.9.9-${process.arch}.AppImage`;
  const bytes = Buffer.from(content);
  const feed = {
    address: "",
    name,
    release: {
      version: "9.9.9",
      files: [{ url: name, sha512: sha512Of(bytes), size: bytes.length }],
    } as unknown,
    /** What the file's address answers. */
    file: bytes as Buffer | undefined,
    asked: [] as string[],
  };
  const server = createServer(({ url = "" }, response) => {
    feed.asked.push(url);
    const isList = url === "/downloads/releases/stable/release.json";
    // With `file` set to undefined the answer is 404, while the list still names the file.
    const answer = isList ? JSON.stringify(feed.release) : url.endsWith(name) && feed.file;
    response.writeHead(answer ? 200 : 404).end(answer || undefined);
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  feed.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return feed;
}

const sha512Of = (bytes: Buffer) => createHash("sha512").update(bytes).digest("base64");
