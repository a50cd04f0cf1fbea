import type { ConnectionRecord } from "../../common/connections";
import type { ProjectSummary } from "../../common/projects";
import type { PolicyDecision } from "../../common/settings";
import type { TurnGrant } from "../agent/turns/turn-grants";
import type { ApprovalBroker, ApprovalRequest } from "../security/approval-broker";
import type { Keyring } from "../security/keyring";
import { spellingsOf } from "../security/secret-spellings";
import { type BrokerResult, refused } from "./broker-answers";
import type { NamedProject } from "./connection-reference";

/** What operations on saved connections need of the rest of Vantor. */
export interface BrokerSurroundings {
  loadConnections(): Promise<readonly ConnectionRecord[]>;
  listProjects(): Promise<readonly ProjectSummary[]>;
  keyring(): Keyring;
  decision(actionId: string): Promise<PolicyDecision>;
  /** How freely agents may use a terminal profile. */
  sshPolicy(terminalProfileId: string | null): Promise<PolicyDecision>;
  approvals: Pick<ApprovalBroker, "request">;
}

/** One request of a running turn. */
export interface Operation {
  id: string;
  grant: TurnGrant;
  /** True while the keyring has not been locked since the request came. */
  isVaultOpen(): boolean;
  /** Fires when nobody wants the result any longer. */
  signal: AbortSignal;
}

/** The turn's project, under the names by which agents may call it. */
export async function projectOf(
  { listProjects }: BrokerSurroundings,
  { projectId }: TurnGrant,
): Promise<NamedProject | null> {
  if (projectId === null) return null;
  const project = (await listProjects()).find(({ id }) => id === projectId);
  return project ?? { id: projectId, name: projectId, logicalProjectId: projectId };
}

/** Asks the user. Answers why the operation may not run, or nothing when it may. */
export async function holdForApproval(
  { approvals }: BrokerSurroundings,
  { id, grant, signal }: Operation,
  operation: "ssh" | "query",
  card: Omit<ApprovalRequest, "jobId" | "conversationId">,
  timeoutMs: number,
): Promise<BrokerResult | undefined> {
  const { jobId, conversationId } = grant;
  const outcome = await approvals.request({ jobId, conversationId, ...card }, timeoutMs, signal);
  switch (outcome) {
    case "allow":
      return undefined;
    case "block":
      return refused(
        id,
        "USER_BLOCKED: the user blocked this operation in Vantor. Do not retry it or work around it.",
        { status: "policy_blocked", operation },
      );
    case "timed_out":
      return refused(
        id,
        "The approval card is still open in Vantor. Send the same request again to wait for the user's choice.",
        { status: "approval_required", operation },
      );
    default:
      return refused(id, "Approval was cancelled.");
  }
}

/** Without the secrets that the operation worked with, however they got into the text. */
export function redacted(text: string, secrets: readonly Buffer[], mark: string): string {
  // A pasted key can end with empty lines that the server's copy doesn't have.
  const withoutEnd = (secret: Buffer) => secret.toString().replace(/[\r\n]+$/, "");
  return secrets
    .map(withoutEnd)
    .filter((secret) => secret.length >= 4)
    .flatMap(spellingsOf)
    .reduce((shown, secret) => shown.replaceAll(secret, mark), text);
}
