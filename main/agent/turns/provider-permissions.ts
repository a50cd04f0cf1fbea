import type { PolicyDecision } from "../../../common/settings";

/** The access to one project that the user granted a turn. */
export interface TurnProjectAccess {
  conversationId: string;
  turnId: number;
  projectId: string;
  projectPath: string;
  readAllowed: boolean;
  writeAllowed: boolean;
}

/** Bounds how often an agent may use the tools of outside servers without Vantor's proxy noticing. */
export interface McpReleaseLedger {
  release(toolName: string): boolean;
  confirm(toolName: string): void;
  tripped(): boolean;
}

/** What the policy lets an agent's own tools do, for the providers that speak ACP. */
export interface AcpPolicy {
  readableRoots: string[];
  writableRoots: string[];
  /** Roots that may be read but never written. */
  deniedWriteRoots?: string[];
  /** The folders among them with copies of what the user has attached. */
  attachments?: string[];
  /** Vantor's own data lie in the project, and are among the denied roots. */
  holdsOwnData?: boolean;
  readAllowed: boolean;
  terminalPolicy: PolicyDecision;
  safeguardEnabled: boolean;
  safeguardPatterns: string[];
  shellBlocked: boolean;
  editAllowed: boolean;
  deleteAllowed: boolean;
  moveAllowed: boolean;
}

/** The titles under which the agent may use Vantor's tools without asking. */
export interface ApprovalTitles {
  retrievalMcpTitles: string[];
  browserControlTitles: string[];
  workspaceMoveTitles: string[];
  brokeredMcpToolTitles: string[];
}

/** What the agent of one ACP turn may do without asking. */
export interface CursorPermission extends AcpPolicy, ApprovalTitles {
  brokerLedger?: McpReleaseLedger;
  /** Told of a refused tool that claims to be Vantor's. */
  onSpoofedMcpTitle(title: string): void;
}

/** What the agent of one Codex turn may do. */
export interface ChatGptPermission {
  readAllowed: boolean;
  /** In execute mode the agent then works in a sandbox that lets it write. */
  writeAllowed: boolean;
  /** Beside the working folder, and as writable as that. */
  extraRoots?: string[];
  readOnlyRoots?: string[];
  deniedWriteRoots?: string[];
  /** Paths that mean secrets to the user, beside the names that always do. */
  protectedPatterns?: string[];
}

/** The read-only roots of a turn, and the folder of all attachments, which is never written. */
interface ReadOnlyRoots {
  roots: readonly string[];
  attachmentsFolder: string;
}

/** Without empty entries and repeats, in the order of first occurrence. */
export function uniqueRoots(...lists: readonly (readonly string[] | undefined)[]): string[] {
  return [...new Set(lists.flatMap((list) => list ?? []))].filter(Boolean);
}

/** The policy of a Cursor turn where the application's wiring has none. */
export function defaultCursorPermission(roots: string[]): AcpPolicy {
  return {
    ...deniedClaudePermission(),
    readableRoots: roots,
    writableRoots: roots,
    readAllowed: true,
    terminalPolicy: "ask",
    shellBlocked: false,
    editAllowed: true,
  };
}

/** The policy of a Claude account turn without a project or without wiring. */
export function deniedClaudePermission(): AcpPolicy {
  return {
    readableRoots: [],
    writableRoots: [],
    readAllowed: false,
    terminalPolicy: "block",
    safeguardEnabled: false,
    safeguardPatterns: [],
    shellBlocked: true,
    editAllowed: false,
    deleteAllowed: false,
    moveAllowed: false,
  };
}

/**
 * Narrows the policy to what the user granted the turn. The agent's own delete and move tools stay
 * shut: Vantor's move tool does that work.
 */
export function restrictPermission(policy: AcpPolicy, access: TurnProjectAccess | null): AcpPolicy {
  const readAllowed = policy.readAllowed && access?.readAllowed === true;
  const editAllowed = policy.editAllowed && access?.writeAllowed === true;
  return {
    ...policy,
    readableRoots: readAllowed ? policy.readableRoots : [],
    writableRoots: editAllowed ? policy.writableRoots : [],
    readAllowed,
    editAllowed,
    deleteAllowed: false,
    moveAllowed: false,
  };
}

export function addReadOnlyRoots(
  policy: AcpPolicy,
  { roots, attachmentsFolder }: ReadOnlyRoots,
): AcpPolicy {
  if (!policy.readAllowed || roots.length === 0) return policy;
  return {
    ...policy,
    readableRoots: uniqueRoots(policy.readableRoots, roots),
    deniedWriteRoots: uniqueRoots(policy.deniedWriteRoots, roots, [attachmentsFolder]),
  };
}

/** Narrows the permission of a Codex turn to what the user has granted. */
export function chatGptPermission(
  policy: ChatGptPermission,
  access: TurnProjectAccess | null,
  { roots, attachmentsFolder }: ReadOnlyRoots,
): ChatGptPermission {
  const readAllowed = policy.readAllowed && access?.readAllowed === true;
  const readOnlyRoots = uniqueRoots(policy.readOnlyRoots, roots);
  const denied = uniqueRoots(policy.deniedWriteRoots, roots);
  return {
    readAllowed,
    writeAllowed: policy.writeAllowed && access?.writeAllowed === true,
    ...(policy.extraRoots && { extraRoots: policy.extraRoots }),
    ...(policy.protectedPatterns && { protectedPatterns: policy.protectedPatterns }),
    ...(readAllowed && readOnlyRoots.length > 0 && { readOnlyRoots }),
    ...(denied.length > 0 && { deniedWriteRoots: uniqueRoots(denied, [attachmentsFolder]) }),
  };
}
