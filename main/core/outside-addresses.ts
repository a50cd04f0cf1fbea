import { isPackaged } from "./build-facts";

/** Services that Vantor itself asks. Those that the user connects have addresses of their own. */
const ADDRESSES = {
  openai: "https://api.openai.com",
  anthropic: "https://api.anthropic.com",
  github: "https://api.github.com",
  node: "https://nodejs.org",
  /** Vantor's own: the pages about it, and its releases. */
  website: "https://vantor.example",
  typesafe: "https://typesafe.example",
} as const;

/**
 * Of the maker's account service; the maker puts in the real one. Names that end so belong to nobody:
 * until then no token can reach a stranger. `main/account` says how a checkout leads elsewhere.
 */
export const ACCOUNT_SERVICE_ORIGIN = "https://corvendex.example";

/** Under either name Vantor's website is the maker's own. */
export const WEBSITE_HOSTS: readonly string[] = ["vantor.example", "www.vantor.example"];

type OutsideService = keyof typeof ADDRESSES;

/**
 * Without a path. In a checkout `VANTOR_OPENAI_ADDRESS` and its like can lead to a stand-in on this
 * machine, and nowhere else: keys are sent there.
 */
export function outsideAddress(service: OutsideService): string {
  const standIn = isPackaged ? "" : process.env[`VANTOR_${service.toUpperCase()}_ADDRESS`];
  return standIn && /^http:\/\/127\.0\.0\.1:\d+$/.test(standIn) ? standIn : ADDRESSES[service];
}
