/*
 * Checks the title and state derived from a memory context: a missing or inactive one is offline
 * whatever else it says, and being online outweighs an error label.
 */
import { expect, test } from "vitest";
import { memoryLinkFromContext } from "./memory-link";

const active = {
  active: true,
  remoteOnline: false,
  serviceLabel: "Online",
  canBrowseLocally: false,
};

test.each([
  [undefined, "Vantor Memory, Offline"],
  [{ ...active, active: false, remoteOnline: true }, "Vantor Memory, Offline"],
  [{ ...active, remoteOnline: true, serviceLabel: "Error" }, "Vantor Memory, Online"],
  [{ ...active, serviceLabel: "Degraded" }, "Vantor Memory, Error"],
  [{ ...active, canBrowseLocally: true }, "Vantor Memory, Offline · local Memory available"],
])("tells of the memory %j", (context, title) => {
  // A title that goes on after "Offline" to tell of local Memory still counts as offline.
  const state = title.endsWith("Online") ? "ready" : "offline";
  expect(memoryLinkFromContext(context)).toEqual({ title, state });
});
