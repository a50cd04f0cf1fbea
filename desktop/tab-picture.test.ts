import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BrowserSession } from "./browser-connection";
import { createTabPicture } from "./tab-picture";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a picture that the browser has left out is asked for again, and none after the last", async () => {
  let sendFrame: (frame: unknown) => void = () => undefined;
  const send = vi.fn(async () => undefined);
  const session = {
    on: (_event: string, listener: typeof sendFrame) => {
      sendFrame = listener;
    },
    send,
    tell: () => undefined,
  } as unknown as BrowserSession;
  const picture = createTabPicture(session, async () => undefined);
  const asked = async (seconds: number) => {
    send.mockClear();
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    return send.mock.calls.length;
  };

  picture.show();
  expect(await asked(1)).toBe(1);
  sendFrame({ data: "iVBOR", sessionId: 1 });
  expect(await asked(60)).toBe(0);

  picture.resized();
  expect(await asked(0.9)).toBe(1);
  sendFrame({ data: "iVBOR", sessionId: 2 });
  expect(await asked(60)).toBe(0);
});
