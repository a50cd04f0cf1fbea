import { expect, test } from "vitest";
import { placeBeside } from "./window-place";

const SIZE = { width: 1200, height: 760 };
const LARGE = { x: 0, y: 27, width: 1920, height: 1053 };
/** To the right of the large one. */
const LOW = { x: 1920, y: 0, width: 1366, height: 800 };
const SMALL = { x: 0, y: 0, width: 1024, height: 600 };

test.each([
  ["below and beside the one in front", [LARGE], { x: 10, y: 47 }, { x: 42, y: 79 }],
  [
    "with its title bar at the top, once there is no room below",
    [LARGE],
    { x: 10, y: 300 },
    { x: 0, y: 67 },
  ],
  ["on the display of the one in front", [LARGE, LOW], { x: 1930, y: 20 }, { x: 1920, y: 40 }],
  ["nowhere on a display that is too small", [SMALL], { x: 0, y: 19 }, undefined],
])("a further window is placed %s", (_case, areas, front, place) => {
  expect(placeBeside(front, SIZE, areas)).toEqual(place);
});
