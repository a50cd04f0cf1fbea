import type { KeyringStatus } from "../../common/keyring";
import type { ProjectSummary } from "../../common/projects";
import { requireElement } from "../shell/page-regions";
import { installActivityReporting } from "./activity";
import { mountKeyring } from "./keyring-panel";
import { mountSecurity } from "./security-page";

export interface SecurityPanelsHooks {
  /** Every status of the keyring that the page learns of, before the Security page follows it. */
  onKeyringStatus(status: KeyringStatus): void;
  /** What agents may do has changed. */
  onPolicyChanged(): void;
}

/** The Key Pairs card and the Security page around it, both following the keyring. */
export function mountSecurityPanels({ onKeyringStatus, onPolicyChanged }: SecurityPanelsHooks) {
  let refreshSecurity: () => Promise<void> = async () => undefined;
  const keyring = mountKeyring(
    {
      tabs: requireElement("#keyring-tabs"),
      add: requireElement("button#keyring-add"),
      importEnv: requireElement("button#keyring-import"),
      list: requireElement("#keyring-list"),
      notice: requireElement("#keyring-notice"),
      error: requireElement("#keyring-error"),
      dialogHost: requireElement("#keyring-dialogs"),
      status: requireElement("#keyring-status"),
      passphrase: requireElement("input#keyring-passphrase"),
      create: requireElement("button#keyring-create"),
      unlock: requireElement("button#keyring-unlock"),
      lock: requireElement("button#keyring-lock"),
    },
    (status) => {
      onKeyringStatus(status);
      void refreshSecurity();
    },
  );
  installActivityReporting();
  // A status that can't be read now is read with the next change.
  const refreshKeyring = () => keyring.refresh().catch(() => undefined);
  vantor.keyring.onState(refreshKeyring);

  const security = mountSecurity(requireElement("#settings-security"), {
    refreshVault: keyring.refresh,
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
