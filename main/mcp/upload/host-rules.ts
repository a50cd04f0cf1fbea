import { isIP } from "node:net";
import type { UploadProfile } from "./upload-profiles";

/** Where a user's file may go at all, whatever a profile or a server says. */

const RESERVED_TOP_LABELS = [
  "localhost",
  "local",
  "internal",
  "lan",
  "localdomain",
  "intranet",
  "corp",
  "home",
  "invalid",
  "onion",
  "test",
  "example",
];
const RESERVED_SUFFIXES = ["home.arpa", "in-addr.arpa", "ip6.arpa"];

/** Everybody can get a name below these: only a whole name belongs to one tenant. */
const SHARED_DOMAINS = [
  "amazonaws.com",
  "cloudfront.net",
  "blob.core.windows.net",
  "azureedge.net",
  "storage.googleapis.com",
  "googleapis.com",
  "r2.dev",
  "r2.cloudflarestorage.com",
  "digitaloceanspaces.com",
  "backblazeb2.com",
  "wasabisys.com",
  "b-cdn.net",
  "workers.dev",
  "pages.dev",
  "vercel.app",
  "netlify.app",
  "herokuapp.com",
  "azurewebsites.net",
  "web.app",
  "firebaseapp.com",
  "onrender.com",
  "fly.dev",
  "github.io",
  "gitlab.io",
  "ngrok.io",
  "trycloudflare.com",
  "dropbox.com",
  "transfer.sh",
];

/** They serve every customer, told apart by the path alone. */
const SHARED_PATH_HOSTS = [/^s3[.-].*\bamazonaws\.com$/, /^storage\.googleapis\.com$/];
const BUCKET_HOSTS = ["storage.googleapis.com"];
/** A bucket that is named like a domain belongs to whoever has the domain. */
const DOMAIN_BUCKET = /^(?=.{3,222}$)[a-z0-9][a-z0-9_-]*(?:\.[a-z0-9][a-z0-9_-]*)+$/;

const LABEL = /^(?!-)[a-z0-9-]{1,63}(?<!-)$/;

/** A name in the public part of the net. */
export function isPublicHostName(host: string): boolean {
  const labels = host.split(".");
  const top = labels.at(-1) ?? "";
  return (
    host.length <= 253 &&
    isIP(host) === 0 &&
    labels.length >= 2 &&
    labels.every((label) => LABEL.test(label)) &&
    !RESERVED_TOP_LABELS.includes(top) &&
    !/^\d+$/.test(top) &&
    !RESERVED_SUFFIXES.some((suffix) => host === suffix || host.endsWith(`.${suffix}`))
  );
}

function isTenantHost(host: string): boolean {
  const isShared =
    SHARED_DOMAINS.includes(host) || SHARED_PATH_HOSTS.some((pattern) => pattern.test(host));
  return isPublicHostName(host) && !isShared;
}

/** What a mistake in a profile could open to others. */
export function isSoundProfile(profile: UploadProfile): boolean {
  const { hosts, sharedHostBuckets, signedUrlHosts } = profile;
  const buckets = Object.entries(sharedHostBuckets);
  return (
    profile.prepareTools.length > 0 &&
    hosts.length + buckets.length > 0 &&
    [...hosts, ...signedUrlHosts].every(isTenantHost) &&
    buckets.every(
      ([host, names]) =>
        BUCKET_HOSTS.includes(host) &&
        names.length > 0 &&
        names.every((name) => DOMAIN_BUCKET.test(name)),
    )
  );
}
