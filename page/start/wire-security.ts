import { mountSafeguardPanel } from "../safeguard/safeguard-panel";
import { mountSecurityPanels } from "../security/security-panels";
import { mountStatusStrip } from "../security/status-strip";
import { mountBrokerUnlock } from "../security/unlock-form";
import { findElement, requireElement, requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import type { Panels } from "./panels";

const SAFEGUARD_PARTS = [
  "#safeguard-notice",
  "#safeguard-notice-message",
  "button#safeguard-notice-view",
  "button#safeguard-notice-dismiss",
  "dialog#safeguard-report-dialog",
  "#safeguard-report-body",
  "#safeguard-report-problem",
];

/** The notice of credentials in granted folders. A page without its elements has none. */
export function wireSafeguard(panels: Panels): void {
  if (!SAFEGUARD_PARTS.every(findElement)) return;
  const { editor } = panels;
  panels.safeguard = mountSafeguardPanel({
    showEditor: () => panels.shell?.showEditor(),
    openGrantedFile: async (...file) => (await editor?.openGrantedFile(...file)) ?? false,
    revealPosition: (line, column) => editor?.revealPosition(line, column),
    setStatus: (text) => editor?.showProblem(text),
  });
}

/** The keyring decides what much of the window can do: its state goes to all who follow it. */
export function wireSecurity(panels: Panels): void {
  requireRegion(SINGLE_REGIONS.security);
  const openKeyring = () => panels.shell?.dispatchCorvendexCommand("security");
  const unlockForm = mountBrokerUnlock(
    {
      form: requireElement("form#editor-unlock"),
      passphrase: requireElement("input#editor-unlock-passphrase"),
      submit: requireElement("button#editor-unlock-submit"),
      status: requireElement("#editor-unlock-status"),
      notice: findElement("#editor-unlock-notice"),
      absent: findAbsentParts(),
    },
    {
      setLocked: (locked) => panels.editor?.setBrokerLocked(locked),
      onCreate: openKeyring,
      onUnlocked() {
        // The form is gone with the keyboard in it, and a file is to be opened next.
        if (document.activeElement === document.body) panels.shell?.focusEditor();
        void panels.security?.refreshKeyring();
        panels.statusStrip?.refresh();
      },
    },
  );
  requireElement("button#editor-broker-lock").addEventListener("click", openKeyring);

  async function refreshAccount() {
    await panels.account?.refresh();
    await panels.memorySettings?.refresh();
    await panels.memoryChrome?.refresh();
  }

  panels.security = mountSecurityPanels({
    onKeyringStatus(status) {
      unlockForm.show(status);
      void refreshAccount();
      panels.augmentations?.refresh();
    },
    onPolicyChanged: () => panels.mcp?.refreshProjects(),
  });
  // Connections read their credentials from the keyring.
  vantor.keyring.onState(() => panels.mcp?.refreshProjects());
}

function findAbsentParts() {
  const subtitle = findElement("#editor-unlock-subtitle");
  const unlockRow = findElement("#editor-unlock-row");
  const createRow = findElement("#editor-unlock-create-row");
  const create = findElement("button#editor-unlock-create");
  return subtitle && unlockRow && createRow && create
    ? { subtitle, unlockRow, createRow, create }
    : undefined;
}

export function wireStatusStrip(panels: Panels): void {
  requireRegion(SINGLE_REGIONS.statusStrip);
  panels.statusStrip = mountStatusStrip(
    {
      broker: requireElement("button#status-broker"),
      dot: requireElement("#status-broker-dot"),
      label: requireElement("#status-broker-label"),
      message: requireElement("#status-message"),
      grant: requireElement("#status-grant"),
    },
    () => panels.shell?.dispatchCorvendexCommand("security"),
  );
}
