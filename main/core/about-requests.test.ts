/*
 * Checks that the window can open a page of the website by its short name only, by sending names
 * through the real request path and collecting what would have been opened.
 */
import { expect, test } from "vitest";
import type { Services } from "../services";
import { registerAboutRequests } from "./about-requests";
import { rememberPage } from "./app-sender";
import { answerRequest } from "./requests";

test("opens the maker's pages, and nothing else that the window names", async () => {
  const url = "https://vantor.internal/";
  const opened: string[] = [];
  rememberPage(url);
  registerAboutRequests({
    desktop: { openUrl: async (page: string) => void opened.push(page) },
  } as unknown as Services);
  // The last three are not among the known names; they must open nothing and must not throw.
  for (const link of ["site", "license", "privacy", "notices", "account", "https://x", null]) {
    await answerRequest("vantor:about:open", link, {
      pageId: 1,
      mainFrame: true,
      url,
      window: undefined,
    });
  }
  // Only the paths are compared, so the test doesn't depend on the website's host.
  expect(opened.map((page) => new URL(page).pathname)).toEqual([
    "/",
    "/license",
    "/privacy",
    "/notices",
  ]);
});
