/*
 * Checks where a drawing is first placed in its view and how zooming moves it.
 */
import { expect, test } from "vitest";
import { fitDiagram, zoomDiagram } from "./diagram-placement";

const view = { viewWidth: 600, viewHeight: 320, widthOnly: false };

// In the first row the width allows (600 - 56) / 500 = 1.088 but the height only 264 / 4000 =
// 0.066, so the drawing counts as tall and takes the width's zoom.
test.each([
  ["a tall drawing from its top", [500, 4000], view, [1.088, 28, 28]],
  ["a large one as small as it may get", [1000, 4000], view, [0.35, 125, 28]],
  ["a small one not too large", [20, 20], view, [2.4, 276, 136]],
  ["the width alone", [272, 1000], { ...view, widthOnly: true }, [2, 28, 28]],
])("fits %s", (_case, [diagramWidth = 0, diagramHeight = 0], room, [zoom, panX, panY]) => {
  const placed = fitDiagram({ diagramWidth, diagramHeight, ...room });
  expect(placed).toEqual({
    zoom: expect.closeTo(zoom ?? 0, 6),
    panX: expect.closeTo(panX ?? 0, 6),
    panY: expect.closeTo(panY ?? 0, 6),
  });
});

test("zooms about a point, within limits", () => {
  const start = { zoom: 1, panX: 24, panY: 24, centerX: 124, centerY: 224 };
  // The centre lies 100 right of the pan at 24; doubled that is 200, and 124 - 200 = -76.
  expect(zoomDiagram({ ...start, next: 2 })).toEqual({ zoom: 2, panX: -76, panY: -176 });
  expect(zoomDiagram({ ...start, zoom: 3, next: 3.15 }).zoom).toBe(3);
  expect(zoomDiagram({ ...start, next: 0.1 }).zoom).toBe(0.25);
});
