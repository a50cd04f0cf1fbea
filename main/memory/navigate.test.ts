/*
 * Sends a padded reference and a blank one to a live window, then tries a destroyed window and
 * none, and expects one trimmed message.
 */
import { expect, test, vi } from "vitest";
import { sendMemoryNavigate } from "./navigate";

test("tells only a window that is there, and only of something", async () => {
  const send = vi.fn(async () => undefined);
  await sendMemoryNavigate({ destroyed: false, send }, " icons \n");
  await sendMemoryNavigate({ destroyed: false, send }, "  ");
  await sendMemoryNavigate({ destroyed: true, send }, "icons");
  await sendMemoryNavigate(undefined, "icons");
  expect(send.mock.calls).toEqual([["vantor:memory:navigate", "icons"]]);
});
