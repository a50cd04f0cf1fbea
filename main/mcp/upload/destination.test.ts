/*
 * Checks how the answer of a prepare tool is read: which addresses and headers pass, which refusal
 * the others get, and what remains of the answer for the agent. A helper turns either outcome into
 * one string, so that a table row needs an input and an expected text. The profile used has one
 * host of its own and one bucket on a shared host.
 */
import { expect, test } from "vitest";
import { readPreparedUpload } from "./destination";
import { uploadProfileFor } from "./upload-profiles";
import { UploadRefusal } from "./upload-refusal";

const linear = uploadProfileFor("linear");
const profile = {
  hosts: ["files.acme.com"],
  sharedHostBuckets: { "storage.googleapis.com": ["uploads.linear.app"] },
};
const good = "https://files.acme.com/a?X-Sig=1";

/**
 * Gives the accepted address, or the refusal's code, a space and the host if the message names
 * one. Other errors are thrown on, so that a crash cannot pass for a refusal.
 */
function read(answer: unknown): string {
  try {
    return readPreparedUpload(JSON.stringify(answer), profile).url;
  } catch (error) {
    if (error instanceof UploadRefusal)
      return `${error.code} ${/Host: .*/.exec(error.message) ?? ""}`;
    throw error;
  }
}

/**
 * Ends in the space that `read` leaves when no host is named.
 */
const INVALID = "INVALID_UPLOAD_DESTINATION ";
const foreign = (host: string) => `DESTINATION_NOT_ALLOWED Host: ${host}`;

// The bucket's bare folder is foreign because an object name must follow it. The path with ".." is
// invalid instead, since parsing resolves it and the address no longer equals its spelling.
test.each([
  [good, good],
  [
    "https://storage.googleapis.com/uploads.linear.app/a",
    "https://storage.googleapis.com/uploads.linear.app/a",
  ],
  ["https://storage.googleapis.com/uploads.linear.app/", foreign("storage.googleapis.com")],
  ["https://storage.googleapis.com/other/a", foreign("storage.googleapis.com")],
  ["https://storage.googleapis.com/uploads.linear.app/../other/a", INVALID],
  ["https://evil.com/a", foreign("evil.com")],
  ["https://10.0.0.1/a", foreign("10.0.0.1")],
  ["https://files.acme.com:444/a", INVALID],
  ["https://files.acme.com@evil.com/a", INVALID],
  ["https://FILES.acme.com/a", INVALID],
  ["https://files.acme.com/a#b", INVALID],
  ["https://files.acme.com/a b", INVALID],
  ["https://files.acme.com?a", INVALID],
  ["https://files.acme.com\\@evil.com/", INVALID],
  ["https://[::1]/a", INVALID],
  ["http://files.acme.com/a", INVALID],
  ["", INVALID],
])("an upload to %s", (uploadUrl, expected) => {
  // The same address is tried as a direct member and nested in a wrapped request.
  expect(read({ uploadUrl })).toBe(expected);
  expect(read({ result: { uploadRequest: { method: "PUT", url: uploadUrl } } })).toBe(expected);
});

// Seventeen pairs are one over the limit, and the two spellings of cache-control collide once
// lower-cased.
test.each([
  [{ "Content-Type": "a/b", "x-amz-acl": "private" }, good],
  [[{ key: "x-goog-content-length-range", value: "0,5" }], good],
  [{ "x-amz-acl": "public-read" }, "UPLOAD_HEADER_REJECTED "],
  [{ "x-amz-copy-source": "/a" }, "UPLOAD_HEADER_REJECTED "],
  [{ "content-length": "1" }, "UPLOAD_HEADER_REJECTED "],
  [{ authorization: "x" }, "UPLOAD_HEADER_REJECTED "],
  [{ "cache-control": "a", "Cache-Control": "a" }, "UPLOAD_HEADER_REJECTED "],
  [{ "content-type": "a\r\nb" }, "UPLOAD_HEADER_REJECTED "],
  [Array(17).fill({ name: "content-type", value: "a" }), "UPLOAD_HEADER_REJECTED "],
])("an upload with the headers %o", (headers, expected) => {
  expect(read({ upload_url: good, headers })).toBe(expected);
});

test("leaves the agent nothing to write with", () => {
  const asset = { assetUrl: "https://files.acme.com/a?sig=1", issue: "A-1" };
  const answer = { ...asset, list: [{ url: good, id: 1 }], uploadUrl: good, nextAction: "PUT it" };
  // The asset address loses its query, and the list entry keeps its id but not its address.
  expect(readPreparedUpload(JSON.stringify(answer), profile).answer).toEqual({
    assetUrl: "https://files.acme.com/a",
    issue: "A-1",
    list: [{ id: 1 }],
  });
  expect(read({ uploadRequest: { method: "POST", url: good } })).toBe(INVALID);
  expect(linear?.prepareTools).toHaveLength(2);
});
