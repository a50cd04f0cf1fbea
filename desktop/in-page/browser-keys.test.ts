import { expect, test } from "vitest";
import { isForBrowser } from "./browser-keys";

test.each([
  // With a keyboard for Russian, and one for Hebrew.
  ["м", "V", "Ctrl", false],
  ["Я", "Z", "Ctrl Shift", false],
  ["ц", "W", "Ctrl", true],
  ["'", "W", "Ctrl", true],
  ["Т", "N", "Ctrl Shift", true],
  // The browser goes by the place of Latin letters, too: of Turkmenistan, and of France (BÉPO).
  ["ç", "C", "Ctrl", false],
  ["é", "W", "Ctrl", true],
  // The key of Q on a French one.
  ["a", "A", "Ctrl", false],
])("%s on the key %s with %s acts on the browser: %s", (key, place, held, expected) => {
  const event = {
    key,
    keyCode: place.charCodeAt(0),
    ctrlKey: held.includes("Ctrl"),
    shiftKey: held.includes("Shift"),
  };
  expect(isForBrowser(event as KeyboardEvent)).toBe(expected);
});
