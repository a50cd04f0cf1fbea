import { expect, test } from "vitest";
import { boundsOnVisibleDisplay, isLargerThanAll, isTitleBarVisible } from "./window-bounds";

const left = { x: -1920, y: 0, width: 1920, height: 1080 };
const main = { x: 0, y: 30, width: 1280, height: 770 };

test.each([
  ["partly on the second display", { x: -2000, y: 900, width: 100, height: 200 }, true],
  ["touching an edge only", { x: 1280, y: 100, width: 800, height: 600 }, false],
  ["behind the upper bar", { x: 10, y: 0, width: 800, height: 30 }, false],
  ["without any width", { x: 10, y: 100, width: 0, height: 600 }, false],
])("a window %s", (_case, bounds, visible) => {
  expect(boundsOnVisibleDisplay(bounds, [left, main])).toBe(visible);
});

const low = { x: 0, y: 300, width: 1366, height: 768 };

test.each([
  ["that fills both displays", { x: -1920, y: 20, width: 3286, height: 1068 }, false, true],
  [
    "that fills them, with edges that nobody sees",
    { x: -1927, y: 13, width: 3300, height: 1087 },
    false,
    true,
  ],
  ["wider than both", { x: -1920, y: 20, width: 3320, height: 700 }, true, true],
  ["higher than both", { x: 0, y: 320, width: 1000, height: 1100 }, true, true],
  ["in the corner, as Wayland has it", { x: 0, y: 0, width: 1200, height: 760 }, false, false],
  ["partly above the lower display", { x: 10, y: 280, width: 1200, height: 760 }, false, false],
  [
    "at the upper edge, without a title bar",
    { x: 10, y: 300, width: 1200, height: 760 },
    false,
    true,
  ],
  ["moved out at the left and below", { x: -2900, y: 1000, width: 1200, height: 760 }, false, true],
])("a window %s", (_case, bounds, isTooLarge, hasTitleBar) => {
  const displays = [left, low];
  expect(isLargerThanAll(bounds, displays)).toBe(isTooLarge);
  expect(isTitleBarVisible(bounds, displays)).toBe(hasTitleBar);
});
