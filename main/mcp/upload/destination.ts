/*
 * Turns the JSON answer of a prepare tool into an upload address, its headers and a reduced
 * answer, or throws an `UploadRefusal`. The address has to be spelt exactly as the URL parser
 * writes it and lie on a host or in a bucket of the profile; the headers have to pass a list of
 * names and values. The agent's copy of the answer is stripped of the members that describe the
 * destination. No state is kept between calls and nothing is sent from here.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import { parseUrl } from "../../../common/url";
import { isPublicHostName } from "./host-rules";
import type { UploadProfile } from "./upload-profiles";
import { refusedDestination } from "./upload-refusal";

/** Where a file goes, and what the agent may know of the service's answer. */
interface PreparedUpload {
  url: string;
  headers: Record<string, string>;
  answer: unknown;
}

type Hosts = Pick<UploadProfile, "hosts" | "sharedHostBuckets">;

/** Reads the answer of a prepare tool. Fails with an `UploadRefusal`. */
export function readPreparedUpload(text: string, profile: Hosts): PreparedUpload {
  const answer = parsedObject(text);
  if (!answer) throw refusedDestination("INVALID_UPLOAD_DESTINATION");
  // Some answers wrap their content in `result`. It is unwrapped for reading alone; the agent's
  // copy is made from the whole answer.
  const record = isPlainObject(answer.result) ? answer.result : answer;
  const request = isPlainObject(record.uploadRequest) ? record.uploadRequest : undefined;
  // A missing method is accepted. The comparison is exact, so "POST" is refused and so is "put".
  if (request?.method !== undefined && request.method !== "PUT") {
    throw refusedDestination("INVALID_UPLOAD_DESTINATION");
  }
  // A non-empty direct address wins over the one in `uploadRequest`. The headers are then taken
  // from the same place, so that one request's headers are not joined to another's address.
  const direct = [record.uploadUrl, record.upload_url].find((url) => isString(url) && url !== "");
  const url = requireDestination(direct ?? request?.url, profile);
  const headers = readHeaders(direct ? record.headers : request?.headers);
  return { url, headers, answer: withoutDestination(answer) };
}

/** The address as it stands must be the one that is parsed: no two programs may read it differently. */
function requireDestination(value: unknown, { hosts, sharedHostBuckets }: Hosts): string {
  // The pattern leaves no room for user info, a port or an IPv6 bracket before the first slash,
  // and wants printable ASCII after it. A value that is too long or does not match leaves an empty
  // authority, which the comparison below refuses.
  const [, authority = ""] =
    isString(value) && value.length <= 4096
      ? (/^https:\/\/([^/?@:%\\#]+)\/[\x21-\x7e]*$/.exec(value) ?? [])
      : [];
  const url = isString(value) ? parseUrl(value) : undefined;
  const isPlain = url?.href === value && url?.hostname === authority;
  // An address ending in "#b" comes through parsing unchanged, so the fragment needs a test of its
  // own.
  if (!url || !isPlain || /[#\\]/.test(url.href)) {
    throw refusedDestination("INVALID_UPLOAD_DESTINATION");
  }
  // The own-property test keeps a host called "constructor" from finding an inherited member.
  const buckets = Object.hasOwn(sharedHostBuckets, authority) ? sharedHostBuckets[authority] : [];
  const isInBucket = buckets?.some((bucket) => {
    // The closing slash keeps a bucket whose name merely starts the same from matching.
    const folder = `/${bucket}/`;
    return url.pathname.startsWith(folder) && url.pathname.length > folder.length;
  });
  if (isPublicHostName(authority) && (hosts.includes(authority) || isInBucket)) return url.href;
  // The host comes from the service's answer, so it is repeated in the message just when it is
  // short and plain.
  const isShown = /^[a-z0-9.-]{1,120}$/.test(authority);
  throw refusedDestination("DESTINATION_NOT_ALLOWED", isShown ? ` Host: ${authority}` : "");
}

const MAX_HEADERS = 16;
const SAFE_HEADERS = [
  "content-type",
  "cache-control",
  "content-disposition",
  "content-language",
  "content-md5",
];
/** Storage services understand these. */
const SAFE_PREFIX = /^x-(?:amz|goog|ms)-/;
/** They would copy, lock, publish or share something instead of storing the file. */
const SEMANTIC_HEADERS = [
  /^x-(?:amz|goog|ms)-copy-source(?:-|$)/,
  /^x-ms-(?:source-|rename-source|copy-)/,
  /^x-amz-website-redirect-location$/,
  /^x-amz-(?:grant-|object-lock-)/,
  /^x-amz-bypass-governance-retention$/,
  /^x-ms-blob-public-access$/,
  /^x-ms-(?:lease-|immutability-policy-)/,
];
/**
 * These two headers are allowed by name, but the value decides: "private" passes and "public-read"
 * is refused.
 */
const ACL_HEADER = /^x-(?:amz|goog)-acl$/;
const PRIVATE_ACLS = [
  "private",
  "bucket-owner-full-control",
  "bucket-owner-read",
  "project-private",
];

function readHeaders(value: unknown): Record<string, string> {
  const pairs = headerPairs(value);
  // Undefined means a shape that cannot be read and is refused; an empty list means no headers and
  // is fine.
  if (!pairs || pairs.length > MAX_HEADERS) throw refusedDestination("UPLOAD_HEADER_REJECTED");
  const headers = new Map<string, string>();
  for (const [name, text] of pairs) {
    // Lower-cased before the duplicate test, as header names ignore case and two values for one
    // name would be ambiguous.
    const key = name.toLowerCase();
    if (headers.has(key) || !isString(text) || !isSafeHeader(key, text)) {
      throw refusedDestination("UPLOAD_HEADER_REJECTED");
    }
    headers.set(key, text);
  }
  return Object.fromEntries(headers);
}

/** Services list them as an object, or as pairs of key or name and value. */
function headerPairs(value: unknown): [name: string, value: unknown][] | undefined {
  if (value === undefined || value === null) return [];
  if (isPlainObject(value)) return Object.entries(value);
  if (!Array.isArray(value)) return undefined;
  const pairs = value.map((entry): [string, unknown] | undefined => {
    if (!isPlainObject(entry)) return undefined;
    // One entry with a further member makes the whole list unreadable, so nothing is dropped
    // silently.
    const isKnown = Object.keys(entry).every((key) => ["key", "name", "value"].includes(key));
    const name = entry.key ?? entry.name;
    return isKnown && isString(name) ? [name, entry.value] : undefined;
  });
  return pairs.every((pair) => pair !== undefined) ? pairs : undefined;
}

/**
 * The prefix lets in whole families of names, and the semantic patterns then take some back:
 * "x-amz-copy-source" passes the first and fails the second. Printable ASCII keeps line breaks out
 * of values.
 */
function isSafeHeader(name: string, value: string): boolean {
  return (
    /^[a-z0-9-]{1,64}$/.test(name) &&
    /^[\x20-\x7e]{0,2048}$/.test(value) &&
    (SAFE_HEADERS.includes(name) || SAFE_PREFIX.test(name)) &&
    !SEMANTIC_HEADERS.some((pattern) => pattern.test(name)) &&
    (!ACL_HEADER.test(name) || PRIVATE_ACLS.includes(value))
  );
}

const DESTINATION_MEMBERS = [
  "uploadUrl",
  "upload_url",
  "url",
  "headers",
  "uploadRequest",
  "nextAction",
];

/** Whoever has the address could write there. */
function withoutDestination(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutDestination);
  if (!isPlainObject(value)) return value;
  const members = Object.entries(value).flatMap(([name, member]): [string, unknown][] => {
    if (DESTINATION_MEMBERS.includes(name)) return [];
    if (!/^asset_?url$/i.test(name) || !isString(member))
      return [[name, withoutDestination(member)]];
    const url = parseUrl(member);
    return url ? [[name, url.origin + url.pathname]] : [];
  });
  return Object.fromEntries(members);
}
