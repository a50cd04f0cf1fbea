/*
 * Checks the SQL policy as plain functions, without a database: which texts pass for one reading
 * statement, how a connection's policy and the global one combine, and how rows are cut. The first
 * two tables are counterparts, many entries of one being a near miss of the other.
 */
import { expect, test } from "vitest";
import type { QueryPolicy } from "../../common/connections";
import { assessSql, isSingleReadOnlySql, limitRows, tightenAssessment } from "./sql-policy";

const POLICY: QueryPolicy = {
  read: "auto",
  dataModification: "ask",
  schemaModification: "ask",
  administrative: "block",
  unrestricted: false,
  allowMultipleStatements: false,
};

// `1--1` is arithmetic, as no blank follows the dashes, and `LAST_INSERT_ID ( )` without an
// argument only reads.
test.each([
  "select 1;",
  ";;SELECT 1;;",
  "(SELECT 1)",
  "WITH a AS (SELECT 1) SELECT * FROM a",
  'SELECT \'a; DROP TABLE t\', "\\"; DROP", `into outfile`',
  "SELECT 'it''s \\\\' -- ' ; DROP TABLE t",
  "SELECT 1 # ; DROP TABLE t",
  "SELECT/* ; */1--1",
  "SELECT LAST_INSERT_ID ( )",
  "SHOW TABLES",
  "SELECT delimiter FROM t",
  "SELECT load_file FROM t",
  "SELECT `into`, `delete` FROM `for` -- `get_lock`(",
  "explain select 1",
])("takes %s for one reading statement", (sql) => {
  expect(isSingleReadOnlySql(sql)).toBe(true);
});

// A backslash escapes nothing between backticks, so that name ends early and the semicolon behind
// it counts. In `$SELECT` the dollar sign belongs to the name, which leaves `DELETE` as the main
// word.
test.each([
  "",
  "'SELECT 1'",
  "SELECT 1; SELECT 2",
  "DELETE FROM t",
  "WITH a AS (SELECT 1) DELETE FROM t",
  "WITH $SELECT AS (SELECT 1) DELETE FROM t",
  "USE mysql",
  "SE/**/LECT 1",
  "SELECT '\\\\'; DROP TABLE t; -- '",
  "SELECT `\\`; DROP TABLE t; -- `",
  "SELECT 1--1; DROP TABLE t",
  "SELECT 1 --\u00a0; DROP TABLE t",
  "SELECT 1 /*!; DROP TABLE t */",
  "SELECT 1 /*M!100000 ; DROP TABLE t */",
  "SELECT 1 \\g DROP TABLE t",
  "SELECT 1\u0000",
  "SELECT 1 INTO\nOUTFILE '/tmp/x'",
  "SELECT 1.5INTO OUTFILE '/tmp/x'",
  "SELECT 1e5INTO DUMPFILE '/tmp/x'",
  "SELECT 1 INTO @a",
  "SELECT 1 INTO@a",
  "SELECT * FROM t FOR/**/UPDATE",
  "SELECT * FROM t LOCK IN SHARE MODE",
  "SELECT 1.5FOR UPDATE",
  "SELECT get_lock ('a', 1)",
  "SELECT `Get_Lock`('a', 1)",
  "SELECT LAST_INSERT_ID(5)",
  "SELECT LOAD_FILE('/etc/passwd')",
  "SELECT `load_file`/**/ ('/etc/passwd')",
  "SELECT @a := 1",
])("refuses %j", (sql) => {
  expect(isSingleReadOnlySql(sql)).toBe(false);
});

// Each row gives the SQL, changes to `POLICY`, the global decision, and the expected authority and
// action. Two statements stay blocked on an `unrestricted` connection, because their number is
// checked first.
test.each([
  ["SELECT 1", {}, "allow", "auto", "database.discover"],
  ["SELECT 1", {}, "ask", "ask", "database.discover"],
  ["SELECT 1", { read: "ask" }, "allow", "ask", "database.discover"],
  ["SELECT 1", { read: "block" }, "allow", "block", "database.discover"],
  ["UPDATE t SET a = 1", {}, "allow", "ask", "database.mutate"],
  ["DROP TABLE t", { unrestricted: true }, "allow", "auto", "database.ddl"],
  ["DROP TABLE t", { unrestricted: true }, "block", "block", "database.ddl"],
  ["KILL 1", {}, "ask", "block", "database.grant"],
  ["HANDLER t OPEN", {}, "allow", "block", "database.grant"],
  ["SELECT 1; SELECT 2", { unrestricted: true }, "allow", "block", "database.discover"],
] as const)("%s with %j, globally %s: %s", (sql, own, globally, authority, actionId) => {
  const assessment = tightenAssessment(assessSql(sql, { ...POLICY, ...own }), globally);
  expect(assessment).toMatchObject({ authority, actionId });
  // A reason is there exactly when the statement is blocked; "ask" has none.
  expect(assessment.reason === "").toBe(authority !== "block");
});

test("cuts rows by number, and leaves none when they are too long", () => {
  const rows = [["1"], ["2"], ["3"]];
  expect(limitRows(rows, { maxRows: 3, maxBytes: 99 })).toEqual({
    rows,
    truncated: false,
    warning: "",
  });
  expect(limitRows(rows, { maxRows: 2, maxBytes: 99 })).toMatchObject({
    rows: rows.slice(0, 2),
    truncated: true,
    warning: "Result exceeded the configured row limit.",
  });
  // Bytes count here, not characters: nine times two bytes and six for brackets and quotes make
  // 24, over the limit of 20, though the text has only 15 characters.
  expect(limitRows([["é".repeat(9)]], { maxRows: 2, maxBytes: 20 })).toMatchObject({
    rows: [],
    truncated: true,
    warning: "Result exceeded the configured byte limit.",
  });
});
