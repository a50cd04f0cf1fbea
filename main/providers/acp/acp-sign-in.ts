import type { ChildProcess } from "node:child_process";
import { endProcessGroup, processEnd } from "../../../base/process-group";
import { parseUrl } from "../../../common/url";

const LOGIN_WINDOW_MS = 180_000;
const LOGIN_POLL_MS = 2000;

/** Longer than any address of a sign-in page. */
const KEPT_LENGTH = 16_384;
/** Enough for an address that has only begun. */
const KEPT_TAIL = 16;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they colour the output of terminals.
const ESCAPES = /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g;
const ADDRESSES = /https:\/\/[^\s"'<>]*/g;

/**
 * Finds the sign-in page's address in what a command prints, piece by piece. Each address that is
 * accepted is told once. One at the very end counts when a line end follows.
 */
function createLoginReader(
  accepts: (address: URL) => boolean,
  onUrl: (address: string) => void,
): (chunk: string) => void {
  const told = new Set<string>();
  let pending = "";

  return (chunk) => {
    pending = (pending + chunk).replace(ESCAPES, "");
    let read = 0;
    for (const { 0: text, index } of pending.matchAll(ADDRESSES)) {
      if (index + text.length === pending.length) break;
      read = index + text.length;
      const address = parseUrl(text);
      if (!address || !accepts(address) || told.has(address.href)) continue;
      told.add(address.href);
      onUrl(address.href);
    }
    const rest = pending.slice(read);
    const begun = rest.lastIndexOf("https://");
    const keepsAddress = begun >= 0 && rest.length - begun <= KEPT_LENGTH;
    pending = keepsAddress ? rest.slice(begun) : rest.slice(-KEPT_TAIL);
  };
}

/** A command that waits until the user has signed in on the page whose address it prints. */
export function followLogin(
  child: ChildProcess,
  isSignInPage: (address: URL) => boolean,
  openExternal: (address: string) => void,
) {
  const read = createLoginReader(isSignInPage, openExternal);
  for (const output of [child.stdout, child.stderr]) output?.setEncoding("utf8").on("data", read);
  return {
    stop: () => endProcessGroup(child),
    /** However it ends. */
    ended: processEnd(child).then(
      () => read("\n"),
      () => undefined,
    ),
  };
}

/** Looks every now and then whether the user has signed in, for as long as a sign-in may take. */
export function watchSignIn(
  login: { stop(): void },
  look: () => Promise<unknown>,
  onTimeOut: () => void,
) {
  const limit = setTimeout(onTimeOut, LOGIN_WINDOW_MS).unref();
  let isLooking = false;
  const poll = setInterval(async () => {
    if (isLooking) return;
    isLooking = true;
    await look().catch(() => undefined);
    isLooking = false;
  }, LOGIN_POLL_MS).unref();
  return {
    stop() {
      clearTimeout(limit);
      clearInterval(poll);
      login.stop();
    },
  };
}
