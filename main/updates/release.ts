import { parseUrl } from "../../common/url";
import { WEBSITE_HOSTS } from "../core/outside-addresses";

export interface ReleaseFile {
  /** In the feed it may be relative to the feed's folder. */
  url: string;
  /** In Base64. */
  sha512: string;
  size: number;
}

export interface Release {
  version: string;
  files: ReleaseFile[];
}

export interface ReleaseRules {
  /** The folder that the releases lie in. */
  feedUrl: string;
  /** A feed on this machine stands in for the website. */
  loopbackFeed: boolean;
  platform: UpdatePlatform;
  arch: UpdateArch;
}

export type UpdatePlatform = "darwin" | "win32" | "linux";
export type UpdateArch = "x64" | "arm64";

const INSTALLABLE = { darwin: ".zip", win32: ".exe", linux: ".appimage" };
const FOR_HAND = { darwin: ".dmg", win32: ".exe", linux: ".appimage" };
const OTHER_PROCESSOR = { x64: ["arm64"], arm64: ["x64", "amd64"] };

/**
 * What this machine can use of a release, with whole addresses; or why the release can't be trusted
 * or used at all. One strange file spoils the release.
 */
export function usableFiles(release: Release, rules: ReleaseRules): ReleaseFile[] | string {
  const { feedUrl, platform, arch } = rules;
  const usable: ReleaseFile[] = [];
  for (const file of release.files) {
    const url = parseUrl(file.url, feedUrl);
    if (!url) return "the feed named a file that is not a valid address";
    if (!isTrustedUpdateUrl(url.href, rules) || !isInsideFeed(url, new URL(feedUrl))) {
      return "the feed named a file outside the trusted feed folder";
    }
    if (matchesPlatform(url.pathname, rules)) usable.push({ ...file, url: url.href });
  }
  return usable.length > 0 ? usable : `the feed has no file for ${platform} ${arch}`;
}

export function isTrustedUpdateUrl(
  address: string,
  { loopbackFeed }: Pick<ReleaseRules, "loopbackFeed">,
): boolean {
  const url = parseUrl(address);
  if (!url || url.username || url.password) return false;
  const { protocol, hostname, port, pathname } = url;
  // Lists and installers that are meant for people.
  if (/\/latest\.json$|\.msi$/.test(pathname)) return false;
  return loopbackFeed
    ? protocol === "http:" && hostname === "127.0.0.1" && port !== ""
    : protocol === "https:" && WEBSITE_HOSTS.includes(url.host);
}

function isInsideFeed(file: URL, feed: URL) {
  const folder = feed.pathname.replace(/[^/]*$/, "");
  return (
    file.origin === feed.origin &&
    file.pathname.startsWith(folder) &&
    file.pathname.length > folder.length
  );
}

function matchesPlatform(pathname: string, { platform, arch }: ReleaseRules) {
  const path = pathname.toLowerCase();
  const isForOthers = ["universal", ...OTHER_PROCESSOR[arch]].some((mark) => path.includes(mark));
  const endings = [INSTALLABLE[platform], FOR_HAND[platform]];
  return !isForOthers && endings.some((ending) => path.endsWith(ending));
}

/** It can take the place of an installation by itself. */
export function isInstallable({ url }: ReleaseFile, platform: UpdatePlatform): boolean {
  return new URL(url).pathname.toLowerCase().endsWith(INSTALLABLE[platform]);
}

const NUMBER = "(0|[1-9]\\d*)";
const MARK = "(?:0|[1-9]\\d*|\\d*[a-zA-Z-][\\da-zA-Z-]*)";
/** As https://semver.org has it. */
const VERSION = new RegExp(
  `^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${MARK}(?:\\.${MARK})*))?(?:\\+[\\da-zA-Z-]+(?:\\.[\\da-zA-Z-]+)*)?$`,
);

export const isVersion = (version: string): boolean => VERSION.test(version);

/** True for a finished release that comes after the running version. */
export function isNewerRelease(version: string, running: string): boolean {
  const [release, own] = [VERSION.exec(version), VERSION.exec(running)];
  if (!release || !own || release[4] !== undefined) return false;
  for (const place of [1, 2, 3]) {
    const difference = BigInt(release[place] ?? 0) - BigInt(own[place] ?? 0);
    if (difference !== 0n) return difference > 0n;
  }
  // The release comes after its own previews.
  return own[4] !== undefined;
}
