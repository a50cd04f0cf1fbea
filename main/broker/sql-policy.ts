import type { QueryAuthority, QueryPolicy } from "../../common/connections";
import type { PolicyDecision } from "../../common/settings";
import { readSql } from "./sql-text";

type SqlClass = "read" | "data" | "schema" | "admin" | "unknown";

interface SqlAssessment {
  authority: QueryAuthority;
  /** Why it may not run; empty when it may. */
  reason: string;
  /** What the user's global policy knows it by. */
  actionId: string;
}

const FIRST_WORDS: Record<SqlClass, readonly string[]> = {
  read: ["SELECT", "SHOW", "DESCRIBE", "DESC", "EXPLAIN"],
  data: ["INSERT", "UPDATE", "DELETE", "REPLACE", "LOAD", "CALL"],
  schema: ["CREATE", "ALTER", "DROP", "TRUNCATE", "RENAME"],
  admin: ["GRANT", "REVOKE", "KILL", "SET", "FLUSH", "RESET"],
  unknown: [],
};

const ACTIONS: Record<SqlClass, string> = {
  read: "database.discover",
  data: "database.mutate",
  schema: "database.ddl",
  admin: "database.grant",
  unknown: "database.grant",
};

const BLOCKED = "query class is blocked by connection policy";

/**
 * What makes a reading statement more than that: it writes, locks, remembers or reads files. The
 * words may begin right behind a number: `1.5INTO OUTFILE` writes a file.
 */
const SIDE_EFFECTS = [
  /INTO\s*(?:(?:OUTFILE|DUMPFILE)\b|@)/,
  /FOR\s+(?:UPDATE|SHARE)\b/,
  /LOCK\s+IN\s+SHARE\s+MODE\b/,
  /\b(?:GET_LOCK|RELEASE_LOCK)\s*\(/i,
  // Answers what stands in any file of the server.
  /\bLOAD_FILE\s*\(/i,
  /\bLAST_INSERT_ID\s*\(\s*[^)\s]/i,
  /:=/,
];

/** The only statements that are ever sent to a database. */
export function isSingleReadOnlySql(sql: string): boolean {
  const { code, statements, isUnclear } = readSql(sql);
  return (
    !isUnclear &&
    statements === 1 &&
    classOf(code) === "read" &&
    !SIDE_EFFECTS.some((effect) => effect.test(code))
  );
}

/** What a connection lets agents do with this text. */
export function assessSql(sql: string, policy: QueryPolicy): SqlAssessment {
  const { code, statements } = readSql(sql);
  const classification = classOf(code);
  const actionId = ACTIONS[classification];
  if (statements > 1 && !policy.allowMultipleStatements) {
    return { authority: "block", reason: "multiple SQL statements are disabled", actionId };
  }
  if (policy.unrestricted) return { authority: "auto", reason: "", actionId };
  const authority = authorityFor(classification, policy);
  if (authority !== "block") return { authority, reason: "", actionId };
  const reason = classification === "unknown" ? "SQL classification is unknown" : BLOCKED;
  return { authority, reason, actionId };
}

/** The user's global policy can only make it stricter. */
export function tightenAssessment(
  assessment: SqlAssessment,
  globalDecision: PolicyDecision,
): SqlAssessment {
  if (assessment.authority === "block" || globalDecision === "allow") return assessment;
  return globalDecision === "block"
    ? { ...assessment, authority: "block", reason: BLOCKED }
    : { ...assessment, authority: "ask" };
}

function authorityFor(classification: SqlClass, policy: QueryPolicy): QueryAuthority {
  switch (classification) {
    case "read":
      return policy.read;
    case "data":
      return policy.dataModification;
    case "schema":
      return policy.schemaModification;
    case "admin":
      return policy.administrative;
    default:
      return "block";
  }
}

function classOf(code: string): SqlClass {
  const [first] = /[A-Z_]+/.exec(code) ?? [];
  const word = first === "WITH" ? mainWordAfterWith(code) : first;
  const classes = Object.keys(FIRST_WORDS) as SqlClass[];
  return classes.find((each) => word && FIRST_WORDS[each].includes(word)) ?? "unknown";
}

const MAIN_WORDS = ["SELECT", "INSERT", "UPDATE", "DELETE", "REPLACE"];

/** The statement proper follows the parenthesised ones that `WITH` names, `$SELECT` for one. */
function mainWordAfterWith(code: string): string | undefined {
  let depth = 0;
  for (const [part] of code.matchAll(/[()]|[\w$\u0080-\uffff]+/g)) {
    if (part === "(") depth += 1;
    else if (part === ")") depth = Math.max(0, depth - 1);
    else if (depth === 0 && MAIN_WORDS.includes(part)) return part;
  }
  return undefined;
}

interface LimitedRows<Row> {
  rows: Row[];
  truncated: boolean;
  /** Empty when nothing was cut. */
  warning: string;
}

export function limitRows<Row>(
  all: readonly Row[],
  { maxRows, maxBytes }: { maxRows: number; maxBytes: number },
): LimitedRows<Row> {
  const rows = all.slice(0, maxRows);
  if (Buffer.byteLength(JSON.stringify(rows)) > maxBytes) {
    const warning = "Result exceeded the configured byte limit.";
    return { rows: [], truncated: true, warning };
  }
  const truncated = all.length > maxRows;
  const warning = truncated ? "Result exceeded the configured row limit." : "";
  return { rows, truncated, warning };
}
