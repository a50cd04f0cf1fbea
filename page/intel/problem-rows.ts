import type { LspDiagnostic } from "../../common/language-diagnostics";
import { lazy } from "../../common/lazy";

/** One line of the list. Its place counts from 0. */
export interface ProblemRow {
  projectId: string;
  relativePath: string;
  origin: "lsp" | "task";
  item: Pick<LspDiagnostic, "message" | "line" | "character" | "source" | "code"> & {
    severity: number | null;
  };
}

interface Severity {
  label: string;
  /** Errors have a picture of their own. */
  glyph: string;
  one: string;
  many: string;
}

const OTHER: Severity = { label: "Problem", glyph: "•", one: "problem", many: "problems" };
const SEVERITIES: readonly Severity[] = [
  { label: "Error", glyph: "", one: "error", many: "errors" },
  { label: "Warning", glyph: "!", one: "warning", many: "warnings" },
  { label: "Info", glyph: "i", one: "info", many: "info" },
  { label: "Hint", glyph: "•", one: "hint", many: "hints" },
  OTHER,
];

const severityRank = ({ item }: ProblemRow) =>
  item.severity !== null && [1, 2, 3, 4].includes(item.severity) ? item.severity : 5;

export const severityOf = (row: ProblemRow): Severity => SEVERITIES[severityRank(row) - 1] ?? OTHER;

const collator = lazy(() => new Intl.Collator());
const place = (value: number | null) => value ?? Number.MAX_SAFE_INTEGER;

/** The worst first, then by project, file and place. What has no place comes last. */
export function sortProblemRows(
  rows: readonly ProblemRow[],
  projectName: (projectId: string) => string,
): ProblemRow[] {
  return [...rows].sort(
    (one, other) =>
      severityRank(one) - severityRank(other) ||
      collator().compare(projectName(one.projectId), projectName(other.projectId)) ||
      collator().compare(one.relativePath, other.relativePath) ||
      place(one.item.line) - place(other.item.line) ||
      place(one.item.character) - place(other.item.character),
  );
}

/** Such as "2 errors · 1 warning". */
export function problemSummary(rows: readonly ProblemRow[]): string {
  return SEVERITIES.map((severity, index) => {
    const count = rows.filter((row) => severityRank(row) === index + 1).length;
    return count === 0 ? "" : `${count} ${count === 1 ? severity.one : severity.many}`;
  })
    .filter(Boolean)
    .join(" · ");
}

/** As editors count; empty when the line is not known. */
export function problemCoordinates({ item: { line, character } }: ProblemRow): string {
  if (line === null) return "";
  return character === null ? `${line + 1}` : `${line + 1}:${character + 1}`;
}

export function problemSourceLabel({ origin, item: { source, code } }: ProblemRow): string {
  const label = [source, code].filter(Boolean).join(" ") || "Language server";
  return origin === "task" ? `Task · ${label}` : label;
}

/** False for a path that might lead out of its project. */
export function isProblemPath(path: string): boolean {
  const isInLength = path.length > 0 && path.length <= 4096;
  const hasOddSigns = /[\0\\]|^[a-z]:/i.test(path);
  return isInLength && !hasOddSigns && !path.split("/").some((piece) => ["", ".."].includes(piece));
}
