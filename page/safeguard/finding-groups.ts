/*
 * Turns a flat list of findings into groups by file and, within each file, by rule. Both levels
 * use the same groupBy, whose groups are never empty, so the first finding can always supply the
 * texts of its group.
 */
import { openScopeFindings, type SafeguardFinding } from "../../common/safeguard-findings";

/** One rule's findings in one file. */
export interface FindingPatternGroup {
  ruleName: string;
  severity: SafeguardFinding["severity"];
  explanation: string;
  redactedPreview: string;
  /**
   * The tuple type says that there is at least one finding, so callers may read the first without
   * a check.
   */
  findings: [SafeguardFinding, ...SafeguardFinding[]];
}

export interface FindingFileGroup {
  path: string;
  patterns: FindingPatternGroup[];
}

/** Open findings by file and rule, in the order in which they first appear. */
export function groupSafeguardFindings(findings: readonly SafeguardFinding[]): FindingFileGroup[] {
  // Findings with a blank path are dropped, because they can't be shown under a file.
  const open = openScopeFindings(findings).filter(({ path }) => path.trim() !== "");
  return groupBy(open, ({ path }) => path).map((ofFile) => ({
    path: ofFile[0].path,
    patterns: groupBy(ofFile, ({ rule_id, rule_name }) => rule_id.trim() || rule_name).map(
      patternGroup,
    ),
  }));
}

function patternGroup(findings: FindingPatternGroup["findings"]): FindingPatternGroup {
  const [{ rule_id, rule_name, severity, explanation, redacted_preview }] = findings;
  // One critical finding makes the whole group critical, wherever it stands. Without one, the
  // first finding's severity counts.
  const isCritical = findings.some((finding) => finding.severity === "CRITICAL");
  return {
    ruleName: rule_name.trim() || rule_id,
    severity: isCritical ? "CRITICAL" : severity,
    explanation,
    redactedPreview: redacted_preview,
    findings,
  };
}

/** Keys that differ in letter case only are the same. */
function groupBy<T>(items: readonly T[], keyOf: (item: T) => string): [T, ...T[]][] {
  const groups = new Map<string, [T, ...T[]]>();
  for (const item of items) {
    const key = keyOf(item).toLowerCase();
    // With "src/A.env", "b.txt" and "src/a.env" there are two groups: the first holds both
    // spellings and is shown as "src/A.env", the second holds "b.txt". A Map keeps insertion
    // order, which gives the order of first appearance.
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return [...groups.values()];
}
