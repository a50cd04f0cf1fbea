/*
 * Feeds presentMemoryPage with surfaces built by hand and checks the caption, the action and the
 * wording of the explanation that come back. The surfaces are spread from one online base, so a
 * case shows just the fields it turns on, and a change to that base reaches the others too.
 */
import { expect, test } from "vitest";
import type { MemorySurface } from "../../common/memory-surface";
import { presentMemoryPage } from "./recovery-card";

const ONLINE: MemorySurface = {
  active: true,
  memoryMode: "team",
  memorySource: "TeamCorvendex",
  memoryReason: "",
  serviceLabel: "Connected",
  remoteOnline: true,
  canBrowseLocally: true,
  localDocumentCount: 1,
  hasLocalData: false,
  teamAuthRequired: false,
  isSignedOut: false,
  remoteDetail: "",
};
/**
 * Still active and browsable, as inherited from ONLINE, so by itself it leads to the card beside
 * the local list.
 */
const OFFLINE = { ...ONLINE, remoteOnline: false, serviceLabel: "Offline" } as const;
/**
 * isSignedOut stays false here, which means a session that has run out; the last test sets it both
 * ways.
 */
const SIGNED_OUT = {
  ...OFFLINE,
  memoryReason: "not_signed_in",
  teamAuthRequired: true,
} as const;

// An undefined action stands for no card at all. In the last row canBrowseLocally is still true,
// yet active: false alone takes the local suffix from the caption and leads to manage_scope.
test.each<[string, MemorySurface, string, string | undefined]>([
  ["all is well", ONLINE, "", undefined],
  [
    "nobody is signed in",
    SIGNED_OUT,
    "-  Authenticate to Vantor Team · local Memory available",
    "reauthenticate",
  ],
  [
    "nobody is signed in and nothing is there",
    { ...SIGNED_OUT, canBrowseLocally: false },
    "-  Authenticate to Vantor Team",
    "reauthenticate",
  ],
  [
    "the service is unwell",
    { ...OFFLINE, memoryReason: "request_failed", serviceLabel: "Degraded" },
    "-  Remote Memory degraded · local Memory available",
    "retry",
  ],
  [
    "the account has none and nothing is there",
    { ...OFFLINE, memoryReason: "team_unavailable", canBrowseLocally: false },
    "-  Offline",
    "refresh_authentication",
  ],
  [
    "no project is open, whatever the index holds",
    { ...OFFLINE, active: false, memoryReason: "project_unresolved" },
    "-  Offline",
    "manage_scope",
  ],
])("says how things stand when %s", (_case, surface, caption, action) => {
  const view = presentMemoryPage(surface);
  expect([view.caption, view.card?.action]).toEqual([caption, action]);
});

test("gives the service's own reason where there is one", () => {
  const surface = { ...OFFLINE, memoryReason: "service_unreachable" } as const;
  const explain = (remoteDetail: string) =>
    presentMemoryPage({ ...surface, remoteDetail }).card?.explanation;
  const local = "Local files and the local Memory index remain available for browsing and search.";
  expect(explain("")).toBe(`Vantor could not reach Corvendex. ${local}`);
  // The spaces around the reason must go, since the sentence about local files is joined on with
  // one space of its own.
  expect(explain(" It sleeps. ")).toBe(`It sleeps. ${local}`);
});

test("tells who has never signed in apart from whose session has run out", () => {
  const explain = (isSignedOut: boolean) =>
    presentMemoryPage({ ...SIGNED_OUT, isSignedOut }).card?.explanation;
  expect(explain(true)).toMatch(/^You are not signed in to Vantor. Local Memory remains available/);
  expect(explain(false)).toMatch(/^Your Vantor Team session expired or was rejected/);
});
