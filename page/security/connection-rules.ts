/*
 * Pure decisions behind the connection forms: whether a save request, a login or a host key fetch
 * can go ahead, which secrets a project may pick from, and what text stands beside them. Nothing
 * here touches the page or keeps state; callers pass in what they hold and get plain data back.
 * The form checks answer undefined when nothing is wrong, so a caller goes on only then. Both
 * secret lists rest on one visibility rule and hand back names, never values.
 */
import { wholeNumber } from "../../common/checks";
import {
  CONNECTION_TEXTS,
  type ConnectionRecord,
  type ConnectionSaveRequest,
  type DatabaseCredentials,
  isAlias,
  isDatabaseName,
  isHost,
  isPort,
  isSshUser,
  RESULT_LIMITS,
} from "../../common/connections";
import { type HostKeyScanResult, parseHostKey } from "../../common/host-key-line";
import type { KeyringState } from "../../common/keyring";
import type { ProjectSummary } from "../../common/projects";
import type { SecretSummary } from "../../common/security-summary";
import type { TerminalProfile } from "../../common/terminal";

export type ConnectionProject = Pick<ProjectSummary, "id" | "name">;

/** What is wrong with a request, and the field that it is about. */
interface ConnectionProblem {
  field: string;
  text: string;
}

const SELECT_A_PROJECT = "Select a project.";

/** The first thing that the user has to put right before anything is sent. */
export function connectionProblem(request: ConnectionSaveRequest): ConnectionProblem | undefined {
  const { alias, host, port, projectId } = request;
  // The order of the rows is the order of reporting, since the first one that fails wins. The
  // checks all run while the list is built, so each must cope with whatever the form holds, even
  // when an earlier row has already failed.
  const rules: [field: string, isRight: boolean, text: string][] = [
    ["alias", isAlias(alias), CONNECTION_TEXTS.alias],
    ["host", isHost(host), "Enter a valid hostname or IP address."],
    ["port", isPort(port), "Port must be a whole number from 1 to 65535."],
    ["projectId", Boolean(projectId), SELECT_A_PROJECT],
  ];
  // Rows for one kind are added behind the shared ones, so a wrong alias or host is reported
  // before anything about keys or limits.
  if (request.kind === "ssh") {
    const { user, terminalProfileId, privateKeyName, pinnedHostKey } = request;
    // Parsed once for both the verdict and the message. A message exists only when parsing failed,
    // and the empty text of the other case is never shown because that row passes.
    const line = parseHostKey(pinnedHostKey);
    rules.push(
      ["user", isSshUser(user), CONNECTION_TEXTS.user],
      ["terminalProfileId", Boolean(terminalProfileId), CONNECTION_TEXTS.terminalProfile],
      ["privateKeyName", privateKeyName !== "", CONNECTION_TEXTS.privateKey],
      ["pinnedHostKey", line.ok, line.ok ? "" : line.message],
    );
  } else {
    const { database, sshConnectionId, resultPolicy } = request;
    // Makes one row from a limit's name. The check and the sentence read the same upper bound, so
    // they can't disagree: with a bound of 500, the text ends in "from 1 to 500."
    const limit = (field: keyof typeof RESULT_LIMITS, label: string): (typeof rules)[number] => {
      const most = RESULT_LIMITS[field];
      const text = `${label} must be a whole number from 1 to ${most}.`;
      return [field, wholeNumber(1, most)(resultPolicy[field]), text];
    };
    rules.push(
      ["database", isDatabaseName(database), CONNECTION_TEXTS.database],
      ["sshConnectionId", Boolean(sshConnectionId), CONNECTION_TEXTS.route],
      limit("maxRows", "Maximum rows"),
      limit("maxBytes", "Maximum bytes"),
      limit("timeoutSeconds", "Timeout seconds"),
    );
  }
  // When nothing fails, find gives undefined and the empty array leaves both names undefined. If
  // host and port are both wrong, only the host is reported, and the port comes up on the next
  // try.
  const [field, , text] = rules.find(([, isRight]) => !isRight) ?? [];
  return field === undefined || text === undefined ? undefined : { field, text };
}

/** A login is typed, or it was chosen: half of one is neither. */
export function credentialProblem(
  { username, password }: DatabaseCredentials,
  hasReferences: boolean,
): ConnectionProblem | undefined {
  if (username !== "" && password !== "") return undefined;
  // Both filled has already returned, so exactly one is empty here, and that one is named. Nothing
  // is trimmed: a single space counts as filled.
  if (username !== "" || password !== "") {
    const field = username === "" ? "username" : "password";
    return { field, text: CONNECTION_TEXTS.credentials };
  }
  // Both are empty from here on, which is fine as long as existing credentials were chosen.
  const text = "Enter a username and password or choose existing Keyring credentials.";
  return hasReferences ? undefined : { field: "username", text };
}

/**
 * Takes the project first and the secret second, so that the result can go straight into a filter.
 * Global secrets pass for every project.
 */
const isVisibleTo =
  (project: string) =>
  ({ scope, projectId }: SecretSummary) =>
    scope === "global" || projectId === project;

/** What a connection of this project may log in with. */
export function secretChoices(secrets: readonly SecretSummary[], project: string): string[] {
  return secrets.filter(isVisibleTo(project)).map(({ name }) => name);
}

/** A project's own secret hides the global one of its name, whatever the two hold. */
export function sshKeyChoices(secrets: readonly SecretSummary[], project: string): string[] {
  const visible = secrets.filter(isVisibleTo(project));
  const own = visible.filter(({ scope }) => scope === "project");
  // A Map keeps the last entry for a key, and the project's own secrets are listed a second time
  // at the end, so they replace global ones of the same name.
  const byName = new Map([...visible, ...own].map((secret) => [secret.name, secret]));
  // Key files are picked out only after names are settled. If the global "deploy" is an SSH key
  // and the project's "deploy" is not, "deploy" is missing from the list; filtering first would
  // offer the hidden global one.
  return [...byName.values()]
    .filter(({ sshKey }) => sshKey)
    .map(({ name }) => name)
    .sort((one, other) => one.localeCompare(other));
}

/**
 * The cases run from the most basic obstacle to the least: no keyring, not unlocked, saved key
 * missing, nothing to choose.
 */
export function sshKeyGuidance(
  keyring: KeyringState | undefined,
  choices: readonly string[],
  saved: string,
): string {
  if (keyring === "absent") {
    return "Create the Keyring in Settings → Security, then import your SSH private key.";
  }
  // Also covers a state that is not known yet and a keyring in error.
  if (keyring !== "unlocked") return "Unlock the Keyring to choose a private key.";
  // Comes before the check for an empty list, so a lost key is named even when there are no
  // others.
  if (saved !== "" && !choices.includes(saved)) {
    return `The saved key "${saved}" is not available as a valid SSH private key in this project. Choose another or import it again.`;
  }
  return choices.length === 0
    ? "No SSH private keys found. In Key Pairs below choose Add key pair, then Import private key… and select your .pem file."
    : "Only valid, unencrypted SSH private keys visible to this project are listed.";
}

/** Its project is hidden or gone, so that it can't run. */
export function isOrphaned(
  { projectId }: Pick<ConnectionRecord, "projectId">,
  projects: readonly ConnectionProject[],
): boolean {
  // With an empty project list every connection counts as orphaned.
  return !projects.some(({ id }) => id === projectId);
}

/**
 * An empty id is refused because "" is the value of the form's "nothing selected" option.
 */
export function isUsableSshProfile({ id, enabled, agentPolicy }: TerminalProfile): boolean {
  return enabled && id !== "" && agentPolicy !== "block";
}

export function hostKeyFetchProblem(host: string, port: number): string | undefined {
  if (!isHost(host)) return "Enter the host name or address above first.";
  return isPort(port) ? undefined : "Enter a valid port above first.";
}

type FetchedKey = Extract<HostKeyScanResult, { ok: true }>;

/** What the user has to know before a server's key is believed. */
export function hostKeyNotes({ hostKey }: FetchedKey, current: string): string[] {
  // An empty or unreadable field fails to parse and so gives no warning of a change. The
  // comparison uses the normalized form of the current key, not the text as it was typed.
  const before = parseHostKey(current);
  const hasChanged = before.ok && before.normalized !== hostKey;
  return [
    ...(hasChanged
      ? [
          "This is different from the key already in the form. A changed key can mean the server was rebuilt, or that someone is intercepting the connection.",
        ]
      : []),
    "Check this fingerprint matches your server, for example in the EC2 console system log or with ssh-keygen -lf /etc/ssh/ssh_host_*_key.pub on the server. Only use it if you trust the network you are on.",
  ];
}
