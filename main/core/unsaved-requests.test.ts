/*
 * Checks which page gets back the unsaved texts of a window, with stubbed windows and the real
 * request path. `follow` plays the change of page: it sets the new state, then calls the listeners
 * registered through `onPageDestroyed`. The handlers are module state and refuse a second
 * registration, so they are set up once for all tests.
 */
import { beforeAll, expect, test } from "vitest";
import type { DesktopWindow } from "../../desktop/desktop";
import { rememberPage } from "./app-sender";
import { answerRequest } from "./requests";
import { registerUnsavedRequests } from "./unsaved-requests";

const PAGE = "https://vantor.internal/";

beforeAll(() => {
  rememberPage(PAGE);
  registerUnsavedRequests();
});

function openWindow() {
  const listeners: (() => void)[] = [];
  const state = { destroyed: false, followsCrash: false };
  const window = Object.assign(state, {
    onPageDestroyed: (listener: () => void) => void listeners.push(listener),
  }) as unknown as DesktopWindow;
  const ask = (name: string, payload?: unknown, mainFrame = true) =>
    answerRequest(`vantor:app:${name}`, payload, { pageId: 1, mainFrame, url: PAGE, window });
  return {
    keep: (texts: unknown) => ask("keepUnsaved", texts),
    lost: (mainFrame?: boolean) => ask("unsavedBeforeCrash", undefined, mainFrame),
    /** Another page takes the place of the last one. */
    follow(change: Partial<typeof state>) {
      Object.assign(state, change);
      for (const listener of listeners) listener();
    },
  };
}

test("only the page that follows a crash in the same window gets what was unsaved", async () => {
  const [one, other] = [openWindow(), openWindow()];
  await one.keep({ a: "typed", b: "sent" });
  // As the result below shows, null leaves a text as it was, so `a` stays "typed". A key that is
  // left out is dropped, as `b` is.
  await one.keep({ a: null, c: "more" });
  // Null tells a page that it follows no crash; an empty object says that it does, but nothing was
  // kept.
  expect(await one.lost()).toBeNull();
  other.follow({ followsCrash: true });
  expect(await other.lost()).toEqual({});

  one.follow({ followsCrash: true });
  // A second crash before anybody has asked must not lose the texts.
  one.follow({ followsCrash: true });
  expect(await one.lost()).toEqual({ a: "typed", c: "more" });
  await expect(one.lost(false)).rejects.toThrow("Rejected IPC sender");
});

test.each([
  ["an ordinary reload", { followsCrash: false }],
  ["the window's end", { destroyed: true, followsCrash: true }],
])("%s drops what was unsaved", async (_case, change) => {
  const { keep, lost, follow } = openWindow();
  await keep({ a: "typed" });
  follow(change);
  // Without this crash the answer couldn't show whether the texts were dropped or only held back.
  follow({ followsCrash: true });
  expect(await lost()).toEqual({});
});
