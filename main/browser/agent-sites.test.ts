/*
 * Checks which sites an operated tab must ask about, and how the user's own addresses, allowed
 * sites and a new start of control change that.
 */
import { expect, test } from "vitest";
import { createAgentSites } from "./agent-sites";

/** A tab that agents operate on this page. */
function sitesAt(url: string) {
  const sites = createAgentSites();
  // Has to come before begin, which forgets the known sites and then takes in the one shown.
  sites.arrive(url, true);
  sites.begin("");
  return sites;
}

test.each([
  ["https://shop.com/", "https://www.shop.com/cart", ""],
  ["https://shop.com/", "blob:https://shop.com/1234", ""],
  ["https://shop.com/", "about:blank", ""],
  ["https://shop.com/", "https://shop.com:8443/", "shop.com:8443"],
  ["https://shop.com/", "https://pay.shop.com/", "pay.shop.com"],
  ["https://shop.com/", "blob:https://bank.com/1234", "bank.com"],
  ["https://shop.com/", "http://localhost:3000/", "localhost"],
  ["http://localhost:3000/", "https://127.0.0.1:8080/", ""],
])("from %s to %s: asks about %j", (from, to, asked) => {
  expect(sitesAt(from).newSite(to)).toBe(asked);
});

test("the user's own address may lead on to another site, and a page's may not", () => {
  const sites = sitesAt("https://shop.com/");
  sites.arrive("https://trap.com/", false);
  expect(sites.newSite()).toBe("trap.com");
  sites.arrive("https://login.com/", true);
  expect(sites.newSite()).toBe("");

  sites.arrive("https://trap.com/", false);
  sites.allow("trap.com");
  expect(sites.newSite()).toBe("");
  sites.arrive("https://shop.com/", false);
  // Control is given anew, while the user's address is on its way.
  sites.begin("https://bank.com/");
  // The new begin has dropped login.com, while bank.com is known as the awaited address.
  const asked = ["https://login.com/", "https://bank.com/"].map(sites.newSite);
  expect(asked).toEqual(["login.com", ""]);
});
