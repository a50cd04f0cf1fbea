/*
 * Builds the security services and ties them together: approvals, keyring, idle lock, staged SSH
 * keys, team policy, settings and the safeguard's scope. The keyring, the settings and the scope
 * are lazy and come into being when first required. A lock, whether requested, idle or caused by a
 * power event, takes one path that also clears staged keys and grants and tells the windows. The
 * settings feed the scope, which broadcasts its own changes.
 */
import {
  AGENT_APPROVALS_EVENT_CHANNEL,
  KEYRING_STATE_EVENT_CHANNEL,
  SAFEGUARD_SCOPE_EVENT_CHANNEL,
} from "../../bridge/channels";
import type { KeyringStatus } from "../../common/keyring";
import { type Lazy, lazy } from "../../common/lazy";
import type { ReadyServices, Services } from "../services";
import { ApprovalBroker } from "./approval-broker";
import { scanFolderInThread } from "./folder-scan-thread";
import { createIdleLock, type IdleLock, LOCKING_POWER_EVENTS } from "./idle-lock";
import { createKeyring, type Keyring } from "./keyring";
import { createSafeguardScopeHost, type SafeguardScopeHost } from "./safeguard-scope";
import { createSecuritySettings, type SecuritySettings } from "./security-settings";
import { createSshKeyStaging, type SshKeyStaging } from "./ssh-keys";
import { createTeamPolicyStore, type TeamPolicyStore } from "./team-policy";
import { readTeamPolicyFields } from "./team-policy-fields";

/** An agent may ask thousands of times at once, and each time the windows get the whole list. */
const APPROVALS_PAUSE_MS = 30;

export interface SecurityServices {
  approvals: ApprovalBroker;
  requireKeyring: Lazy<Keyring>;
  /**
   * What a lock means for everybody, whoever asks for it. Only quitting locks the keyring alone,
   * since nobody is left to be told.
   */
  lockKeyring(): KeyringStatus;
  idleLock: IdleLock;
  /** Early at start-up, before a window opens. */
  startAutomaticLocks(): Promise<void>;
  sshKeyStaging: SshKeyStaging;
  teamPolicy: TeamPolicyStore;
  requireSecurity: Lazy<SecuritySettings>;
  requireSafeguardScope: Lazy<SafeguardScopeHost>;
  /** Scans every granted folder in the background: after start-up, and when what counts changes. */
  triggerSafeguardRescan(): void;
}

/**
 * The projects and knowledge folders belong to services that may not exist yet while this runs.
 * That is why later is a function, and it must be called only inside callbacks, as below.
 */
export function createSecurityServices(
  { broadcast, desktop, settings, userDataRoot }: ReadyServices,
  later: () => Services,
): SecurityServices {
  const approvals = new ApprovalBroker();
  let isTelling = false;
  // The first change starts a timer, and those that follow within the pause are covered by it: a
  // thousand requests in 30 ms make one broadcast.
  approvals.setObserver(() => {
    if (isTelling) return;
    isTelling = true;
    setTimeout(() => {
      // Reset before the list is read, so that a change from here on starts a new timer and none
      // goes untold.
      isTelling = false;
      broadcast(AGENT_APPROVALS_EVENT_CHANNEL, approvals.pending());
    }, APPROVALS_PAUSE_MS);
  });

  const requireKeyring = lazy(() =>
    createKeyring({
      userDataRoot,
      knownProjectIds: async () =>
        (await later().projectRoots.loadProjects()).map((project) => project.id),
    }),
  );
  // Passed as a function, so the keyring isn't created until the staging asks for the epoch, and
  // each question gets the current one.
  const sshKeyStaging = createSshKeyStaging(() => requireKeyring().lockEpoch());

  // The keyring is locked first, so no secret can be read while the staged keys and grants that
  // came from the unlocked time are dropped. The windows hear of it last, when all of that is
  // done.
  function lockKeyring(): KeyringStatus {
    const status = requireKeyring().lock();
    sshKeyStaging.clear();
    approvals.revokeGrants();
    broadcast(KEYRING_STATE_EVENT_CHANNEL, status);
    return status;
  }
  // Looks for an existing keyring without creating one: a keyring that nobody has required yet
  // can't be unlocked.
  const isUnlocked = () => requireKeyring.existing()?.isUnlocked() ?? false;
  const idleLock = createIdleLock(isUnlocked, lockKeyring);

  const teamPolicy = createTeamPolicyStore(userDataRoot, readTeamPolicyFields);
  // The function is handed over, not its result, so a team policy that changes later counts at the
  // next decision.
  const requireSecurity = lazy(() =>
    createSecuritySettings({ userDataRoot, teamDecisions: teamPolicy.decisions }),
  );

  const requireSafeguardScope = lazy(() =>
    createSafeguardScopeHost({
      userDataRoot,
      // The patterns are handed over even while the safeguard is off; enabled beside them tells
      // whether they count.
      async policy() {
        const { enabled, patterns, organizationPatterns } = (await requireSecurity().policy())
          .safeguard;
        return { enabled, patterns: [...patterns, ...organizationPatterns] };
      },
      // Loaded anew at each call, so a folder granted or withdrawn since the last scan is taken
      // into account.
      async grantedRoots() {
        const projects = await later().projectRoots.loadProjects();
        const knowledge = await later().knowledgeFolders.loadKnowledgeSources();
        return [...projects, ...knowledge].map(({ path }) => path);
      },
      loadProjects: () => later().projectRoots.loadProjects(),
      scanFolder: scanFolderInThread,
      onChange: (event) => broadcast(SAFEGUARD_SCOPE_EVENT_CHANNEL, event),
    }),
  );

  return {
    approvals,
    requireKeyring,
    lockKeyring,
    idleLock,
    async startAutomaticLocks() {
      // Hooked up before the settings are awaited, so that slow or unreadable settings don't delay
      // these locks.
      for (const event of LOCKING_POWER_EVENTS) desktop.onPower(event, idleLock.lockNow);
      // Without readable settings the default stays.
      const stored = await settings.load().catch(() => undefined);
      if (stored) idleLock.setMinutes(stored.keyringIdleLockMinutes);
    },
    sshKeyStaging,
    teamPolicy,
    requireSecurity,
    requireSafeguardScope,
    // Returns at once, and callers can't see a failure. The catch keeps a failed scan from
    // becoming an unhandled rejection.
    triggerSafeguardRescan() {
      requireSafeguardScope()
        .rescanAll()
        .catch((error) => console.warn("The granted folders could not be scanned:", error));
    },
  };
}
