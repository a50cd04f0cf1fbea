import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { STYLE_NONCE } from "../common/style-nonce";
import { WAS_UPDATED } from "../common/was-updated";

/** A host that exists nowhere: its requests are answered here and never leave the machine. */
export const PAGE_ORIGIN = "https://vantor.internal";
export const PAGE_URL = `${PAGE_ORIGIN}/`;

const CONTENT_TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
};

// Frames may name any address: a refused one must stay empty, not become an error page.
const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  `style-src 'self' 'nonce-${STYLE_NONCE}'`,
  "style-src-attr 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self'",
  "frame-src *",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

export type PageFile = Omit<Protocol.Fetch.FulfillRequestRequest, "requestId">;

/** The built page, file by file. */
export async function answerPageFile(folder: string, address: string): Promise<PageFile> {
  const { pathname } = new URL(address);
  try {
    // The address parser has resolved every "..", so the name can't leave the folder.
    const name = pathname === "/" ? "index.html" : decodeURIComponent(pathname.slice(1));
    if (name.includes("..")) throw new Error("Rejected path");
    return found(extname(name), await readFile(join(folder, name)));
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === "ENOENT" && pathname.endsWith(".js");
    if (!isGone) return { responseCode: 404 };
    // Whoever loads this part fails with these words, not with the browser's.
    return found(".js", Buffer.from(`throw new Error(${JSON.stringify(WAS_UPDATED)});`));
  }
}

const found = (ending: string, bytes: Buffer): PageFile => ({
  responseCode: 200,
  responseHeaders: [
    { name: "content-type", value: CONTENT_TYPES[ending] ?? "application/octet-stream" },
    { name: "content-security-policy", value: POLICY },
    { name: "x-content-type-options", value: "nosniff" },
    { name: "cache-control", value: "no-store" },
  ],
  body: bytes.toString("base64"),
});
