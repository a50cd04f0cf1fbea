/*
 * Draws one file's findings as a section, both for the plain folder report and for a git review.
 * Passing ticks selects the review form: the heading gets a tick box and an opening link, and each
 * finding gets its own button. The state of the ticks belongs to the caller, and clicks only
 * report back through the callbacks.
 */
import type { FindingReference, SafeguardFinding } from "../../common/safeguard-findings";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import type { FindingFileGroup, FindingPatternGroup } from "./finding-groups";

export type OpenFinding = (finding: FindingReference) => unknown;

/** How a review's files are ticked. A plain report has no tick boxes. */
export interface FileTicks {
  /**
   * Read once while drawing; later changes go out through onTick.
   */
  isTicked(path: string): boolean;
  isBusy: boolean;
  label(path: string): string;
  onTick(path: string, isTicked: boolean): void;
}

export function lastPathPiece(path: string): string {
  // Both separators count, and empty pieces are skipped: "C:\repo\src\" gives "src". A path of
  // separators alone, such as "/", has no piece and is returned whole.
  return path.split(/[/\\]/).findLast(Boolean) ?? path;
}

export function countOf(count: number, noun: string): string {
  // Only 1 is singular, so 0 gives "0 files". The plural just adds an "s", so the noun has to
  // allow that.
  return `${count} ${noun}${count === 1 ? "" : "s"}`;
}

export function fileGroup(
  { path, patterns }: FindingFileGroup,
  root: string,
  openFinding: OpenFinding,
  ticks?: FileTicks,
): HTMLElement {
  const name = showDirectionControls(lastPathPiece(path));
  // These converted texts are for display. Ticking and opening use the raw path, which must match
  // the real file. A file directly in the root has equal name and path, and the path line is left
  // out.
  const shownPath = showDirectionControls(path);
  // Not the group's path: files whose names differ in letter case only are in one group.
  const open = ({ path, line }: SafeguardFinding) => openFinding({ root, path, line });
  return el(
    "section",
    { className: "safeguard-file" },
    ticks
      ? tickHeading(name, path, ticks, () => patterns[0] && open(patterns[0].findings[0]))
      : el("h4", {}, name),
    ...(shownPath === name ? [] : [el("p", { className: "safeguard-path" }, shownPath)]),
    ...patterns.map((group) => patternGroup(group, open, ticks !== undefined)),
  );
}

function tickHeading(name: string, path: string, ticks: FileTicks, onOpen: () => unknown) {
  const tick = el("input", {
    type: "checkbox",
    checked: ticks.isTicked(path),
    disabled: ticks.isBusy,
    ariaLabel: ticks.label(path),
    // The browser has switched the box before this event, so checked is already the new state.
    onchange: () => ticks.onTick(path, tick.checked),
  });
  const properties = { type: "button", className: "safeguard-link", title: "Open file" } as const;
  return el("h4", {}, tick, el("button", { ...properties, onclick: onOpen }, name));
}

function patternGroup(
  group: FindingPatternGroup,
  open: (finding: SafeguardFinding) => unknown,
  showsEveryLine: boolean,
) {
  const { severity, ruleName, explanation, redactedPreview, findings } = group;
  // Counts all findings of the rule, even when only one of them gets a button below.
  const headline = [severity, ruleName, countOf(findings.length, "instance")].join("  ·  ");
  const section = el(
    "div",
    { className: "safeguard-pattern" },
    el("p", { className: `safeguard-rule safeguard-${severity.toLowerCase()}` }, headline),
  );
  // An empty preview gets no block at all.
  if (redactedPreview) section.append(el("pre", {}, redactedPreview));
  section.append(
    el(
      "p",
      { className: "text-muted" },
      explanation || "A deterministic local detector found explicit secret-like material.",
    ),
    el(
      "div",
      { className: "safeguard-lines" },
      ...(showsEveryLine ? findings : findings.slice(0, 1)).map((finding) =>
        el(
          "button",
          { type: "button", onclick: () => open(finding) },
          finding.line > 0 ? `Open file at line ${finding.line}` : "Open file",
        ),
      ),
    ),
  );
  return section;
}
