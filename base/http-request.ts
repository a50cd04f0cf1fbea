import { createHash } from "node:crypto";
import { open, rm } from "node:fs/promises";
import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import { request as requestHttp } from "node:http";
import { type RequestOptions, request as requestHttps } from "node:https";
import { pipeline } from "node:stream/promises";
import { StringDecoder } from "node:string_decoder";

interface WebRequest {
  /** Of http or https. */
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** For the whole of it, from the connection to the last byte. */
  timeoutMs: number;
  /** The largest answer that is read. With 0 its status and headers are all that is waited for. */
  maxBytes: number;
  /**
   * Told each event of a stream of events. The answer ends with the one that it takes, since some
   * servers leave their streams open.
   */
  isLastEvent?(event: string): boolean;
  /** Finds the address of a host, or refuses it. */
  lookup?: RequestOptions["lookup"];
  signal?: AbortSignal;
}

export interface WebAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  text: string;
}

export interface WebFailure {
  failure: "timeout" | "network" | "too-large" | "aborted";
  /** The system's own, such as ECONNREFUSED. */
  code?: string;
}

/**
 * Asks a web server once. No redirect is followed, so that no credential can follow one: it is an
 * answer like any other. Never fails by throwing but for an address that is none.
 */
export function request(options: WebRequest): Promise<WebAnswer | WebFailure> {
  const { method = "GET", headers, body, timeoutMs, maxBytes, lookup, signal } = options;
  const { isLastEvent } = options;
  const url = new URL(options.url);
  const send = url.protocol === "https:" ? requestHttps : requestHttp;
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve({ failure: "aborted" });
    // A connection of its own: none is kept open for the next request.
    const call = send(url, { method, headers, lookup, agent: false });
    const limit = setTimeout(() => settle({ failure: "timeout" }), timeoutMs);
    const abort = () => settle({ failure: "aborted" });
    signal?.addEventListener("abort", abort, { once: true });

    function settle(result: WebAnswer | WebFailure) {
      clearTimeout(limit);
      signal?.removeEventListener("abort", abort);
      resolve(result);
      call.destroy();
    }

    const fail = (error: NodeJS.ErrnoException) =>
      settle({ failure: "network", ...(error.code && { code: error.code }) });
    call.on("error", fail);
    call.on("response", (response) => {
      const chunks: Buffer[] = [];
      let length = 0;
      const isStream = response.headers["content-type"]?.startsWith("text/event-stream");
      const isOver = isStream && isLastEvent ? createEventReader(isLastEvent) : () => false;
      response.on("data", (chunk: Buffer) => {
        length += chunk.length;
        if (length > maxBytes) return settle({ failure: "too-large" });
        chunks.push(chunk);
        if (isOver(chunk)) finish();
      });
      response.on("error", fail);
      const finish = () => {
        const text = Buffer.concat(chunks).toString("utf8");
        settle({ status: response.statusCode ?? 0, headers: response.headers, text });
      };
      if (maxBytes === 0) finish();
      else response.on("end", finish);
    });
    call.end(body);
  });
}

interface WebDownload {
  /** Of http or https. */
  url: string;
  /** Replaced when it exists. */
  file: string;
  /** More than that is not written. */
  maxBytes: number;
  /** How long nothing may come. The whole may take as long as it needs. */
  silenceMs: number;
  onProgress?(bytes: number): void;
  signal?: AbortSignal;
}

export interface Downloaded {
  bytes: number;
  /** In Base64. */
  sha512: string;
}

/**
 * Loads a file that may be large. Follows no redirect. Whatever keeps it from arriving is thrown,
 * and then nothing is left of the file.
 */
export async function download(options: WebDownload): Promise<Downloaded> {
  const { url, file, maxBytes, silenceMs, onProgress, signal } = options;
  const send = new URL(url).protocol === "https:" ? requestHttps : requestHttp;
  // As an option it counts for the connection too.
  const call = send(url, { agent: false, timeout: silenceMs, ...(signal && { signal }) });
  const hash = createHash("sha512");
  let bytes = 0;
  let isSilent = false;
  call.on("timeout", () => {
    isSilent = true;
    call.destroy();
  });
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      call.on("response", resolve).on("error", reject).end();
    });
    if (response.statusCode !== 200) throw new Error(`HTTP ${response.statusCode}`);
    const counted = async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        bytes += chunk.length;
        if (bytes > maxBytes) throw new Error("The file is larger than expected");
        hash.update(chunk);
        yield chunk;
        onProgress?.(bytes);
      }
    };
    // A link that somebody else has put there would lead the content elsewhere.
    await rm(file, { force: true });
    // Opened first: what opens only while the answer breaks off would be made after the clean-up.
    const target = await open(file, "wx");
    await pipeline(response, counted, target.createWriteStream({ flush: true }));
    return { bytes, sha512: hash.digest("base64") };
  } catch (error) {
    await rm(file, { force: true }).catch(() => undefined);
    throw isSilent ? new Error("The server fell silent") : error;
  } finally {
    call.destroy();
  }
}

/** Tells of each chunk whether the last event ends in it. A blank line ends an event. */
function createEventReader(isLastEvent: (event: string) => boolean) {
  const decoder = new StringDecoder();
  let begun: string[] = [];
  let end = "";
  return (chunk: Buffer) => {
    const text = decoder.write(chunk);
    begun.push(text);
    end = end.slice(-3) + text;
    // Looking through all that has come each time would take long for a long event.
    if (!BLANK_LINE.test(end)) return false;
    const events = begun.join("").split(BLANK_LINE);
    begun = [events.pop() ?? ""];
    return events.some(isLastEvent);
  };
}

const BLANK_LINE = /\r?\n\r?\n|\r\r/;
