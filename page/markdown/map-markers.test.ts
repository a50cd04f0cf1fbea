import { expect, test } from "vitest";
import { withoutMapMarkers } from "./map-markers";

test("a blueprint is read without the lines that mark its map, and keeps all others", () => {
  const blueprint =
    "TBD\n\n<!-- vantor:map:begin updated=17 -->\n## Map\n<!-- a note -->\n<!-- vantor:map:end -->";
  expect(withoutMapMarkers(blueprint)).toBe("TBD\n\n## Map\n<!-- a note -->\n");
  const about = "The map stands between `<!-- vantor:map:begin -->` and its end.";
  expect(withoutMapMarkers(about)).toBe(about);
});
