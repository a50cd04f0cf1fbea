import type { KeyringStatus } from "../../common/keyring";
import type { ProjectSummary } from "../../common/projects";
import { emptySecret, SECRET_FIELD } from "../shell/field-history";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { forgetSelectedSecretAfterLock } from "../shell/selected-secret";
import { installActivityReporting } from "./activity";
import { mountKeyring } from "./keyring-panel";
import { mountSecurity } from "./security-page";

interface SecurityPanelsHooks {
  /** Every status of the keyring that the page learns of, before the Security page follows it. */
  onKeyringStatus(status: KeyringStatus): void;
  /** What agents may do has changed. */
  onPolicyChanged(): void;
}

/** The Key Pairs card and the Security page around it, both following the keyring. */
export function mountSecurityPanels({ onKeyringStatus, onPolicyChanged }: SecurityPanelsHooks) {
  requireRegion(SINGLE_REGIONS.security);
  let refreshSecurity: () => Promise<void> = async () => undefined;
  const keyring = mountKeyring((status) => {
    onKeyringStatus(status);
    void refreshSecurity();
  });
  installActivityReporting();
  // A status that can't be read now is read with the next change.
  const refreshKeyring = () => keyring.refresh().catch(() => undefined);
  vantor.keyring.onState(({ state }) => {
    if (state === "locked") emptySecretFields();
    return refreshKeyring();
  });

  const security = mountSecurity({
    refreshVault: keyring.refresh,
    onConnectionsChanged: keyring.reloadDependents,
    onPolicyChanged,
  });
  refreshSecurity = security.refresh;

  return {
    refreshKeyring,
    refreshProjects(projects: readonly ProjectSummary[]) {
      keyring.refreshProjects(projects);
      security.refreshProjects(projects);
    },
    showSecurityAccess: security.showAccess,
  };
}

/** Whoever sits down at the window after a lock could select what was typed there, and paste it. */
function emptySecretFields() {
  forgetSelectedSecretAfterLock();
  for (const field of document.querySelectorAll<HTMLInputElement>(SECRET_FIELD)) emptySecret(field);
}
