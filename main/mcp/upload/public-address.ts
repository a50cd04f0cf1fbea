import { type LookupAddress, lookup as resolveHost } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";

/** Networks that no server in the public net has its address in. */
const PRIVATE_V4 = [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.0.2.0/24",
  "192.88.99.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "198.51.100.0/24",
  "203.0.113.0/24",
  "224.0.0.0/4",
  "240.0.0.0/4",
];
const PRIVATE_V6 = ["2001::/23", "2001:db8::/32", "2002::/16", "3fff::/20"];
const PUBLIC_V6 = ["2000::/3"];

const privateV4 = networks(PRIVATE_V4, "ipv4");
const privateV6 = networks(PRIVATE_V6, "ipv6");
const publicV6 = networks(PUBLIC_V6, "ipv6");

function networks(ranges: readonly string[], family: "ipv4" | "ipv6"): BlockList {
  const list = new BlockList();
  for (const range of ranges) {
    const [network = "", prefix] = range.split("/");
    list.addSubnet(network, Number(prefix), family);
  }
  return list;
}

export function isPublicAddress(address: string): boolean {
  // An IPv4 address may come in the clothes of the other family.
  const [, mapped] = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(address) ?? [];
  const plain = mapped ?? address;
  if (isIP(plain) === 4) return !privateV4.check(plain, "ipv4");
  const isPlainV6 = isIP(plain) === 6 && !plain.includes("%");
  return isPlainV6 && publicV6.check(plain, "ipv6") && !privateV6.check(plain, "ipv6");
}

export const ADDRESS_BLOCKED = "ERR_DESTINATION_ADDRESS_BLOCKED";

type ResolveAll = (
  host: string,
  options: { all: true },
  done: (error: Error | null, addresses: LookupAddress[]) => void,
) => void;

/**
 * Finds a host's addresses, and refuses it when one of them is not public. The connection goes to
 * what was checked, so that no name can lead elsewhere a moment later.
 */
export function createPublicLookup(resolve: ResolveAll = resolveHost): LookupFunction {
  return (host, options, done) => {
    resolve(host, { all: true }, (error, addresses) => {
      const [first] = addresses ?? [];
      const isPublic = first && addresses.every(({ address }) => isPublicAddress(address));
      const refusal = Object.assign(
        new Error("Upload destination resolved to a non-public address."),
        { code: ADDRESS_BLOCKED },
      );
      // Never before the caller has gone on.
      setImmediate(() => {
        if (error || !isPublic) done(error ?? refusal, []);
        else if (options.all) done(null, addresses);
        else done(null, first.address, first.family);
      });
    });
  };
}
