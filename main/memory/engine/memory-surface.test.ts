/*
 * Checks how the state of the hosted memory is put into words, and how seldom the service is asked
 * for it. The first test calls memorySurface directly with fixed states. The second reads through
 * createMemorySurface with fakes, and its call counts add up over all the reads before them.
 */
import { expect, test, vi } from "vitest";
import type {
  AccountServicesResult,
  AccountState,
  HostedServiceStatus,
} from "../../../common/account";
import { createMemorySurface, memorySurface } from "./memory-surface";
import { createSharedLooks } from "./shared-looks";

const ready: HostedServiceStatus = { enabled: true, state: "ready" };
const local = { hasLocalData: false, localDocumentCount: 0 };

// After the name come the account state and what differs from a ready service, or null for no word
// from it; then the expected reason, label and part of the detail. An "offline" account still
// counts as signed in.
test.each<[string, AccountState, Partial<HostedServiceStatus> | null, string, string, string]>([
  ["signed out", "signed-out", null, "not_signed_in", "Offline", ""],
  ["in the browser", "authenticating", null, "team_unavailable", "Offline", "in time"],
  ["no word", "authenticated", null, "service_unreachable", "Offline", "in time"],
  ["all is well", "offline", {}, "", "Connected", ""],
  [
    "switched off",
    "authenticated",
    { enabled: false },
    "team_unavailable",
    "Offline",
    "disabled for your",
  ],
  [
    "broken",
    "authenticated",
    { state: "unavailable" },
    "team_unavailable",
    "Error",
    "unavailable right now",
  ],
  [
    "half broken",
    "authenticated",
    { state: "degraded", reason: "health_failed", backendStatus: 503 },
    "request_failed",
    "Degraded",
    "503",
  ],
])("hosted memory: %s", (_case, accountState, status, memoryReason, serviceLabel, detail) => {
  const memory = status && { ...ready, ...status };
  // The timeout is passed in every case, but it may show only where the service gave no status and
  // the user isn't signed out.
  const surface = memorySurface(
    true,
    { accountState, memory, failure: { category: "timeout" } },
    local,
  );
  expect(surface).toMatchObject({ memoryReason, serviceLabel, remoteOnline: memoryReason === "" });
  expect(surface.remoteDetail).toContain(detail);
  // Needed because every string contains "", so the line above proves nothing for an empty detail.
  expect(surface.remoteDetail === "").toBe(detail === "");
});

test("the hosted service is asked rarely, but at once when something has changed", async () => {
  const account = { state: "authenticated" as AccountState, displayName: null, message: null };
  const services = vi.fn(
    async (): Promise<AccountServicesResult> => ({
      account: { ...account, organizationName: null },
      services: { memory: ready, access: ready },
    }),
  );
  let name: string | null = null;
  // With documents found, the local look is kept for 30 seconds instead of 2, so repeated reads
  // don't count again.
  const countDocuments = vi.fn(async () => 3);
  const surface = createMemorySurface({
    focusedProject: async () => ({}),
    indexView: async () => ({ hasLocalData: false }),
    countDocuments,
    looks: createSharedLooks(),
    accountName: async () => name,
    account: () => ({ services, status: async () => ({ ...account, organizationName: null }) }),
  });
  for (let polls = 1; polls <= 5; polls += 1) {
    expect(await surface.read()).toMatchObject({ remoteOnline: true, localDocumentCount: 3 });
  }
  expect([services.mock.calls.length, countDocuments.mock.calls.length]).toEqual([1, 1]);
  // Drops the hosted answer, so the next read makes the second call.
  surface.askAgain();
  await surface.read();
  name = "Ada";
  // A new name means another session and a third call, which both reads share.
  await Promise.all([surface.read(), surface.read()]);
  expect(services).toHaveBeenCalledTimes(3);
  // Only the last name is remembered, so going back to an earlier one asks anew: two changes, two
  // more calls.
  for (const next of [null, "Ada"]) {
    name = next;
    await surface.read();
  }
  expect(services).toHaveBeenCalledTimes(5);
});
