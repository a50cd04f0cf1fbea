/*
 * Makes the SVG pictures for the window from two tables. The first holds path data on a grid of
 * 16, worked out once when the module loads, and its glyphs are mostly filled shapes whose strokes
 * are outlines themselves. The second holds plain lines on a grid of 24 that are stroked when
 * drawn. Both end in the same drawing helper, and markup can ask for glyphs of the first table by
 * name.
 */
import { arc, block, disc, line, outline, ring } from "./glyph-pen";
import { drawing } from "./svg";

const FOLDER = outline([1.5, 3.5, 6, 3.5, 7.5, 5, 14.5, 5, 14.5, 12.5, 1.5, 12.5]);
/**
 * The outline leaves out the upper right corner, and the extra line draws the fold there.
 */
const FILE =
  outline([3.5, 1.5, 9, 1.5, 12.5, 5, 12.5, 14.5, 3.5, 14.5]) + line([9, 1.5, 9, 5, 12.5, 5]);
/**
 * A solid ground for the alert, info and clock glyphs, whose marks are cut out of it by the
 * even-odd rule.
 */
const DISC = disc(8, 8, 6.5);
/**
 * Eight short, thick teeth around the centre 8, 8. At 0 degrees the line runs from 13.5, 8 to
 * 14.2, 8. Its round end reaches inwards to 4.55 from the centre, inside the band of the outer
 * ring (4.125 to 5.375), so tooth and ring join without a gap.
 */
const COGS = [0, 45, 90, 135, 180, 225, 270, 315]
  .map((degrees) => {
    const [x, y] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
    return line([8 + 5.5 * x, 8 + 5.5 * y, 8 + 6.2 * x, 8 + 6.2 * y], 1.9);
  })
  .join("");

/**
 * The keys are the names that `icon` and `data-icon` accept. The entry for "copy" just makes that
 * name known, as its shape comes from COPY_SHEETS.
 */
const GLYPHS = {
  close: line([4, 4, 12, 12]) + line([12, 4, 4, 12]),
  stop: block(4, 4, 8, 8, 1.5),
  settings: ring(8, 8, 2) + ring(8, 8, 4.75) + COGS,
  terminal:
    block(1, 2, 14, 12, 2) +
    block(2.25, 3.25, 11.5, 9.5, 0.75) +
    "M4 6l.9-.9L7.8 8l-2.9 2.9L4 10l2-2zM8.5 9.75h3.5V11H8.5z",
  wrench: arc(10.75, 5.25, 2.9, 0, 270) + line([8.6, 7.4, 3, 13]),
  chat:
    outline([1.5, 2.5, 10.5, 2.5, 10.5, 8.5, 5.5, 8.5, 3.5, 10.5, 3.5, 8.5, 1.5, 8.5]) +
    line([13, 5.5, 14.5, 5.5, 14.5, 11.5, 12.5, 11.5, 12.5, 13.5, 10.5, 11.5, 6.5, 11.5]),
  filter: outline([2, 3.5, 14, 3.5, 9.5, 8.75, 9.5, 13, 6.5, 11.5, 6.5, 8.75]),
  search: ring(7, 7, 4.5) + line([10.25, 10.25, 13.5, 13.5]),
  code:
    line([4.5, 5, 1.5, 8, 4.5, 11]) + line([11.5, 5, 14.5, 8, 11.5, 11]) + line([9, 3.5, 7, 12.5]),
  eye:
    "M8 3C4.9 3 2.3 4.9 1 8c1.3 3.1 3.9 5 7 5s5.7-1.9 7-5c-1.3-3.1-3.9-5-7-5z" +
    "M8 4.25c2.4 0 4.4 1.4 5.6 3.75-1.2 2.35-3.2 3.75-5.6 3.75S3.6 10.35 2.4 8C3.6 5.65 5.6 4.25 8 4.25z" +
    disc(8, 8, 2.1),
  lock:
    outline([3.5, 7.5, 12.5, 7.5, 12.5, 13.5, 3.5, 13.5]) +
    line([5.5, 7.5, 5.5, 5]) +
    arc(8, 5, 2.5, 180, 360) +
    line([10.5, 5, 10.5, 7.5]),
  chevron: line([4, 6, 8, 10, 12, 6]),
  folder: FOLDER,
  "folder-plus": FOLDER + line([8, 6.75, 8, 10.75]) + line([6, 8.75, 10, 8.75]),
  file: FILE,
  "file-add": FILE + line([8, 7.5, 8, 11.5]) + line([6, 9.5, 10, 9.5]),
  "git-branch":
    ring(4.5, 12.5, 1.5) +
    ring(11.5, 4, 1.5) +
    line([4.5, 2.5, 4.5, 11]) +
    arc(8.5, 5.5, 3, 0, 90) +
    line([8.5, 8.5, 4.5, 8.5]),
  more: disc(3.5, 8, 1.1) + disc(8, 8, 1.1) + disc(12.5, 8, 1.1),
  add: line([8, 3.5, 8, 12.5]) + line([3.5, 8, 12.5, 8]),
  trash:
    line([2.5, 4.5, 13.5, 4.5]) +
    line([6, 4.5, 6, 2.5, 10, 2.5, 10, 4.5]) +
    line([4, 4.5, 4.5, 13.5, 11.5, 13.5, 12, 4.5]) +
    line([6.75, 7, 6.75, 11]) +
    line([9.25, 7, 9.25, 11]),
  attach:
    "M13.25 7.25 8 12.5a3.2 3.2 0 0 1-4.5-4.5l5.4-5.4a2.15 2.15 0 0 1 3 3L6.6 10.9a1 1 0 0 1-1.5-1.5L9.9 4.6",
  "arrow-up": line([8, 13, 8, 3.25]) + line([4, 7.25, 8, 3.25, 12, 7.25]),
  copy: "",
  check: line([3.5, 8.5, 6.5, 11.5, 12.5, 5]),
  alert: `${DISC}${block(7.3, 4.25, 1.4, 4.75, 0.7)}${disc(8, 11, 0.85)}`,
  info: `${DISC}${block(7.3, 7, 1.4, 4.75, 0.7)}${disc(8, 5, 0.85)}`,
  clock: `${DISC}M7.4 4.25h1.2v3.5l2.3 1.4-.6 1L7.4 8.4z`,
  reload: arc(8, 8, 5.2, 20, 343) + line([13.5, 2.8, 13.5, 6.6, 9.7, 6.6]),
  globe:
    ring(8, 8, 6) +
    line([2, 8, 14, 8]) +
    arc(13.62, 8, 8.22, 133.1, 226.9) +
    arc(2.38, 8, 8.22, -46.9, 46.9),
  pause: block(4, 3.5, 2.75, 9, 0.75) + block(9.25, 3.5, 2.75, 9, 0.75),
  spinner: arc(8, 8, 5.5, -90, 0),
};

type GlyphName = keyof typeof GLYPHS;

/**
 * Glyphs with a shape inside a shape that is not drawn in the opposite direction. Both blocks of
 * "terminal" run clockwise, so "nonzero" would fill the screen; "evenodd" counts two and leaves it
 * open. The rest need "nonzero", or the strokes of "close" would have a hole where they cross.
 */
const EVEN_ODD: readonly GlyphName[] = ["terminal", "alert", "info", "clock", "eye"];
const COPY_SHEETS = [
  "M6.5 2.5h5a1 1 0 0 1 1 1V9a1 1 0 0 1-1 1h-5a1 1 0 0 1-1-1V3.5a1 1 0 0 1 1-1z",
  "M3.5 5.5h5a1 1 0 0 1 1 1V12a1 1 0 0 1-1 1h-5a1 1 0 0 1-1-1V6.5a1 1 0 0 1 1-1z",
];

/** One of the small pictures of buttons, marks and notices. */
export function icon(name: GlyphName): SVGSVGElement {
  const stroked = { fill: "none", stroke: "currentColor", "stroke-width": "1.25" };
  if (name === "copy") {
    return drawing("icon", 16, COPY_SHEETS, { ...stroked, "stroke-linejoin": "round" });
  }
  // The clip is a single open curve, so it is stroked; a fill would close it into a blot.
  const look =
    name === "attach" ? { ...stroked, "stroke-linecap": "round" } : { fill: "currentColor" };
  const rule = EVEN_ODD.includes(name) ? "evenodd" : "nonzero";
  return drawing("icon", 16, [GLYPHS[name]], { ...look, "fill-rule": rule });
}

/** Puts the pictures into the markup: each element with a glyph's name in `data-icon` gets it. */
export function paintIcons(): void {
  for (const host of document.querySelectorAll<HTMLElement>("[data-icon]")) {
    const name = host.dataset.icon ?? "";
    // Checking own keys keeps out inherited names such as "constructor" and makes the cast below
    // hold. An element that already has a picture is skipped, so a repeated call adds only what is
    // new.
    if (Object.hasOwn(GLYPHS, name) && !host.querySelector("svg")) {
      host.append(icon(name as GlyphName));
    }
  }
}

/** Outlines on a grid of 24. */
const OUTLINES = {
  "chevron-down": ["M6 9l6 6 6-6"],
  "chevron-up": ["M6 15l6-6 6 6"],
  "settings-2": [
    "M4 7h6M16 7h4M4 17h4M14 17h6",
    "M10 7a3 3 0 1 0 6 0a3 3 0 1 0-6 0",
    "M8 17a3 3 0 1 0 6 0a3 3 0 1 0-6 0",
  ],
  "shield-check": ["M12 3l7 3v5.5c0 4.6-2.9 7.9-7 9.5c-4.1-1.6-7-4.9-7-9.5V6z", "M9 12l2 2 4-4"],
  activity: ["M3 12h4l3-8 4 16 3-8h4"],
};

/**
 * At 16 pixels for a grid of 24, the stroke of 2 comes out about 1.33 wide, close to the 1.25 of
 * the other glyphs.
 */
export function lucideIcon(name: keyof typeof OUTLINES): SVGSVGElement {
  return drawing(`icon lucide-icon lucide-${name}`, 24, OUTLINES[name], {
    width: "16",
    height: "16",
    focusable: "false",
    fill: "none",
    stroke: "currentColor",
    "stroke-width": "2",
    "stroke-linecap": "round",
    "stroke-linejoin": "round",
  });
}
