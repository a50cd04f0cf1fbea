/*
 * Draws filled shapes as path data. All run clockwise, so shapes that overlap become one; `hole`
 * runs the other way and cuts out.
 */
const THICKNESS = 1.25;

const rounded = (value: number) => Math.round(value * 100) / 100;
const path = (...parts: (string | number)[]) =>
  parts.map((part) => (typeof part === "number" ? rounded(part) : part)).join(" ");

/** A stroke with round ends through the points x, y, x, y … */
export function line(points: readonly number[], thickness = THICKNESS): string {
  const [fromX, fromY, toX, toY] = points;
  if (fromX === undefined || fromY === undefined || toX === undefined || toY === undefined) {
    return "";
  }
  const r = thickness / 2;
  const length = Math.hypot(toX - fromX, toY - fromY);
  const [dx, dy] = [((toY - fromY) * r) / length, ((fromX - toX) * r) / length];
  const stroke = path(
    "M",
    fromX + dx,
    fromY + dy,
    "L",
    toX + dx,
    toY + dy,
    "A",
    r,
    r,
    0,
    0,
    1,
    toX - dx,
    toY - dy,
    "L",
    fromX - dx,
    fromY - dy,
    "A",
    r,
    r,
    0,
    0,
    1,
    fromX + dx,
    fromY + dy,
    "Z",
  );
  return stroke + line(points.slice(2), thickness);
}

/** A line that ends where it began. */
export function outline(points: readonly number[], thickness = THICKNESS): string {
  return line([...points, ...points.slice(0, 2)], thickness);
}

/** A quarter of a ring or any other part, clockwise from one angle to another: 0 is right, 90 down. */
export function arc(x: number, y: number, r: number, from: number, to: number): string {
  const at = (radius: number, degrees: number) => {
    const angle = (degrees * Math.PI) / 180;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  };
  const half = THICKNESS / 2;
  const [outer, inner, isLong] = [r + half, r - half, to - from > 180 ? 1 : 0];
  return path(
    "M",
    ...at(outer, from),
    "A",
    outer,
    outer,
    0,
    isLong,
    1,
    ...at(outer, to),
    "A",
    half,
    half,
    0,
    0,
    1,
    ...at(inner, to),
    "A",
    inner,
    inner,
    0,
    isLong,
    0,
    ...at(inner, from),
    "A",
    half,
    half,
    0,
    0,
    1,
    ...at(outer, from),
    "Z",
  );
}

export function disc(x: number, y: number, r: number): string {
  return circle(x, y, r, 1);
}

function hole(x: number, y: number, r: number): string {
  return circle(x, y, r, 0);
}

export function ring(x: number, y: number, r: number): string {
  return disc(x, y, r + THICKNESS / 2) + hole(x, y, r - THICKNESS / 2);
}

function circle(x: number, y: number, r: number, clockwise: 0 | 1) {
  const half = ["A", r, r, 0, 1, clockwise];
  return path("M", x - r, y, ...half, x + r, y, ...half, x - r, y, "Z");
}

export function block(x: number, y: number, width: number, height: number, r: number): string {
  const corner = (toX: number, toY: number) => ["a", r, r, 0, 0, 1, toX, toY];
  return path(
    "M",
    x + r,
    y,
    "h",
    width - 2 * r,
    ...corner(r, r),
    "v",
    height - 2 * r,
    ...corner(-r, r),
    "h",
    2 * r - width,
    ...corner(-r, -r),
    "v",
    2 * r - height,
    ...corner(r, -r),
    "Z",
  );
}

/** Rows of squares from "#" and ".", parted by blanks; x and y are the upper left corner. */
export function pixels(x: number, y: number, rows: string): string {
  const runs = rows
    .split(" ")
    .flatMap((row, index) =>
      [...row.matchAll(/#+/g)].map(
        (run) => `M${x + run.index} ${y + index}h${run[0].length}v1h-${run[0].length}z`,
      ),
    );
  return runs.join("");
}
