/*
 * Pins down how a user's accent and font become style tokens and contrast warnings. Each case
 * changes a single choice on an appearance that has none, so whatever differs from the theme's
 * defaults comes from that choice.
 */
import { expect, test } from "vitest";
import type { Appearance } from "../../../common/settings";
import { appearanceStyles, effectiveAppearance } from "./appearance-styles";

const UNTOUCHED: Appearance = {
  baseTheme: "system",
  accentPrimary: null,
  accentSecondary: null,
  uiFont: null,
  monoFont: null,
  editorFont: null,
  baseFontSize: null,
  editorFontSize: null,
  proseLineHeight: null,
  paragraphSpacing: null,
};

/**
 * Returns the tokens in the order of the names, which the expected arrays below rely on. A token
 * that was not produced comes back as undefined.
 */
const lightAccent = (accentPrimary: string) => {
  const styles = appearanceStyles({ ...UNTOUCHED, accentPrimary }, "light");
  const names = ["--on-accent", "--text-accent", "--accent-text", "--focus", "--accent-hover"];
  return names.map((name) => styles[name]);
};

test.each([
  ["#E69405", ["#17130b", "#905d03", "#905d03", "#b87604", "#faa81a"]],
  ["#FFFFFF", ["#17130b", "#686868", "#686868", "#858585", "#ffffff"]],
  ["3366ff", ["#ffffff", "#1d55ff", "#1d55ff", "#3366ff", "#0a47ff"]],
  ["#e69", [undefined, undefined, undefined, undefined, undefined]],
  ["#E6940", [undefined, undefined, undefined, undefined, undefined]],
])("keeps the accent %s readable on light surfaces", (accent, expected) => {
  expect(lightAccent(accent)).toEqual(expected);
});

// Eight digits are read as alpha, red, green, blue, but CSS wants alpha at the end: 80 FF 00 00
// becomes #ff000080.
test("reads the alpha of a colour first and writes it last", () => {
  const styles = appearanceStyles({ ...UNTOUCHED, accentPrimary: "80FF0000" }, "dark");
  expect(styles).toMatchObject({ "--accent": "#ff000080", "--amber": "#ff000080" });
  expect(styles["--on-accent"]).toBeUndefined();
});

test("warns of an accent that is too pale for its theme", () => {
  const warning = (accentPrimary: string | null, theme: "dark" | "light") =>
    effectiveAppearance({ ...UNTOUCHED, accentPrimary }, theme).warnings;
  expect(warning(null, "light")).toBe(
    "Contrast warnings: AccentPrimary vs AppBackground: contrast 2.25 < 3.0 (fg #E69405 on #F4F6F8)",
  );
  expect(warning(null, "dark")).toBe("");
  expect(warning("#0A776A", "light")).toBe("");
});

// The refused names break one rule each: a quote mark inside, a hyphen at the start, and 81
// characters where 80 are allowed. The stack then begins with its first fallback.
test.each([
  ["Fira Code", '"Fira Code", "Cascadia Mono"'],
  ['Fira"; color: red', '"Cascadia Mono"'],
  ["-apple-system", '"Cascadia Mono"'],
  ["a".repeat(81), '"Cascadia Mono"'],
])("puts the font %s in front only if it can be one", (monoFont, start) => {
  const styles = appearanceStyles({ ...UNTOUCHED, monoFont }, "dark");
  expect(styles["--font-mono"]).toBe(
    `${start}, "Cascadia Code", Consolas, ui-monospace, Menlo, monospace`,
  );
});
