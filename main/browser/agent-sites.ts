import { setTimeout as wait } from "node:timers/promises";
import { parseUrl } from "../../common/url";
import { isOwnHost } from "../../common/web-address";

/** What has not come by then may be a download, or never come. */
const ARRIVAL_MS = 3000;

export type AgentSites = ReturnType<typeof createAgentSites>;

/**
 * Where agents may go on in a tab that they operate. What a page says can lead them anywhere, also to
 * where the user is signed in: of each further site he is asked.
 */
export function createAgentSites() {
  const known = new Set<string>();
  let shown = "";
  /** Settles when the next document is there; nothing while none is on its way. */
  let arrival: { promise: Promise<void>; resolve(): void } | undefined;

  return {
    /** The user lets agents operate the tab, as it is now and at the address that he has given it. */
    begin(awaited: string): void {
      known.clear();
      known.add(shown);
      known.add(siteOf(awaited));
    },
    /** Another document is on its way. */
    depart(): void {
      let resolve = () => {};
      const promise = new Promise<void>((done) => {
        resolve = done;
      });
      arrival ??= { promise, resolve };
    },
    /** A document has come. Where no address of the user's has led there, the page may have chosen it. */
    arrive(url: string, isUsersChoice: boolean): void {
      shown = siteOf(url);
      arrival?.resolve();
      arrival = undefined;
      if (isUsersChoice) known.add(shown);
    },
    shown: () => shown,
    /** Settles when the tab is where it stays for now. */
    settled: (): Promise<unknown> =>
      Promise.race([arrival?.promise, wait(ARRIVAL_MS, undefined, { ref: false })]),
    allow: (site: string): void => void known.add(site),
    /** The site of this address, or of the page that is shown; empty when agents may go on there. */
    newSite(url?: string): string {
      const site = url === undefined ? shown : siteOf(url);
      return known.has(site) ? "" : site;
    },
  };
}

/** Whose page this is. Empty for one that is nobody's, such as the browser's own about an error. */
export function siteOf(address: string): string {
  // Data that a page has made itself names the page's origin alone.
  const { origin = "" } = parseUrl(address) ?? {};
  if (isOwnHost(origin)) return "localhost";
  return (parseUrl(origin)?.host ?? "").replace(/^www\./, "");
}
