/*
 * Takes an agent's command from its request to an answer. The connection is looked up first, then
 * the command and the policy are checked, and with an `ask` policy the user is shown a card. After
 * a yes the whole path runs again from the start, so that what is executed rests on the state
 * after the answer. The private key is fetched last, just for the run, and the output passes
 * through redaction before it goes into the answer. Whatever stands in the way becomes a refusal
 * and ends the path there.
 */
import type { SshConnectionRecord } from "../../common/connections";
import type { PolicyDecision } from "../../common/settings";
import { approvalArguments, approvalPreview } from "../security/approval-text";
import { withSecrets } from "../security/with-secrets";
import {
  answer,
  type BrokerResult,
  refused,
  type SshRefusal,
  sshRefusal,
  uncertain,
} from "./broker-answers";
import {
  type BrokerSurroundings,
  holdForApproval,
  type Operation,
  projectOf,
  redacted,
} from "./broker-operation";
import { parseConnectionReference, resolveConnection } from "./connection-reference";
import {
  executeSshCommand,
  SSH_COMMAND_MAX_CHARS,
  SSH_COMMAND_TIMEOUT_MS,
  SSH_OUTPUT_LIMIT_BYTES,
  type SshCommandOutcome,
  sshCommandProblem,
} from "./ssh-command";

/**
 * Two minutes for the user's answer. The command's own 60 seconds begin later, in
 * executeSshCommand.
 */
const APPROVAL_MS = 120_000;

/**
 * Has one text for each reason of an uncertain outcome. The numbers come from the limits in use:
 * 60000 / 1000 gives 60 seconds, 65536 / 1024 gives 64 KiB.
 */
const UNCERTAIN_TEXTS = {
  timeout: `The command did not finish within ${SSH_COMMAND_TIMEOUT_MS / 1000} seconds.`,
  output_limit: `The output limit of ${SSH_OUTPUT_LIMIT_BYTES / 1024} KiB was reached and the session was closed.`,
  cancelled: "The operation was cancelled.",
  closed: "The connection closed before an exit status arrived.",
};

interface SshCommand {
  /** How the agent names the connection. */
  alias: string;
  command: string;
}

/** Runs an agent's command on a saved connection, if the connection, the policy and the user let it. */
export async function runSshOperation(
  surroundings: BrokerSurroundings,
  operation: Operation,
  request: SshCommand,
  /** The connection on which the user allows the command. */
  approvedId?: string,
): Promise<BrokerResult> {
  const { id, signal, isVaultOpen } = operation;
  const connection = await findConnection(surroundings, operation, request);
  if (typeof connection === "string") return sshRefusal(id, connection);

  // Called after the waits for the connection and the policy, since the turn may have been
  // cancelled or the vault locked in that time. Cancelling is told first when both hold.
  const interruption = () => {
    if (signal.aborted) return sshRefusal(id, "cancelled");
    return isVaultOpen() ? undefined : sshRefusal(id, "keyring_locked");
  };
  const { command } = request;
  const policy = await surroundings.sshPolicy(connection.terminalProfileId);
  // The command is checked before the user is asked, so no card is raised for one that could not
  // be sent anyway.
  const refusal = interruption() ?? refusalOf(id, command, policy);
  if (refusal) return refusal;
  // Compares ids and not aliases. If the alias leads to another connection on the second pass, its
  // id differs from the approved one and the user is asked again.
  if (policy === "ask" && connection.id !== approvedId) {
    const refusal = await askUser(surroundings, operation, connection, command);
    // The user may have taken long, and changed the connection or the policy meanwhile.
    return refusal ?? runSshOperation(surroundings, operation, request, connection.id);
  }

  const { host, port, user: username, privateKeyName, pinnedHostKey, projectId } = connection;
  const names = [privateKeyName];
  const run = withSecrets(surroundings.keyring(), names, projectId, async (privateKey) => {
    const outcome = await executeSshCommand({
      host,
      port,
      username,
      privateKey,
      pinnedHostKey,
      command,
      signal,
      timeoutMs: SSH_COMMAND_TIMEOUT_MS,
      maxOutputBytes: SSH_OUTPUT_LIMIT_BYTES,
    });
    // Built inside the callback, because the key itself is needed to find it in the output.
    return sshResultFrom(id, outcome, privateKey);
  });
  // Looks at what withSecrets returns at once, not at how the command ended: a promise passes
  // through, and nothing at all means that there was no key to run with.
  return run ?? sshRefusal(id, "key_unavailable");
}

/** The connection that the agent means, or why it can't have it. */
async function findConnection(
  surroundings: BrokerSurroundings,
  { grant }: Operation,
  { alias }: SshCommand,
): Promise<SshConnectionRecord | SshRefusal> {
  // Comes before the connections are loaded, so a turn in another mode learns nothing about which
  // aliases exist.
  if (grant.mode !== "execute") return "not_execute_mode";
  const reference = parseConnectionReference(alias);
  if (!reference) return "not_found";
  const records = await surroundings.loadConnections();
  const found = resolveConnection(records, reference, await projectOf(surroundings, grant));
  if (found === "missing") return "not_found";
  if (found === "ambiguous") return found;
  if (found.kind !== "ssh") return "not_ssh";
  if (!found.enabled) return "disabled";
  // Any permission other than `auto` ends here, before the policy is read, and no card can lift
  // it.
  return found.permission === "auto" ? found : "authority_block";
}

/** What the policy has against the command; nothing when it may run, or when the user decides. */
function refusalOf(id: string, command: string, policy: PolicyDecision): BrokerResult | undefined {
  const blocked = { status: "policy_blocked", operation: "ssh" } as const;
  const problem = sshCommandProblem(command);
  if (problem !== undefined) return refused(id, problem, blocked);
  if (policy !== "block") return undefined;
  return refused(id, "SSH commands are blocked by policy for this connection.", blocked);
}

function askUser(
  surroundings: BrokerSurroundings,
  operation: Operation,
  { id, alias }: SshConnectionRecord,
  command: string,
): Promise<BrokerResult | undefined> {
  // The command has passed sshCommandProblem by now, so it has no more characters than the limit
  // that the preview is given.
  const card = {
    capability: "vantor_ssh",
    connection: `#${alias}`,
    actionClass: "shell.write",
    preview: approvalPreview(command, SSH_COMMAND_MAX_CHARS),
    perCall: true,
    // A global connection may have the same alias as one of the project.
    arguments: approvalArguments({ command }, { id, command }),
  };
  return holdForApproval(surroundings, operation, "ssh", card, APPROVAL_MS);
}

function sshResultFrom(id: string, outcome: SshCommandOutcome, privateKey: Buffer): BrokerResult {
  if (outcome.kind === "refused") {
    // The runner does not tell why a connection failed, so one text covers an unreachable host, a
    // rejected login and an unreadable key.
    return refused(
      id,
      outcome.reason === "host_key"
        ? "Host key mismatch."
        : "The SSH connection could not be opened, or the key or user was rejected.",
    );
  }
  // Both streams are treated, also when the outcome is uncertain, because the agent gets that
  // partial output too.
  const clean = (text: string) => redacted(text, [privateKey], "[redacted]");
  const output = { stdout: clean(outcome.stdout), stderr: clean(outcome.stderr) };
  return outcome.kind === "uncertain"
    ? uncertain(id, UNCERTAIN_TEXTS[outcome.reason], output)
    : answer(id, "completed", "Completed.", { ...output, exitCode: outcome.exitCode });
}
