/*
 * Carries SSH commands and SQL queries to the broker, and words each outcome so that an agent can
 * tell a command that did not run from one that may have. An SSH call checks its arguments, sends
 * one request and, while the reply names an unfinished job, asks for that job's status until the
 * window closes. A query is checked in the same way but asked once, under one long limit. Replies
 * are rebuilt member by member, so that a malformed one still gives a regular payload. No state
 * outlives a call: the job id handed to the agent is what lets a later call go on.
 */
import { setTimeout as wait } from "node:timers/promises";
import { isString, isUuid } from "../../common/checks";
import type { ToolPayload } from "../../common/tool-descriptor";
import { exchange } from "./exchange";
import type { Endpoint, ToolEnvironment } from "./tool-environment";

type Arguments = Readonly<Record<string, unknown>>;
type Reply = Readonly<Record<string, unknown>>;

/**
 * Counted from before the first request and looked at only after an answer, so it does not cut
 * short an exchange that is under way.
 */
const POLL_WINDOW_MS = 55_000;
const POLL_PAUSE_MS = 700;
const QUERY_LIMIT_MS = 400_000;

const QUERY_ARGUMENTS = ["alias", "sql", "operation_id"];

/** Runs a command, or asks about one that was still running, and waits a while for its end. */
export async function callBrokerSsh(
  { ssh }: ToolEnvironment,
  args: Arguments,
): Promise<ToolPayload> {
  const refuse = (reason: string) => notExecuted(`${reason} The command did not execute.`);
  if (!ssh) {
    return refuse(
      "SSH commands are unavailable in this session. They are offered only in Execute mode.",
    );
  }
  let request = sshRequest(args);
  if (typeof request === "string") return refuse(request);

  const deadline = performance.now() + POLL_WINDOW_MS;
  for (;;) {
    const answer = await askBroker(ssh, request);
    if (!("reply" in answer)) {
      // Only a first request that was never sent proves that nothing ran. Once request has become
      // a job_status, the broker already has the command, so even an unsent poll must not be
      // reported as not executed.
      const isUntouched = request.op === "ssh" && !answer.sent;
      return isUntouched ? refuse("Vantor could not be reached.") : perhapsStarted(request);
    }
    const jobId = unfinishedJob(answer.reply);
    // After the window the unfinished reply is returned as it is, and present adds the job id with
    // which the agent can ask again.
    if (jobId === undefined || performance.now() > deadline) return present(answer.reply);
    await wait(POLL_PAUSE_MS);
    // From here on only the job is asked about. Sending the ssh request again would ask for the
    // command a second time.
    request = { op: "job_status", jobId };
  }
}

type SshRequest =
  { op: "ssh"; alias: string; command: string } | { op: "job_status"; jobId: string };

/** What to ask the broker, or what is wrong with the arguments. */
function sshRequest({ job_id: jobId, alias, command }: Arguments): SshRequest | string {
  // A null or empty job_id counts as absent, so { job_id: "", alias, command } is a new command.
  if (jobId !== undefined && jobId !== null && jobId !== "") {
    return isUuid(jobId) && alias === undefined && command === undefined
      ? { op: "job_status", jobId }
      : "Pass only job_id to check a command that was still running.";
  }
  if (!isText(alias, 128)) {
    return "alias must be the name of a saved SSH connection, for example #my-server.";
  }
  if (!isText(command, 4000)) return "command must be a non-empty single-line command.";
  return { op: "ssh", alias, command };
}

function askBroker(
  { address, token }: Endpoint,
  { op, ...more }: { op: string; [member: string]: unknown },
  timeoutMs?: number,
) {
  // The other members are spread last, so one named v or token would replace the value set here.
  return exchange({ address, request: { v: 1, op, token, ...more }, timeoutMs });
}

/**
 * An unfinished outcome without a string jobId gives undefined too, as there is nothing to poll
 * by. The loop then ends with that reply.
 */
function unfinishedJob({ outcome, jobId }: Reply): string | undefined {
  const isUnfinished = outcome === "queued" || outcome === "in-progress";
  return isUnfinished && isString(jobId) ? jobId : undefined;
}

/** The request is out, and nobody knows what became of it. */
function perhapsStarted(request: SshRequest): ToolPayload {
  const failure = { ok: false, outcome: "may-have-started" };
  const message = "Vantor could not be reached. The command may have started; do not repeat it";
  if (request.op === "ssh") return { ...failure, message: `${message} unless the user asks.` };
  const { jobId } = request;
  return { ...failure, message: `${message}. Call again with only job_id.`, job_id: jobId };
}

function present(reply: Reply): ToolPayload {
  const { outcome, exitCode, stdout, stderr, reason, status } = reply;
  const job = unfinishedJob(reply);
  // ok needs both a completed outcome and exit code 0: a command that completed with exit code 2
  // gives ok false and exit_code 2.
  return {
    ok: outcome === "completed" && exitCode === 0,
    outcome: isString(outcome) ? outcome : "not-executed",
    message: messageOf(reply, "The command did not execute."),
    ...(isString(reason) && { reason }),
    exit_code: typeof exitCode === "number" ? exitCode : null,
    stdout: isString(stdout) ? stdout : "",
    stderr: isString(stderr) ? stderr : "",
    ...(isString(status) && { status }),
    ...(job !== undefined && { job_id: job, still_running: true }),
  };
}

export async function callBrokerQuery(
  { query }: ToolEnvironment,
  args: Arguments,
): Promise<ToolPayload> {
  const refuse = (reason: string) => notExecuted(`${reason} The query did not run.`);
  if (!query) {
    return refuse(
      "Database queries are unavailable in this session. They are offered only in Execute mode.",
    );
  }
  const request = queryRequest(args);
  if (typeof request === "string") return refuse(request);
  const answer = await askBroker(query, request, QUERY_LIMIT_MS);
  if ("reply" in answer) return presentQuery(answer.reply);
  return notExecuted(
    "Vantor did not answer. The query may not have run; do not assume it did, and do not repeat it unless the user asks.",
  );
}

function queryRequest(args: Arguments) {
  const { alias, sql, operation_id: label } = args;
  // An unknown key is refused rather than dropped, so the agent learns that, say, a timeout it
  // passed would have had no effect.
  if (Array.isArray(args) || Object.keys(args).some((key) => !QUERY_ARGUMENTS.includes(key))) {
    return "Pass only alias, sql and, optionally, operation_id.";
  }
  if (!isText(alias, 128) || alias.trim() === "") {
    return "alias must be the name of a saved database connection, for example #sales-db.";
  }
  if (!isText(sql, 65_536) || sql.trim() === "") {
    return "sql must be one non-empty read-only statement.";
  }
  if (label !== undefined && !isText(label, 128)) return "operation_id must be a short text tag.";
  return { op: "query", alias, sql, ...(label !== undefined && { label }) };
}

function presentQuery(reply: Reply): ToolPayload {
  const { outcome, reason, status, rows, rowCount, truncated } = reply;
  // Rows, their count and truncated are passed on only when both agree, so a failed query shows no
  // rows even if the reply holds some.
  const ok = outcome === "completed" && status === "ok";
  const listed = Array.isArray(rows) ? rows : [];
  return {
    ok,
    outcome: isString(outcome) ? outcome : "not-executed",
    message: messageOf(reply, "The query did not run."),
    ...(isString(reason) && { reason }),
    ...(isString(status) && { status }),
    ...(ok && {
      row_count: typeof rowCount === "number" ? rowCount : listed.length,
      rows: listed,
      truncated: truncated === true,
    }),
  };
}

function messageOf({ outcome, detail, message }: Reply, undone: string): string {
  // The fallback text says that nothing ran, so it must not stand in for a missing message when
  // the outcome is, for example, completed. An empty message counts as given and is then filtered
  // out. Detail comes first: "D." and "M." give "D. M.".
  const isUndone = !isString(outcome) || outcome === "not-executed";
  return [detail, isString(message) || !isUndone ? message : undone]
    .filter((part) => isString(part) && part !== "")
    .join(" ");
}

function notExecuted(message: string): ToolPayload {
  return { ok: false, outcome: "not-executed", message };
}

function isText(value: unknown, longest: number): value is string {
  return isString(value) && value.length >= 1 && value.length <= longest;
}
