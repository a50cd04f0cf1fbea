/*
 * Tests two parts of the providers page: the count of used tokens and the list of installed tools.
 * The answers to the page's requests are set up in advance, and asked returns what was sent on a
 * channel. The tests use it to show that a reset waits for its confirmation and that an update
 * names the right tool.
 */
import { expect, test } from "vitest";
import type { ToolRow } from "../common/tool-inventory";
import { recordVantormeterTurn } from "../main/providers/usage/usage-meter";
import { vantormeterView } from "../main/providers/usage/usage-meter-view";
import { openProviders } from "./providers-stage";

test("the odometer follows the turns, and asks before it begins anew", async () => {
  const usage = { modelId: "opus", tokensIn: 1200, tokensOut: 300, tokensTotal: 0 };
  // The total is given as 0, yet the page must show 1.5K: 1200 tokens in and 300 out make 1500.
  const used = recordVantormeterTurn(new Map(), "claude", usage, "2026-01-02T03:04:00Z");
  const { page, push, asked } = await openProviders({
    answers: {
      "vantor:vantormeter:status": () => vantormeterView(new Map()),
      "vantor:vantormeter:reset": () => vantormeterView(new Map()),
    },
  });
  await page.waitForSelector("text=No Vantor AI usage yet.");
  // The first status was empty, so the new total can only come from this event, without the page
  // being opened again.
  await push("vantor:vantormeter:event", vantormeterView(used));
  await expect.poll(() => page.innerText("#vantormeter-total")).toBe("1.5K");
  await page.click("#vantormeter-reset");
  await expect
    .poll(() => page.innerText("#vantor-confirm-message"))
    .toContain("Current period: 1 turns · 1.5K tokens");
  // The first click only opens the question. The request may not go out before it is accepted.
  expect(asked("vantor:vantormeter:reset")).toEqual([]);
  await page.click("#vantor-confirm-accept");
  await page.waitForSelector("text=No Vantor AI usage yet.");
});

test("installed tools stay on the page when a later look at them fails", async () => {
  const tool: ToolRow = {
    id: "claude",
    name: "Claude Code",
    path: "/bin/claude",
    installed: "2.1",
    latest: "2.2",
    status: "Observed",
    update: "Update available",
    canUpdate: true,
    note: "",
    updateInstructions: "https://example.com",
  };
  const snapshot = { checkedAt: "", remote: true, tools: [tool] };
  // Read at each request for the inventory, so the same answer can succeed first and fail later.
  let isReachable = true;
  const { page, asked } = await openProviders({
    section: "advanced",
    answers: {
      "vantor:tools:inventory": () => {
        if (isReachable) return snapshot;
        throw new Error("gone");
      },
      "vantor:tools:update": () => ({ launched: true, message: "Finished.", snapshot }),
    },
  });
  const status = () => page.innerText("#advanced-tools-status");
  await page.click("#advanced-tools-check");
  // The snapshot has one tool, and it can be updated, which gives the count of 1.
  await expect.poll(status).toBe("Checked · 1 update available");
  await expect
    .poll(() => page.innerText("#advanced-tools-list"))
    .toContain("2.1 → 2.2 · Observed · Update available");
  await page.click("#advanced-tools-list button >> nth=0");
  await expect.poll(status).toBe("Finished.");
  expect(asked("vantor:tools:update")).toEqual([{ id: "claude" }]);
  isReachable = false;
  await page.click("#advanced-tools-refresh");
  // The failure changes the status line only. The path must still be in the list, since the last
  // good snapshot is worth more than an empty page.
  await expect.poll(status).toBe("Installed tools could not be scanned.");
  await expect.poll(() => page.innerText("#advanced-tools-list")).toContain("/bin/claude");
});
