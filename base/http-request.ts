import type { IncomingHttpHeaders } from "node:http";
import { request as requestHttp } from "node:http";
import { type RequestOptions, request as requestHttps } from "node:https";

export interface WebRequest {
  /** Of http or https. */
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** For the whole of it, from the connection to the last byte. */
  timeoutMs: number;
  /** The largest answer that is read. With 0 its status and headers are all that is waited for. */
  maxBytes: number;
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
      response.on("data", (chunk: Buffer) => {
        length += chunk.length;
        if (length > maxBytes) settle({ failure: "too-large" });
        else chunks.push(chunk);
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
