/*
 * Sends a buffer as one HTTPS PUT and waits for the server's verdict. Errors, a closed connection,
 * the timeout, a cancelled signal, too long an answer and its regular end all lead to one settling
 * function, and as a promise settles only once, the first of them decides. The answer's body is
 * counted but not kept.
 */
import { request as requestHttps } from "node:https";
import type { LookupFunction } from "node:net";
import { ADDRESS_BLOCKED, createPublicLookup } from "./public-address";
import { refusedDestination, UploadRefusal } from "./upload-refusal";

const MAX_ANSWER_BYTES = 64 * 1024;
const UPLOAD_MS = 30_000;

interface UploadRequest {
  url: string;
  headers: Record<string, string>;
  body: Buffer;
  signal: AbortSignal;
}

export type UploadTransport = (request: UploadRequest) => Promise<void>;

/** Sends a file to a checked address. Fails with an `UploadRefusal` unless the server has taken it. */
export function createUploadTransport({
  lookup = createPublicLookup(),
  timeoutMs = UPLOAD_MS,
}: {
  lookup?: LookupFunction;
  timeoutMs?: number;
} = {}): UploadTransport {
  return ({ url, headers, body, signal }) =>
    new Promise((resolve, reject) => {
      // A listener added to a signal that has already been aborted would not be called, so this is
      // asked first.
      if (signal.aborted) return reject(failed("timed out or was cancelled"));
      // Without a shared agent the call opens a connection of its own and goes through the lookup,
      // where a reused socket would skip it. The length stands last so that it replaces one of the
      // same name in the given headers.
      const call = requestHttps(url, {
        method: "PUT",
        lookup,
        agent: false,
        headers: { ...headers, "content-length": body.length },
      });
      const giveUp = () => settle(failed("timed out or was cancelled"));
      const timer = setTimeout(giveUp, timeoutMs);
      signal.addEventListener("abort", giveUp);

      /** The first outcome counts. */
      function settle(refusal?: UploadRefusal) {
        clearTimeout(timer);
        signal.removeEventListener("abort", giveUp);
        if (refusal) reject(refusal);
        else resolve();
        // This brings on "close", which settles once more without effect.
        call.destroy();
      }
      call.on("error", ({ code }: NodeJS.ErrnoException) =>
        settle(
          code === ADDRESS_BLOCKED ? refusedDestination("DESTINATION_ADDRESS_BLOCKED") : NOT_SENT,
        ),
      );
      // Catches a connection that ends without an error or a full answer, which would otherwise
      // leave the promise pending.
      call.on("close", () => settle(NOT_SENT));
      call.on("response", (response) => {
        const { statusCode: status = 0 } = response;
        let length = 0;
        // Reading the data also keeps the response flowing; unread, it would not reach its end.
        response.on("data", (piece: Buffer) => {
          length += piece.length;
          if (length > MAX_ANSWER_BYTES) {
            settle(refusedUpload("The upload destination sent an oversized response."));
          }
        });
        response.on("error", () => settle(NOT_SENT));
        // A server may answer early. Even a 200 counts as a failure when the body had not been
        // written out by then.
        response.on("end", () => settle(readStatus(status, call.writableFinished)));
      });
      call.end(body);
    });
}

function refusedUpload(message: string) {
  return new UploadRefusal("UPLOAD_FAILED", message);
}

const failed = (what: string) => refusedUpload(`The upload ${what}.`);
const NOT_SENT = refusedUpload("The guarded upload failed.");

function readStatus(status: number, isSent: boolean): UploadRefusal | undefined {
  const destination = "The upload destination";
  if (!isSent) {
    return refusedUpload(
      status >= 400
        ? `${destination} returned HTTP ${status} before the upload finished.`
        : `${destination} answered before the upload finished.`,
    );
  }
  if (status >= 200 && status < 300) return undefined;
  const isRedirect = status >= 300 && status < 400;
  return refusedUpload(
    isRedirect
      ? `${destination} answered with a redirect, which is not followed.`
      : `${destination} returned HTTP ${status}.`,
  );
}
