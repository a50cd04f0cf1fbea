/** Whole numbers up to 255; an `a` of 255 is opaque. */
export interface RgbaColor {
  r: number;
  g: number;
  b: number;
  a: number;
}

/**
 * The optional pair is the alpha. Six digits leave it undefined, and eight fill all four groups.
 */
const HEX_PAIRS = /^#?([\da-f]{2})?([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i;

/** The darkest surface that the light theme puts text on. */
const LIGHT_WORST_SURFACE = mustParse("#e4e9ee");
const INK_ON_ACCENT_DARK = mustParse("#17130b");
const INK_ON_ACCENT_LIGHT = mustParse("#ffffff");
/**
 * WCAG 2 asks for this much at level AA for text of normal size.
 */
const TEXT_CONTRAST = 4.5;
const MARK_CONTRAST = 3;
const HOVER_SHIFT = 0.08;
const DARKEN_STEP = 0.004;

/** Six digits, or eight with the alpha first. */
export function parseAccent(text: string): RgbaColor | undefined {
  const pairs = HEX_PAIRS.exec(text.trim())?.slice(1);
  if (!pairs) return undefined;
  // `80FF0000` gives an alpha of 128 and a red of 255. A missing pair passes through `&&` as
  // undefined, and the default then makes the color opaque.
  const [a = 255, r = 0, g = 0, b = 0] = pairs.map((pair) => pair && Number.parseInt(pair, 16));
  return { r, g, b, a } as RgbaColor;
}

/**
 * Gives opaque black, and throws nothing, when the text is no color.
 */
export function mustParse(text: string): RgbaColor {
  return parseAccent(text) ?? { r: 0, g: 0, b: 0, a: 255 };
}

export function parsedOr(text: string | null, fallback: string): RgbaColor {
  return parseAccent(text ?? "") ?? mustParse(fallback);
}

const hexPair = (channel: number) => channel.toString(16).padStart(2, "0");

/** As style sheets write it, the alpha last and only when it matters. */
export function cssColor({ r, g, b, a }: RgbaColor): string {
  return `#${[r, g, b, ...(a === 255 ? [] : [a])].map(hexPair).join("")}`;
}

export function rgbHex(color: RgbaColor): string {
  return cssColor({ ...color, a: 255 }).toUpperCase();
}

/** Of WCAG 2, from 1 to 21. */
export function contrastRatio(first: RgbaColor, second: RgbaColor): number {
  // Sorted, so the order of the arguments doesn't matter. White on black gives 1.05 / 0.05 = 21,
  // and two equal colors give 1. The alpha is not counted.
  const [darker = 0, lighter = 0] = [first, second].map(relativeLuminance).sort((a, b) => a - b);
  return (lighter + 0.05) / (darker + 0.05);
}

function relativeLuminance({ r, g, b }: RgbaColor) {
  const [red = 0, green = 0, blue = 0] = [r, g, b].map((channel) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** What a light theme needs beside an accent that the user chose: ink, text, focus ring, hover. */
export function lightAccentStyles(accent: RgbaColor): Record<string, string> {
  // The ink with more contrast wins, the dark one on a tie. The hover color below moves away from
  // that ink, lighter under dark ink and darker under white, so the label stays readable.
  const prefersDarkInk =
    contrastRatio(accent, INK_ON_ACCENT_DARK) >= contrastRatio(accent, INK_ON_ACCENT_LIGHT);
  const text = cssColor(darkenUntil(accent, LIGHT_WORST_SURFACE, TEXT_CONTRAST));
  return {
    "--on-accent": cssColor(prefersDarkInk ? INK_ON_ACCENT_DARK : INK_ON_ACCENT_LIGHT),
    "--text-accent": text,
    "--accent-text": text,
    "--focus": cssColor(darkenUntil(accent, LIGHT_WORST_SURFACE, MARK_CONTRAST)),
    "--accent-hover": cssColor(shiftLightness(accent, prefersDarkInk ? HOVER_SHIFT : -HOVER_SHIFT)),
  };
}

/** Keeps the hue, and makes it only as dark as the contrast asks for. */
function darkenUntil(color: RgbaColor, surface: RgbaColor, minimum: number) {
  const opaque = { ...color, a: 255 };
  if (contrastRatio(opaque, surface) >= minimum) return opaque;
  const { hue, saturation, lightness } = hslOf(color);
  // Each try is measured after rounding to whole channels, so the color returned is the very one
  // that met the minimum. With this step a search takes about 250 tries at most.
  for (let tried = lightness; tried > 0; tried -= DARKEN_STEP) {
    const darker = fromHsl(hue, saturation, tried);
    if (contrastRatio(darker, surface) >= minimum) return darker;
  }
  return fromHsl(hue, saturation, 0);
}

function shiftLightness(color: RgbaColor, amount: number) {
  const { hue, saturation, lightness } = hslOf(color);
  return fromHsl(hue, saturation, Math.min(1, Math.max(0, lightness + amount)));
}

/** All three from 0 to 1. */
function hslOf(color: RgbaColor) {
  const [r, g, b] = [color.r / 255, color.g / 255, color.b / 255];
  const [max, min] = [Math.max(r, g, b), Math.min(r, g, b)];
  const lightness = (max + min) / 2;
  const delta = max - min;
  // Grays have no hue. Black and white must leave here too, as the divisor below would be 0 for
  // them.
  if (delta === 0) return { hue: 0, saturation: 0, lightness };
  const saturation = delta / (lightness > 0.5 ? 2 - max - min : max + min);
  // Counts in sixths of the circle, with red at 0, green at 2 and blue at 4. Adding 6 keeps reds
  // that lean to blue from going negative: `#ff0080` gives -0.502, which becomes 5.498.
  const sixth =
    max === r ? ((g - b) / delta + 6) % 6 : max === g ? (b - r) / delta + 2 : (r - g) / delta + 4;
  return { hue: sixth / 6, saturation, lightness };
}

function fromHsl(hue: number, saturation: number, lightness: number): RgbaColor {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number) => {
    // Pure red has hue 0 and a reach of 0.5. With offset 0, `at` is 0 and the inner value is held
    // at -1, so the channel is 255 * (0.5 + 0.5) = 255. Offsets 8 and 4 both give 1, and so 0.
    const at = (offset + hue * 12) % 12;
    return Math.round(255 * (lightness - reach * Math.max(-1, Math.min(at - 3, 9 - at, 1))));
  };
  return { r: channel(0), g: channel(8), b: channel(4), a: 255 };
}
