/*
 * Types the channels for the keyring, the security policy, the safeguard's findings, host keys and
 * the approval of agent actions. The keyring is created or unlocked with a passphrase, and most
 * calls that change it answer its status. Policy changes share one result type, whichever setting
 * they touch. Findings are read as a notice or as reports by folder, and a single one is opened by
 * its reference. Approval cards can be asked for or arrive as events, and a decision goes back as
 * a request.
 */
import type { ApprovalCard, ApprovalDecision } from "../../common/approvals";
import type { HostKeyRequest, HostKeyScanResult } from "../../common/host-key-line";
import type {
  EnvImportResult,
  KeyringEntry,
  KeyringStatus,
  SecretBatch,
  SecretBatchResult,
  SecretDelete,
  SecretDependent,
  SecretMetadata,
  SecretPlace,
  SecretPut,
  SecretReference,
  SecretTransfer,
  SshKeyAttachResult,
  SshKeySaveRequest,
  SshKeySaveResult,
} from "../../common/keyring";
import type {
  FindingLocation,
  FindingReference,
  SafeguardNotice,
  SafeguardScopeEvent,
  ScopeFolderReport,
} from "../../common/safeguard-findings";
import type {
  PolicyChangeResult,
  PolicyPreference,
  SafeguardSelfTestResult,
  SecurityPolicyView,
} from "../../common/security-policy";
import type { SecuritySummary } from "../../common/security-summary";

/**
 * Putting, changing, deleting, copying or moving a secret answers `KeyringStatus`, not the
 * entries, so a page that lists them has to ask `vantor:keyring:list` again. `dependents` tells
 * who uses a secret and is a call of its own; ask it before a delete if the user should know. A
 * rescan answers nothing, so its findings have to be read elsewhere.
 */
export interface SecurityRequests {
  "vantor:keyring:status": () => KeyringStatus;
  "vantor:keyring:create": (request: { passphrase: string }) => KeyringStatus;
  "vantor:keyring:unlock": (request: { passphrase: string }) => KeyringStatus;
  "vantor:keyring:lock": () => KeyringStatus;
  /** Every secret, or those of one project. */
  "vantor:keyring:list": (filter?: { projectId?: string }) => KeyringEntry[];
  "vantor:keyring:put": (request: SecretPut) => KeyringStatus;
  "vantor:keyring:update-metadata": (request: SecretMetadata) => KeyringStatus;
  "vantor:keyring:dependents": (request: SecretReference) => SecretDependent[];
  "vantor:keyring:delete": (request: SecretDelete) => KeyringStatus;
  "vantor:keyring:copy": (request: SecretTransfer) => KeyringStatus;
  "vantor:keyring:move": (request: SecretTransfer) => KeyringStatus;
  "vantor:keyring:batch": (request: SecretBatch) => SecretBatchResult;
  "vantor:keyring:import": (target: SecretPlace) => EnvImportResult;
  "vantor:keyring:attach-ssh-key": () => SshKeyAttachResult;
  "vantor:keyring:save-attached": (request: SshKeySaveRequest) => SshKeySaveResult;

  "vantor:security:summary": () => SecuritySummary;
  "vantor:security:policy": () => SecurityPolicyView;
  "vantor:security:set-preference": (request: PolicyPreference) => PolicyChangeResult;
  "vantor:security:safeguard-set": (request: { enabled: boolean }) => PolicyChangeResult;
  /** One pattern a line. */
  "vantor:security:safeguard-patterns": (request: { patterns: string }) => PolicyChangeResult;
  "vantor:security:safeguard-test": () => SafeguardSelfTestResult;

  "vantor:safeguard-scope:summary": () => SafeguardNotice;
  "vantor:safeguard-scope:reports": () => ScopeFolderReport[];
  /** Every granted folder when no root is named. */
  "vantor:safeguard-scope:rescan": (request?: { root?: string } | null) => void;
  "vantor:safeguard-scope:open": (request: FindingReference) => FindingLocation;

  "vantor:connections:fetch-host-key": (request: HostKeyRequest) => HostKeyScanResult;

  "vantor:agent:approvals": () => ApprovalCard[];
  /** False when the card is no longer open. */
  "vantor:agent:approval-decide": (request: ApprovalDecision) => boolean;
}

/**
 * The approvals event carries the whole list: a card that is missing from it is no longer open,
 * and an empty array means that none is left. Replace the cards shown; adding to them would keep
 * decided ones.
 */
export interface SecurityEvents {
  "vantor:keyring:state": KeyringStatus;
  "vantor:safeguard-scope:event": SafeguardScopeEvent;
  /** Every open card, oldest first. */
  "vantor:agent:approvals-event": ApprovalCard[];
}
