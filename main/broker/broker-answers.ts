/*
 * Builds the results that go back to an agent's tool. `answer` sets the common fields, `refused`
 * and `uncertain` fix the outcome and end the message with a set sentence, and the SSH and query
 * refusals add a key with its text on top of `refused`. So an agent can tell from the outcome
 * whether its request may have had an effect.
 */
import type { Row } from "./mysql-output";

type Operation = "ssh" | "query";

/** What the agent's tool reads of one operation, as one line. */
export interface BrokerResult {
  v: 1;
  operationId: string;
  /** `may-have-started`: its result is not available. */
  outcome: "not-executed" | "may-have-started" | "completed" | "queued" | "in-progress";
  message: string;
  exitCode: number | null;
  stdout: string;
  stderr: string;
  status?:
    | "policy_blocked"
    | "approval_required"
    | "uncertain"
    | "execution_failed"
    | "ok"
    | "queued"
    | "in_progress";
  /** A refusal's key and its fixed text. */
  reason?: string;
  detail?: string;
  /** To ask about an operation that goes on. */
  jobId?: string;
  jobState?: "queued" | "running";
  operation?: Operation;
  rowCount?: number;
  rows?: Row[];
  truncated?: boolean;
}

/**
 * The four fields left out are separate parameters of `answer`. Extras are spread last there, so
 * allowing these here would let a caller replace the outcome or the message.
 */
type Extra = Partial<Omit<BrokerResult, "v" | "operationId" | "outcome" | "message">>;

const DID_NOT_EXECUTE = "The command did not execute.";
const MAY_HAVE_STARTED = "The result is unavailable. The command may have started.";

export function answer(
  operationId: string,
  outcome: BrokerResult["outcome"],
  message: string,
  extra: Extra = {},
): BrokerResult {
  // Defaults for a result without output. They come before the extras, so a finished command's
  // exit code and text take their place.
  const nothing = { exitCode: null, stdout: "", stderr: "" };
  return { v: 1, operationId, outcome, message, ...nothing, ...extra };
}

/** Nothing has run. */
export function refused(operationId: string, why = "", extra?: Extra): BrokerResult {
  return answer(operationId, "not-executed", sentences(why, DID_NOT_EXECUTE), extra);
}

/** It may have run, or may still run. */
export function uncertain(operationId: string, why: string, extra?: Extra): BrokerResult {
  return answer(operationId, "may-have-started", sentences(why, MAY_HAVE_STARTED), extra);
}

/**
 * Leaves out empty parts, so that no stray blank comes first: a refusal without a `why` reads just
 * "The command did not execute."
 */
function sentences(...parts: string[]) {
  return parts.filter(Boolean).join(" ");
}

const SSH_REFUSAL_DETAIL = {
  not_execute_mode: "SSH commands run only in Execute mode.",
  not_found: "No saved SSH connection matches this alias in the current project.",
  ambiguous: "The alias matches more than one saved connection.",
  not_ssh: "This alias is a database connection, not an SSH connection.",
  disabled: "This SSH connection is disabled in Security settings.",
  authority_block:
    "Command authority for this SSH connection is Block. The user can change it to Allow in Security > Access.",
  cancelled: "The operation was cancelled.",
  keyring_locked: "The Keyring is locked. The user must unlock it.",
  key_unavailable: "The saved private key could not be read from the Keyring.",
};

export type SshRefusal = keyof typeof SSH_REFUSAL_DETAIL;

export function sshRefusal(operationId: string, reason: SshRefusal): BrokerResult {
  // With "disabled" the result gets status "policy_blocked" and operation "ssh". With "not_found"
  // it gets neither, because spreading `false` adds nothing. A new reason gets the status only if
  // it is named in this list.
  const isPolicy = ["not_execute_mode", "authority_block", "disabled"].includes(reason);
  return refused(operationId, "", {
    reason,
    detail: SSH_REFUSAL_DETAIL[reason],
    ...(isPolicy && { status: "policy_blocked", operation: "ssh" }),
  });
}

const QUERY_REFUSAL_DETAIL = {
  not_execute_mode: "Database queries run only in Execute mode.",
  not_found: "No saved database connection matches this alias in the current project.",
  ambiguous: "The alias matches more than one saved connection.",
  disabled: "This database connection is disabled in Security settings.",
  sql_not_allowed:
    "Only one read-only statement (SELECT, SHOW, DESCRIBE or EXPLAIN) is accepted. Writes, schema changes, administrative statements and several statements in one call are not available yet.",
  unsupported: "Only MySQL through a saved SSH connection can be queried so far.",
  policy_blocked: "The connection's query authority or Global Policy blocks this query.",
  route_unavailable: "The SSH connection this database uses is missing, disabled or incomplete.",
  keyring_locked: "The Keyring is locked. The user must unlock it.",
  credentials_unavailable:
    "A saved credential for this connection could not be read from the Keyring.",
};

type QueryRefusal = keyof typeof QUERY_REFUSAL_DETAIL;

export function queryRefusal(
  operationId: string,
  reason: QueryRefusal,
  why?: string,
  extra?: Extra,
): BrokerResult {
  // Reason and detail come after the extras, so a caller's extras can't replace them. Without a
  // `why`, the default in `refused` applies and the explanation stands in `detail` alone.
  return refused(operationId, why, { ...extra, reason, detail: QUERY_REFUSAL_DETAIL[reason] });
}
