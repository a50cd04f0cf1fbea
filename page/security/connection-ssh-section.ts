/*
 * Builds the SSH part of the connection form and hands it back as an element, its controls by
 * name, a way to switch project and a way to read the values. A saved record fills the controls;
 * without one they start from defaults. The private key list stays empty until showProject is
 * called, because the choices depend on the project. The names in `fields` are those that
 * connectionProblem reports, so a problem can be placed at its control.
 */
import type { SshConnectionRecord } from "../../common/connections";
import type { SecuritySummary } from "../../common/security-summary";
import type { TerminalProfileCatalog } from "../../common/terminal";
import { el } from "../shell/element";
import {
  type ConnectionSection,
  fieldRow,
  guidance,
  namedChoices,
  numberField,
  selectField,
  showChoices,
  textField,
} from "./connection-fields";
import { createHostKeyFetch } from "./connection-host-key";
import { isUsableSshProfile, sshKeyChoices, sshKeyGuidance } from "./connection-rules";
import { caption, labelled } from "./form-dialog";

export function sshSection(
  summary: SecuritySummary,
  terminal: TerminalProfileCatalog,
  record?: SshConnectionRecord,
): ConnectionSection {
  const profiles = terminal.profiles.filter(isUsableSshProfile);
  // The default profile is preselected only if it is among the usable ones; otherwise "" leaves
  // the placeholder selected and the user has to choose.
  const standard = profiles.find(({ id }) => id === terminal.defaultProfileId)?.id ?? "";
  const profile = selectField(
    [
      ["", "Select an enabled terminal profile"],
      ...profiles.map(({ id, name }) => [id, name] as const),
    ],
    record?.terminalProfileId ?? standard,
  );
  // A new connection starts with commands blocked; allowing them takes a deliberate choice.
  const permission = selectField(
    [
      ["deny", "Block"],
      ["auto", "Allow"],
    ],
    record?.permission ?? "deny",
  );
  const host = textField(record?.host ?? "", 254);
  const port = numberField(record?.port ?? 22, 65_535);
  const user = textField(record?.user ?? "", 64);
  const privateKey = el("select");
  const keyGuidance = guidance();
  const hostKey = el("textarea", { rows: 3, maxLength: 4096, spellcheck: false });
  hostKey.value = record?.pinnedHostKey ?? "";

  const help = caption("Paste the full public host key, such as ");
  help.append(
    el("code", {}, "ssh-ed25519 AAAA…"),
    ", not a SHA256 fingerprint. Retrieve it with ",
    el("code", {}, "ssh-keyscan -t ed25519 <host>"),
    " and verify it through a trusted channel before saving.",
  );
  return {
    element: el(
      "div",
      { className: "connection-section" },
      fieldRow(labelled("Terminal profile", profile), labelled("Command authority", permission)),
      el(
        "div",
        { className: "connection-row connection-address" },
        labelled("Host", host),
        labelled("Port", port),
      ),
      labelled("Username", user),
      labelled("Private key reference", privateKey),
      keyGuidance,
      labelled("Full pinned public host key", hostKey),
      ...createHostKeyFetch({ host, port, hostKey }),
      help,
    ),
    fields: {
      host,
      port,
      user,
      terminalProfileId: profile,
      privateKeyName: privateKey,
      pinnedHostKey: hostKey,
    },
    // Refills the key list for a project. The guidance gets the saved name even when it is not
    // selected, so it can say that the saved key is missing here.
    showProject(projectId, keepsSaved) {
      const names = sshKeyChoices(summary.secrets, projectId);
      const saved = record?.privateKeyName ?? "";
      const none =
        names.length === 0 ? "No SSH private keys available" : "Choose an SSH private key";
      // The saved key is selected only if this project can see it. Say the record holds "deploy":
      // a project without that key falls back to "", the placeholder, and not to another key.
      const chosen = keepsSaved && names.includes(saved) ? saved : "";
      showChoices(privateKey, namedChoices(none, names), chosen);
      keyGuidance.textContent = sshKeyGuidance(summary.keyringState, names, saved);
    },
    // Reads the controls at the moment of the call and judges nothing; that is left to
    // connectionProblem. An empty port becomes 0, because Number("") is 0. Pasted text is trimmed,
    // so stray spaces or a final line break don't count.
    read: () => ({
      kind: "ssh",
      host: host.value.trim(),
      port: Number(port.value),
      user: user.value.trim(),
      privateKeyName: privateKey.value,
      pinnedHostKey: hostKey.value.trim(),
      permission: permission.value,
      terminalProfileId: profile.value,
    }),
  };
}
