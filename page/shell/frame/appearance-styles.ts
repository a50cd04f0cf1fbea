/*
 * Turns the stored choices and the resolved theme into concrete values, and those into CSS custom
 * properties. Missing choices are filled first from the theme's palette and the shared typography,
 * then the style tokens are built from the filled values. The contrast warning is worked out in
 * the same pass, so a caller that needs only styles gets them from the same values that the fields
 * show. Nothing here touches the document or keeps state.
 */
import type { Appearance } from "../../../common/settings";
import {
  contrastRatio,
  cssColor,
  lightAccentStyles,
  mustParse,
  parseAccent,
  parsedOr,
  type RgbaColor,
  rgbHex,
} from "./accent-colors";
import type { ResolvedTheme } from "./theme";

const DARK = {
  appBg: "#0C0F12",
  panel: "#101317",
  text: "#D7DCE2",
  muted: "#727C87",
  accentPrimary: "#E69405",
  accentSecondary: "#2DD4BF",
  editorBackground: "#14181D",
  editorForeground: "#D7DCE2",
  editorCaret: "#FFFFFF",
  statusOk: "#3DB87A",
  statusDanger: "#E04F4F",
};
/**
 * DARK is not declared const, so its colours have the type string and LIGHT may differ in values
 * but must have the same keys.
 */
type ThemePalette = typeof DARK;

const LIGHT: ThemePalette = {
  appBg: "#F4F6F8",
  panel: "#FFFFFF",
  text: "#1A1F24",
  muted: "#6E7A86",
  accentPrimary: "#E69405",
  accentSecondary: "#0A776A",
  editorBackground: "#FFFFFF",
  editorForeground: "#1A1F24",
  editorCaret: "#1A1F24",
  statusOk: "#1F8A55",
  statusDanger: "#C42B2B",
};

/**
 * Shared by both themes. The four numbers are pixels, the line height too: 20 means 20px and not a
 * multiple of the font size.
 */
const TYPOGRAPHY = {
  uiFont: "Segoe UI",
  monoFont: "Cascadia Mono",
  editorFont: "Cascadia Mono",
  baseFontSize: 13,
  editorFontSize: 13,
  proseLineHeight: 20,
  paragraphSpacing: 8,
};

const UI_FONT_FALLBACK = '"Segoe UI", "Segoe UI Variable", ui-sans-serif, system-ui, sans-serif';
const MONO_FONT_FALLBACK =
  '"Cascadia Mono", "Cascadia Code", Consolas, ui-monospace, Menlo, monospace';
/**
 * One letter or digit, then up to 79 more characters from a small set, so 80 at most. No quote
 * mark can match, which lets fontStack put the name between quotes.
 */
const FONT_NAME = /^[\p{L}\p{N}][\p{L}\p{N} ._-]{0,79}$/u;

/** What the checks call a colour, and the least contrast that it needs on its background. */
const CONTRAST_CHECKS = [
  ["PrimaryForeground vs AppBackground", "text", "appBg", 4.5],
  ["PrimaryForeground vs PanelBackground", "text", "panel", 4.5],
  ["MutedForeground vs PanelBackground", "muted", "panel", 3],
  ["EditorForeground vs EditorBackground", "editorForeground", "editorBackground", 4.5],
  ["EditorCaret vs EditorBackground", "editorCaret", "editorBackground", 3],
  ["StatusOk vs AppBackground", "statusOk", "appBg", 3],
  ["StatusDanger vs AppBackground", "statusDanger", "appBg", 3],
  ["AccentPrimary vs AppBackground", "accentPrimary", "appBg", 3],
] as const;
const MAX_WARNINGS = 3;

/** Written on the document only while the light theme has an accent of the user's. */
export const LIGHT_ACCENT_STYLE_KEYS = Object.keys(lightAccentStyles(mustParse("")));

interface EffectiveAppearance extends Omit<Appearance, "baseTheme"> {
  warnings: string;
}

/** Every choice with the theme's own value where the user made none. */
export function effectiveAppearance(appearance: Appearance, theme: ResolvedTheme) {
  const palette = theme === "light" ? LIGHT : DARK;
  const primary = parsedOr(appearance.accentPrimary, palette.accentPrimary);
  const secondary = parsedOr(appearance.accentSecondary, palette.accentSecondary);
  // Only null or undefined falls back to the default. An empty font name would be kept here and
  // then dropped by fontStack, since FONT_NAME needs at least one character.
  const pick = <Key extends keyof typeof TYPOGRAPHY>(key: Key) =>
    (appearance[key] ?? TYPOGRAPHY[key]) as (typeof TYPOGRAPHY)[Key];
  return {
    accentPrimary: cssColor(primary),
    accentSecondary: cssColor(secondary),
    uiFont: pick("uiFont"),
    monoFont: pick("monoFont"),
    editorFont: pick("editorFont"),
    baseFontSize: pick("baseFontSize"),
    editorFontSize: pick("editorFontSize"),
    proseLineHeight: pick("proseLineHeight"),
    paragraphSpacing: pick("paragraphSpacing"),
    warnings: contrastWarning(palette, primary),
  } satisfies EffectiveAppearance;
}

/** The style tokens that follow from the user's choices. */
export function appearanceStyles(
  appearance: Appearance,
  theme: ResolvedTheme,
): Record<string, string> {
  const effective = effectiveAppearance(appearance, theme);
  // Parsed again from the user's own choice, because the effective accent may just as well be the
  // theme's. In the dark theme this stays undefined and no light tokens are added.
  const ownAccent = theme === "light" ? parseAccent(appearance.accentPrimary ?? "") : undefined;
  return {
    ...(ownAccent ? lightAccentStyles(ownAccent) : {}),
    "--accent": effective.accentPrimary,
    "--amber": effective.accentPrimary,
    "--accent-secondary": effective.accentSecondary,
    "--font-ui": fontStack(effective.uiFont, UI_FONT_FALLBACK),
    "--font-mono": fontStack(effective.monoFont, MONO_FONT_FALLBACK),
    "--font-editor": fontStack(effective.editorFont, MONO_FONT_FALLBACK),
    "--fs-body": `${effective.baseFontSize}px`,
    "--fs-editor": `${effective.editorFontSize}px`,
    "--prose-line-height": `${effective.proseLineHeight}px`,
    "--prose-paragraph-spacing": `${effective.paragraphSpacing}px`,
  };
}

/** A name that is no font's name is left out: it would end up in the style sheet. */
function fontStack(name: string, fallback: string) {
  // The default "Segoe UI" also begins its fallback list, so it stands twice in the stack, which
  // does not change the font that is picked.
  return FONT_NAME.test(name) ? `"${name}", ${fallback}` : fallback;
}

function contrastWarning(palette: ThemePalette, accent: RgbaColor) {
  // A check that passes returns an empty array, which flatMap drops; a failing one adds its text.
  // Only the primary accent can be the user's, the other colours come from the palette. A ratio
  // equal to the minimum passes.
  const findings = CONTRAST_CHECKS.flatMap(([label, foreground, background, minimum]) => {
    const front = foreground === "accentPrimary" ? accent : mustParse(palette[foreground]);
    const back = mustParse(palette[background]);
    const ratio = contrastRatio(front, back);
    if (ratio >= minimum) return [];
    const colors = `fg ${rgbHex(front)} on ${rgbHex(back)}`;
    return `${label}: contrast ${ratio.toFixed(2)} < ${minimum.toFixed(1)} (${colors})`;
  });
  // Findings keep the order of CONTRAST_CHECKS, and those after the third are cut. The accent is
  // checked last, so its finding is the first to go once three palette colours fail.
  return findings.length === 0
    ? ""
    : `Contrast warnings: ${findings.slice(0, MAX_WARNINGS).join("; ")}`;
}
