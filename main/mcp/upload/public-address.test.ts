/*
 * Checks which addresses count as public, and that a lookup built on this check refuses a host as
 * soon as one of its addresses fails. The resolver is a callback with fixed answers, so no DNS
 * query is made.
 */
import type { LookupAddress } from "node:dns";
import { expect, test } from "vitest";
import { createPublicLookup, isPublicAddress } from "./public-address";

test.each([
  ["8.8.8.8", true],
  ["10.0.0.5", false],
  ["100.64.0.1", false],
  ["127.0.0.1", false],
  ["169.254.169.254", false],
  ["172.31.0.1", false],
  ["172.32.0.1", true],
  ["2606:4700::1", true],
  ["::1", false],
  ["::ffff:10.0.0.5", false],
  ["::ffff:8.8.8.8", true],
  ["::ffff:a00:5", false],
  ["fe80::1%eth0", false],
  ["fd00::1", false],
  ["2001:db8::1", false],
  ["2002:a00:5::", false],
  ["example.com", false],
])("%s is public: %s", (address, expected) => {
  expect(isPublicAddress(address)).toBe(expected);
});

test("a host with one private address is refused, whatever the client asks for", async () => {
  const find = (addresses: string[], all: boolean) => {
    const lookup = createPublicLookup((_host, _options, done) =>
      done(
        null,
        addresses.map((address): LookupAddress => ({ address, family: 4 })),
      ),
    );
    return new Promise((resolve) =>
      lookup("files.acme.com", { all }, (error, found) => resolve(error?.message ?? found)),
    );
  };
  expect(await find(["8.8.8.8", "8.8.4.4"], false)).toBe("8.8.8.8");
  expect(await find(["8.8.8.8"], true)).toEqual([{ address: "8.8.8.8", family: 4 }]);
  // The empty list is a case of its own, since `every` is true for an empty array.
  for (const addresses of [[], ["10.0.0.5"], ["8.8.8.8", "10.0.0.5"]]) {
    expect(await find(addresses, true)).toContain("non-public address");
  }
});
