/*
 * Holds the assembled page against the region tables, so that an element which is lost or has
 * become another tag is told with the message of its region. `checkPage` parses the markup, makes
 * it the global document and requires the regions in table order.
 */
import { Window } from "happy-dom";
import { afterEach, expect, test, vi } from "vitest";
import { assembleMarkup } from "../../scripts/build.mjs";
import { PANEL_REGIONS, requireRegion, SINGLE_REGIONS, WINDOW_REGIONS } from "./page-regions";

const markup = await assembleMarkup();
afterEach(() => vi.unstubAllGlobals());

function checkPage(html: string) {
  const { document } = new Window();
  document.write(html);
  // `requireRegion` reads the global `document`; the stub is removed after each test.
  vi.stubGlobal("document", document);
  const regions = [...WINDOW_REGIONS, ...PANEL_REGIONS, ...Object.values(SINGLE_REGIONS)];
  for (const region of regions) requireRegion(region);
}

test("the page holds every element that its panels need", () => {
  expect(() => checkPage(markup)).not.toThrow();
});

test.each([
  ["an element of another kind", '<ul id="git-files"', '<p id="git-files"', "Missing git"],
  ["a lost button", 'id="about-close"', "", "Missing About Vantor"],
  ["the first of two broken regions", /id="(tree|estate-region)"/g, "", "Missing project tree"],
])("tells the region of %s", (_case, part, replacement, message) => {
  // `replace` returns a new string, so the cases don't affect each other. If a part is no longer
  // in the markup, nothing breaks and the case fails for want of an error.
  expect(() => checkPage(markup.replace(part, replacement))).toThrow(message);
});

test("no field has the browser write down what is typed, to restore it after a crash", () => {
  const { document } = new Window();
  document.write(markup);
  const texts = "textarea, input:is([type=text], [type=search], [type=url], :not([type]))";
  const fields = document.querySelectorAll(`:is(${texts}):not([autocomplete])`);
  // Comparing the markup of the fields makes a failure print the offending ones.
  expect([...fields].map(({ outerHTML }) => outerHTML)).toEqual([]);
});
