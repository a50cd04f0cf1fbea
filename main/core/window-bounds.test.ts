import { expect, test } from "vitest";
import { boundsOnVisibleDisplay } from "./window-bounds";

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
