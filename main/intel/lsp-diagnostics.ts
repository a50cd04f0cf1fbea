/*
 * Turns the raw diagnostics of a language server into records with bounded texts. Each field is
 * read by itself, so a missing or odd one becomes null and costs nothing else; only an entry
 * without a readable message is dropped.
 */
import { isOneOf } from "../../common/checks";
import type { LspDiagnostic } from "../../common/language-diagnostics";
import { isCut, plainText, plainTextOrNull, positionNumber, valueAt } from "./lsp-texts";

const DIAGNOSTIC_CAP = 100;
const MESSAGE_CAP = 500;
const SOURCE_CAP = 80;
const CODE_CAP = 64;
const SEVERITIES = [1, 2, 3, 4] as const;

interface ReadDiagnostics {
  diagnostics: LspDiagnostic[];
  /** Something was left out. */
  truncated: boolean;
}

/** What a server has to say about a file, in its order. */
export function readDiagnostics(reported: readonly unknown[]): ReadDiagnostics {
  // The cap comes before the reading, so entries that are dropped later still use up places. Of
  // 150 entries the last 50 are never read, and `truncated` is set.
  const read = reported.slice(0, DIAGNOSTIC_CAP);
  const diagnostics = read.flatMap((each) => readDiagnostic(each) ?? []);
  const truncated = reported.length > DIAGNOSTIC_CAP || read.some(isAnyTextCut);
  return { diagnostics, truncated };
}

function readDiagnostic(value: unknown): LspDiagnostic | undefined {
  const message = plainText(valueAt(value, "message"), MESSAGE_CAP);
  if (message === "") return undefined;
  const severity = valueAt(value, "severity");
  return {
    message,
    severity: isOneOf(severity, SEVERITIES) ? severity : null,
    line: positionNumber(valueAt(value, "range", "start", "line")),
    character: positionNumber(valueAt(value, "range", "start", "character")),
    endLine: positionNumber(valueAt(value, "range", "end", "line")),
    endCharacter: positionNumber(valueAt(value, "range", "end", "character")),
    source: plainTextOrNull(valueAt(value, "source"), SOURCE_CAP),
    code: plainTextOrNull(codeOf(value), CODE_CAP),
  };
}

/**
 * Looks at the raw values, since a shortened text no longer shows that it was cut. The caps must
 * be those that `readDiagnostic` uses.
 */
function isAnyTextCut(value: unknown) {
  return (
    isCut(valueAt(value, "message"), MESSAGE_CAP) ||
    isCut(valueAt(value, "source"), SOURCE_CAP) ||
    isCut(codeOf(value), CODE_CAP)
  );
}

/** A number, a text, or a record with either. */
function codeOf(diagnostic: unknown): unknown {
  const code = valueAt(diagnostic, "code");
  // Both 2304 and a record with the value 2304 give "2304".
  const value = valueAt(code, "value") ?? code;
  return Number.isFinite(value) ? String(value) : value;
}
