import { mountSafeguardPanel } from "../safeguard/safeguard-panel";
import { mountSecurityPanels } from "../security/security-panels";
import { mountStatusStrip } from "../security/status-strip";
import { mountBrokerUnlock } from "../security/unlock-form";
import type { Panels } from "./panels";

/** The notice of credentials in granted folders. */
export function wireSafeguard(panels: Panels): void {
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
  const unlockForm = mountBrokerUnlock({
    setLocked: (locked) => panels.editor?.setBrokerLocked(locked),
    openKeyring: () => panels.shell?.dispatchCorvendexCommand("security"),
    onUnlocked() {
      // The form is gone with the keyboard in it, and a file is to be opened next.
      if (document.activeElement === document.body) panels.shell?.focusEditor();
      void panels.security?.refreshKeyring();
      panels.statusStrip?.refresh();
    },
  });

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

export function wireStatusStrip(panels: Panels): void {
  panels.statusStrip = mountStatusStrip(
    () => panels.shell?.dispatchCorvendexCommand("security"),
    (problem) => panels.chat?.showUnsaved(problem),
  );
}
