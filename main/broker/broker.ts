/*
 * Serves agents' tools over a socket and runs the operations they ask for. A line is parsed and
 * its token looked up; then a query is awaited until it ends, while an SSH command joins a queue
 * and may answer early with a job id to poll. Labels, the count of running work and the results of
 * commands are kept in the closure of `createBroker` and shared by its turns. `open` has to run
 * before there is an address to ask.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { join } from "node:path";
import { createSerialQueue } from "../../base/serial-queue";
import { createToolSocket } from "../../base/tool-socket";
import type { Stoppable } from "../agent/turns/conversation-lanes";
import type { TurnGrant, TurnGrants } from "../agent/turns/turn-grants";
import { vaultSessionGate } from "../security/keyring";
import { answer, type BrokerResult, queryRefusal, refused, sshRefusal } from "./broker-answers";
import type { BrokerSurroundings, Operation } from "./broker-operation";
import { type BrokerRequest, parseBrokerRequest } from "./broker-request";
import { startBrokerHelper } from "./helper-launch";
import { runQueryOperation } from "./query-operation";
import { runSshOperation } from "./ssh-operation";

interface BrokerInput extends BrokerSurroundings {
  userDataRoot: string;
  turnGrants: Pick<TurnGrants, "find" | "isKnown">;
  helperScript: string;
}

export type Broker = ReturnType<typeof createBroker>;

type SshRequest = Extract<BrokerRequest, { op: "ssh" }>;
type QueryRequest = Extract<BrokerRequest, { op: "query" }>;

/** A command that takes no longer is answered at once; the tool asks for the others again. */
const FIRST_ANSWER_MS = 500;
const MAX_LINE_BYTES = 8 * 1024 * 1024;

const AVAILABLE = { state: "available", reason: null };

/**
 * Lets agents use the saved connections without ever holding a key or a password. Their tools ask
 * over a socket; what a turn may do is known here, and every secret is lent to one operation.
 */
export function createBroker(input: BrokerInput) {
  const { userDataRoot, turnGrants, helperScript } = input;
  /** SSH commands since the start: an agent may ask for a result long after. */
  const commands = new Map<string, () => BrokerResult>();
  const helpers = new Set<Stoppable>();
  const inTurn = createSerialQueue();
  const activeLabels = new Set<string>();
  let running = 0;
  let attachFailed = false;
  /** Of the helpers, which may only ask whether the broker is there. */
  let helperToken = "";

  const socket = createToolSocket({
    name: "Broker",
    path: join(userDataRoot, "broker", "broker.sock"),
    pipeName: "vantor-broker",
    maxLineBytes: MAX_LINE_BYTES,
    // A malformed line and an unknown token both end in undefined, which the asker sees as a
    // hang-up and not as an error message.
    async answer(line, signal) {
      const request = parseBrokerRequest(line);
      const reply = request && (await replyTo(request, signal));
      return reply && JSON.stringify(reply);
    },
  });

  async function replyTo(request: BrokerRequest, gone: AbortSignal) {
    const isTurn = turnGrants.isKnown(request.token);
    if (request.op === "ping") {
      const capabilities = { ssh: AVAILABLE, databaseQuery: AVAILABLE };
      const isHelper = helperToken !== "" && request.token === helperToken;
      return isTurn || isHelper ? { v: 1, op: "pong", capabilities } : undefined;
    }
    if (!isTurn) return undefined;
    if (request.op === "job_status") {
      const { jobId } = request;
      return commands.get(jobId)?.() ?? refused(jobId, "Unknown operation.");
    }
    // A turn that has ended is still known, so it can poll above, but it gets no grant here and
    // new work is refused.
    const grant = turnGrants.find(request.token);
    if (request.op === "query") return runQuery(request, grant, gone);
    return runCommand(request, grant);
  }

  async function runCommand(request: SshRequest, grant?: TurnGrant): Promise<BrokerResult> {
    const id = randomUUID();
    if (!grant) return sshRefusal(id, "not_execute_mode");
    // The gate is taken now, before the queue and any approval, so that a lock during the wait
    // counts. Only the turn's signal is passed on: a closed connection doesn't stop a command that
    // can be polled later.
    const operation = { id, grant, isVaultOpen: gate(), signal: grant.signal };
    let result = unfinished(id, "queued");
    // Reads the variable anew at each poll, so it gives queued, then running, then the final
    // result.
    commands.set(id, () => result);
    const done = inTurn(async () => {
      result = unfinished(id, "running");
      result = await counted(id, () => runSshOperation(input, operation, request));
    });
    // After 500 ms the command goes on, and the answer is whatever `result` holds by then.
    // `counted` turns errors into refusals, so `done` doesn't reject later with nobody listening.
    await Promise.race([done, new Promise((resolve) => setTimeout(resolve, FIRST_ANSWER_MS))]);
    return result;
  }

  async function runQuery(
    { label, ...request }: QueryRequest,
    grant: TurnGrant | undefined,
    gone: AbortSignal,
  ) {
    const id = randomUUID();
    if (!grant) return queryRefusal(id, "not_execute_mode");
    if (activeLabels.has(label)) return refused(id, "The operation identifier is already active.");
    if (label !== "") activeLabels.add(label);
    // A query can't be polled for, so it also stops when its asker hangs up.
    const signal = AbortSignal.any([grant.signal, gone]);
    const operation: Operation = { id, grant, isVaultOpen: gate(), signal };
    const result = await counted(id, () => runQueryOperation(input, operation, request));
    // Reached after a failure as well, since `counted` catches what the operation throws.
    activeLabels.delete(label);
    return result;
  }

  const gate = () => vaultSessionGate(input.keyring());

  // Keeps the number behind `footprint`, time spent waiting for approval included. An error goes
  // to the log, and the agent gets only the fixed refusal.
  async function counted(id: string, run: () => Promise<BrokerResult>): Promise<BrokerResult> {
    running += 1;
    try {
      return await run();
    } catch (error) {
      console.error("A connection could not be used:", error);
      return refused(id);
    } finally {
      running -= 1;
    }
  }

  async function listen() {
    try {
      // Renewed only when the socket isn't listening yet: helpers that already run hold the
      // current token, and a new one would end their pings.
      if (socket.address() === null) helperToken = randomBytes(32).toString("hex");
      const socketPath = await socket.start();
      attachFailed = false;
      return { socketPath, token: helperToken };
    } catch (error) {
      attachFailed = true;
      throw error;
    }
  }

  return {
    /** For one turn that may execute. */
    async open(): Promise<Stoppable> {
      const helper = await startBrokerHelper(helperScript, await listen());
      helpers.add(helper);
      return {
        stop() {
          // Ends this turn's helper only. The socket stays open for the others until the broker
          // itself is stopped.
          helpers.delete(helper);
          helper.stop();
        },
      };
    },
    /** Null while nobody listens. */
    address: socket.address,
    footprint: () => ({ listening: socket.address() !== null, attachFailed, active: running > 0 }),
    async stop() {
      for (const helper of helpers) helper.stop();
      helpers.clear();
      helperToken = "";
      await socket.stop();
    },
  };
}

function unfinished(id: string, jobState: "queued" | "running"): BrokerResult {
  const isQueued = jobState === "queued";
  return answer(
    id,
    isQueued ? "queued" : "in-progress",
    `SSH job is ${jobState}. Poll vantor_ssh with job_id; do not infer completion.`,
    { status: isQueued ? "queued" : "in_progress", jobId: id, jobState, operation: "ssh" },
  );
}
