/*
 * Takes a statement that a turn wants to run on a named connection through every check, then runs
 * it over SSH and shapes the answer. The checks go from the turn's mode over the connection and
 * the SQL to the policy, and only then are the route and the secrets looked up. A statement that
 * needs approval waits for the user and then passes through all the checks again. `query` holds
 * the secrets just for the length of one run, and `resultFrom` limits and redacts what came back.
 */
import type {
  ConnectionRecord,
  DatabaseConnectionRecord,
  SshConnectionRecord,
} from "../../common/connections";
import { approvalArguments, approvalPreview } from "../security/approval-text";
import { withSecrets } from "../security/with-secrets";
import { answer, type BrokerResult, queryRefusal, refused, uncertain } from "./broker-answers";
import {
  type BrokerSurroundings,
  holdForApproval,
  type Operation,
  projectOf,
  redacted,
} from "./broker-operation";
import { parseConnectionReference, resolveDatabase } from "./connection-reference";
import { type DatabaseQueryResult, executeMySqlOverSsh } from "./mysql-over-ssh";
import { assessSql, isSingleReadOnlySql, limitRows, tightenAssessment } from "./sql-policy";

const APPROVAL_MS = 75_000;
const REDACTED = "[REDACTED BY VANTOR BROKER]";

/** Runs one reading statement on a database of the turn's project. */
export async function runQueryOperation(
  surroundings: BrokerSurroundings,
  operation: Operation,
  request: { alias: string; sql: string },
  /** The database on which the user allows the statement. */
  approvedId?: string,
): Promise<BrokerResult> {
  const { alias, sql } = request;
  const { id, grant } = operation;
  const { decision, loadConnections } = surroundings;
  // Comes before any lookup, so a turn in another mode learns nothing about which connections
  // exist.
  if (grant.mode !== "execute") return queryRefusal(id, "not_execute_mode");

  const reference = parseConnectionReference(alias);
  if (!reference) return queryRefusal(id, "not_found");
  const records = await loadConnections();
  const database = resolveDatabase(records, reference, await projectOf(surroundings, grant));
  if (database === "missing") return queryRefusal(id, "not_found");
  if (database === "ambiguous") {
    return queryRefusal(id, "ambiguous", "That alias belongs to more than one connection.");
  }
  if (!database.enabled) return queryRefusal(id, "disabled");
  const blocked = { status: "policy_blocked", operation: "query" } as const;
  // Stands before the policy, so not even an `unrestricted` connection gets past it: `assessSql`
  // would answer "auto" for `DROP TABLE t` there, but the statement is refused here.
  if (!isSingleReadOnlySql(sql)) {
    const why = "Only one read-only SQL statement is allowed.";
    return queryRefusal(id, "sql_not_allowed", why, blocked);
  }
  if (database.engine !== "mysql" || database.sshConnectionId === null) {
    return queryRefusal(id, "unsupported");
  }

  const own = assessSql(sql, database.queryPolicy);
  // The stricter of the two wins: "auto" on the connection and "ask" in the global policy make
  // "ask".
  const { authority, reason, actionId } = tightenAssessment(own, await decision(own.actionId));
  if (authority === "block") {
    return queryRefusal(id, "policy_blocked", reason && `${reason}.`, blocked);
  }
  // An approval counts for one database only. Should the alias lead to another one by the second
  // pass, the ids differ and the user is asked again.
  if (authority === "ask" && database.id !== approvedId) {
    const card = {
      capability: "vantor_query",
      connection: `#${database.alias}`,
      actionClass: actionId,
      preview: approvalPreview(sql),
      arguments: approvalArguments({ sql }),
    };
    const refusal = await holdForApproval(surroundings, operation, "query", card, APPROVAL_MS);
    // The user may have taken long, and changed the connection or the policy meanwhile.
    return refusal ?? runQueryOperation(surroundings, operation, request, database.id);
  }

  const route = routeOf(database, records);
  if (!route) return queryRefusal(id, "route_unavailable");
  if (!operation.isVaultOpen()) return queryRefusal(id, "keyring_locked");
  // Not awaited, as `??` is there for the nothing that `query` returns at once when a secret is
  // missing; a promise goes on to the caller.
  const run = query({ surroundings, operation, database, route, sql });
  return run ?? queryRefusal(id, "credentials_unavailable");
}

/**
 * Both connections must have the very same `projectId`. A database without a project (null) cannot
 * go through the SSH connection of a project, nor the other way round.
 */
function routeOf(
  { sshConnectionId, projectId }: DatabaseConnectionRecord,
  records: readonly ConnectionRecord[],
): SshConnectionRecord | undefined {
  const route = records.find(({ id }) => id === sshConnectionId);
  const isUsable = route?.kind === "ssh" && route.enabled && route.projectId === projectId;
  return isUsable ? route : undefined;
}

interface Query {
  surroundings: BrokerSurroundings;
  operation: Operation;
  database: DatabaseConnectionRecord;
  route: SshConnectionRecord;
  sql: string;
}

/** Nothing when a secret that it needs is missing. */
function query({ surroundings, operation, database, route, sql }: Query) {
  const { passwordRef, usernameRef, resultPolicy } = database;
  // The buffers are taken apart below in this same order, and the cast there would hide a mix-up.
  const names = [passwordRef, usernameRef, route.privateKeyName];
  const timeoutMs = resultPolicy.timeoutSeconds * 1000;
  return withSecrets(surroundings.keyring(), names, database.projectId, async (...secrets) => {
    const [password, username, privateKey] = secrets as [Buffer, Buffer, Buffer];
    const limit = new AbortController();
    // Unreferenced, so that a waiting timer does not keep the process alive.
    const timer = setTimeout(() => limit.abort(), timeoutMs).unref();
    // The same signal goes to `resultFrom`, so running out of time and being cancelled by the turn
    // are answered alike.
    const signal = AbortSignal.any([operation.signal, limit.signal]);
    try {
      // Without the `await`, `finally` would clear the timer while the query is still running.
      const result = await executeMySqlOverSsh({
        host: database.host,
        port: database.port,
        database: database.database,
        username,
        password,
        sql,
        timeoutMs,
        signal,
        maxBytes: resultPolicy.maxBytes,
        ssh: { ...route, username: route.user, privateKey },
      });
      // A user's name is no secret, and often that of a table too.
      const hidden = [password, privateKey];
      return resultFrom(operation.id, result, { signal, hidden, ...resultPolicy });
    } finally {
      clearTimeout(timer);
    }
  });
}

interface Presentation {
  signal: AbortSignal;
  /** What no row may show. */
  hidden: readonly Buffer[];
  maxRows: number;
  maxBytes: number;
}

function resultFrom(
  id: string,
  result: DatabaseQueryResult,
  { signal, hidden, ...limits }: Presentation,
): BrokerResult {
  const operation = "query";
  if (!result.ok) {
    const { started, warning } = result;
    // Asked before the signal: what was cancelled before it began is refused, and only what had
    // begun is uncertain.
    if (!started) return refused(id, warning);
    if (signal.aborted) return uncertain(id, warning, { status: "uncertain", operation });
    const status = "execution_failed";
    return answer(id, "completed", warning, { exitCode: 1, status, operation });
  }
  const { rows, truncated, warning } = limitRows(result.rows, limits);
  // Null and the empty string pass through unchanged, so the two stay distinct.
  const clean = (field: string | null) => field && redacted(field, hidden, REDACTED);
  // `rowCount` follows the row limit alone: 5 rows with `maxRows` 3 give 3, even when the byte
  // limit has emptied `rows`.
  return answer(id, "completed", warning || "Query completed.", {
    exitCode: 0,
    status: "ok",
    operation,
    truncated,
    rowCount: Math.min(result.rows.length, limits.maxRows),
    rows: rows.map((row) => row.map(clean)),
  });
}
