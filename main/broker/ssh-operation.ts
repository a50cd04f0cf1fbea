import { approvalText } from "../security/approval-text";
import { withSecrets } from "../security/with-secrets";
import { answer, type BrokerResult, refused, sshRefusal, uncertain } from "./broker-answers";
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

const APPROVAL_MS = 120_000;

const UNCERTAIN_TEXTS = {
  timeout: `The command did not finish within ${SSH_COMMAND_TIMEOUT_MS / 1000} seconds.`,
  output_limit: `The output limit of ${SSH_OUTPUT_LIMIT_BYTES / 1024} KiB was reached and the session was closed.`,
  cancelled: "The operation was cancelled.",
  closed: "The connection closed before an exit status arrived.",
};

/** Runs an agent's command on a saved connection, if the connection, the policy and the user let it. */
export async function runSshOperation(
  surroundings: BrokerSurroundings,
  operation: Operation,
  { alias, command }: { alias: string; command: string },
): Promise<BrokerResult> {
  const { id, grant, signal, isVaultOpen } = operation;
  const { keyring, loadConnections, sshPolicy } = surroundings;
  if (grant.mode !== "execute") return sshRefusal(id, "not_execute_mode");

  const reference = parseConnectionReference(alias);
  if (!reference) return sshRefusal(id, "not_found");
  const project = await projectOf(surroundings, grant);
  const connection = resolveConnection(await loadConnections(), reference, project);
  if (connection === "missing") return sshRefusal(id, "not_found");
  if (connection === "ambiguous") return sshRefusal(id, "ambiguous");
  if (connection.kind !== "ssh") return sshRefusal(id, "not_ssh");
  if (!connection.enabled) return sshRefusal(id, "disabled");
  if (connection.permission !== "auto") return sshRefusal(id, "authority_block");

  const interruption = () => {
    if (signal.aborted) return sshRefusal(id, "cancelled");
    return isVaultOpen() ? undefined : sshRefusal(id, "keyring_locked");
  };
  const early = interruption();
  if (early) return early;
  const blocked = { status: "policy_blocked", operation: "ssh" } as const;
  const problem = sshCommandProblem(command);
  if (problem !== undefined) return refused(id, problem, blocked);
  const policy = await sshPolicy(connection.terminalProfileId);
  if (policy === "block") {
    return refused(id, "SSH commands are blocked by policy for this connection.", blocked);
  }
  if (policy === "ask") {
    const card = {
      ...{
        capability: "vantor_ssh",
        connection: `#${connection.alias}`,
        actionClass: "shell.write",
      },
      ...{ ...approvalText(command, SSH_COMMAND_MAX_CHARS), perCall: true },
    };
    const refusal = await holdForApproval(surroundings, operation, "ssh", card, APPROVAL_MS);
    if (refusal) return refusal;
  }
  const late = interruption();
  if (late) return late;

  const { host, port, user: username, privateKeyName, pinnedHostKey, projectId } = connection;
  const run = withSecrets(keyring(), [privateKeyName], projectId, async (privateKey) => {
    const outcome = await executeSshCommand({
      ...{ host, port, username, privateKey, pinnedHostKey, command, signal },
      ...{ timeoutMs: SSH_COMMAND_TIMEOUT_MS, maxOutputBytes: SSH_OUTPUT_LIMIT_BYTES },
    });
    return sshResultFrom(id, outcome, privateKey);
  });
  return run ?? sshRefusal(id, "key_unavailable");
}

function sshResultFrom(id: string, outcome: SshCommandOutcome, privateKey: Buffer): BrokerResult {
  if (outcome.kind === "refused") {
    return refused(
      id,
      outcome.reason === "host_key"
        ? "Host key mismatch."
        : "The SSH connection could not be opened, or the key or user was rejected.",
    );
  }
  const clean = (text: string) => redacted(text, [privateKey], "[redacted]");
  const output = { stdout: clean(outcome.stdout), stderr: clean(outcome.stderr) };
  return outcome.kind === "uncertain"
    ? uncertain(id, UNCERTAIN_TEXTS[outcome.reason], output)
    : answer(id, "completed", "Completed.", { ...output, exitCode: outcome.exitCode });
}
