/*
 * Shows the saved connections of one kind at a time and handles adding, editing, enabling and
 * deleting. Summary and projects arrive from outside through show and refreshProjects and are kept
 * in `state`, from which paint redraws the whole list. Changes go to the main process, and on
 * success `refresh` is called; the rows are not altered here but wait for the next show. Before an
 * edit or a toggle the record is read again, so that it starts from what is stored.
 */
import type { ConnectionRecord, ConnectionSaveRequest } from "../../common/connections";
import type { ProjectSummary } from "../../common/projects";
import type { SecuritySummary } from "../../common/security-summary";
import type { TerminalProfileCatalog } from "../../common/terminal";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { settingsError } from "../shell/error-texts";
import { namedParts } from "../shell/named-parts";
import { createOneAtATime } from "../shell/one-at-a-time";
import { userText } from "../shell/user-text";
import { openConnectionEditor } from "./connection-editor";
import { isOrphaned } from "./connection-rules";
import { replaceRows } from "./replace-rows";

type Kind = ConnectionRecord["kind"];

const TABS = {
  ssh: { part: "sshTab", add: "Add SSH", empty: "No SSH connections yet." },
  database: { part: "databaseTab", add: "Add database", empty: "No database connections yet." },
} as const;
/**
 * The cast is needed because Object.keys is typed as string[].
 */
const KINDS = Object.keys(TABS) as Kind[];

/**
 * Stands in when the profiles cannot be read, so the editor still opens, with no profiles to
 * choose from.
 */
const NO_PROFILES: TerminalProfileCatalog = {
  defaultAgentPolicy: "block",
  defaultProfileId: null,
  profiles: [],
};

/** The saved connections, one kind at a time, and the ways to change them. */
export function mountConnectionList(section: HTMLElement, refresh: () => Promise<void>) {
  const parts = namedParts(section, [
    "sshTab",
    "databaseTab",
    "addConnection",
    "connections",
    "connectionError",
  ]);
  const add = parts.addConnection as HTMLButtonElement;
  const { connectionError: error } = parts;
  const state = {
    kind: "ssh" as Kind,
    summary: undefined as SecuritySummary | undefined,
    projects: [] as ProjectSummary[],
  };
  // The terminal profiles are read first: a second click meanwhile would open a second dialog.
  const oneAtATime = createOneAtATime();

  // Also valid before the first show: without a summary, isUnlocked is false and the list asks for
  // unlocking.
  function paint() {
    const { kind, summary, projects } = state;
    const isUnlocked = summary?.keyringState === "unlocked";
    for (const each of KINDS) parts[TABS[each].part].ariaSelected = String(each === kind);
    add.textContent = TABS[kind].add;
    // A new connection needs a project to belong to, so an unlocked keyring alone is not enough.
    add.disabled = !isUnlocked || projects.length === 0;
    const rows = isUnlocked
      ? summary.connections.filter((record) => record.kind === kind).map(connectionRow)
      : [];
    const empty = isUnlocked ? TABS[kind].empty : "Unlock Vantor Broker to view connections";
    replaceRows(parts.connections, rows.length > 0 ? rows : [el("li", {}, empty)], add);
  }

  // The toggle sends the stored record with the opposite of the `enabled` shown in this row, so
  // the button does what its label says even if another window has changed the state meanwhile.
  function connectionRow(record: ConnectionRecord) {
    const { alias, enabled, kind } = record;
    const isGone = isOrphaned(record, state.projects);
    // Decides whether the connection can be switched on or off: SSH needs a terminal profile, a
    // database needs the mysql engine and an SSH route.
    const isSupported =
      kind === "ssh"
        ? Boolean(record.terminalProfileId)
        : record.engine === "mysql" && record.sshConnectionId !== null;
    // An SSH connection stays editable without its project, because the editor lets the user
    // choose a new one. A database connection in that state has all three buttons disabled.
    const isEditable = kind === "ssh" || (!isGone && record.engine === "mysql");
    const button = (label: string, disabled: boolean, onclick: () => unknown) =>
      el(
        "button",
        { type: "button", className: "quiet", ariaLabel: `${label} ${alias}`, disabled, onclick },
        label,
      );
    const row = el(
      "li",
      { className: "connection" },
      el("h4", { className: "truncate" }, alias),
      el("span", { className: "connection-detail" }, detailOf(record)),
      el(
        "div",
        { className: "connection-actions" },
        button(enabled ? "Disable" : "Enable", isGone || !isSupported, () =>
          save(readAgain(record).then((stored) => ({ ...stored, enabled: !enabled }))),
        ),
        button("Edit", !isEditable, () => openEditor(record)),
        button("Delete", isGone, () => remove(record)),
      ),
    );
    row.dataset.id = record.id;
    return row;
  }

  function detailOf(record: ConnectionRecord) {
    // Looks among visible projects, the only ones kept in state; one that is not there shows as
    // "Unavailable project".
    const project = state.projects.find(({ id }) => id === record.projectId);
    const address = `${record.host}:${record.port}`;
    const parts =
      record.kind === "ssh"
        ? ["SSH", `${record.user}@${address}`]
        : [record.engine, record.database, address];
    return [...parts, project?.name ?? "Unavailable project"].join(" · ");
  }

  /** Another window may have changed it since this one showed it. */
  async function readAgain(shown: ConnectionRecord): Promise<ConnectionRecord> {
    // A failure is left to the callers: for a toggle it reaches the catch in save, and openEditor
    // falls back to the record shown.
    const { connections } = await vantor.security.summary();
    return connections.find(({ id }) => id === shown.id) ?? shown;
  }

  /** Answers what kept it from being saved. */
  async function save(
    request: ConnectionSaveRequest | Promise<ConnectionSaveRequest>,
  ): Promise<string | undefined> {
    error.textContent = "";
    try {
      // Awaiting the request inside the try lets a failed re-read be reported like a failed save.
      await vantor.connections.save(await request);
    } catch (failure) {
      const text = settingsError(userText(failure), "The connection could not be saved.");
      error.textContent = text;
      // The text is both shown above the list and returned, since the editor dialog needs it as
      // its answer.
      return text;
    }
    // Not awaited, so the dialog need not wait for the list to be read again.
    void refresh();
    return undefined;
  }

  async function remove({ id, alias, projectId }: ConnectionRecord) {
    // Deleting takes the project's id along with the connection's, so a record without a project
    // stops here.
    if (projectId === null) return;
    if (!(await askConfirm(`Delete connection ${alias}?`, "Delete", "danger"))) return;
    error.textContent = "";
    try {
      await vantor.connections.delete({ id, projectId });
      void refresh();
    } catch (failure) {
      error.textContent = settingsError(userText(failure), "The connection could not be deleted.");
    }
  }

  function openEditor(shown?: ConnectionRecord) {
    return oneAtATime(async () => {
      const record = shown && (await readAgain(shown).catch(() => shown));
      const terminal = await vantor.terminal.profiles().catch(() => NO_PROFILES);
      // Taken after the waits above, so the dialog gets the summary and projects that are current
      // when it opens.
      const { summary, projects } = state;
      if (!summary) return;
      openConnectionEditor(section, {
        summary,
        projects,
        terminal,
        record,
        kind: record?.kind ?? state.kind,
        // Saving a database connection while the SSH tab is open switches to the database tab,
        // where the new row will appear.
        async save(request) {
          const problem = await save(request);
          // Only then: the dialog gives the keyboard back to the button that opened it.
          if (problem === undefined && request.kind !== state.kind) showTab(request.kind);
          return problem;
        },
      });
    });
  }

  function showTab(kind: Kind) {
    state.kind = kind;
    paint();
  }

  for (const kind of KINDS) parts[TABS[kind].part].addEventListener("click", () => showTab(kind));
  add.addEventListener("click", () => openEditor());
  paint();

  return {
    show(summary: SecuritySummary) {
      state.summary = summary;
      paint();
    },
    refreshProjects(projects: readonly ProjectSummary[]) {
      // Hidden projects are dropped here, so they are neither offered in the editor nor counted
      // when enabling the add button.
      state.projects = projects.filter(({ visible }) => visible);
      paint();
    },
  };
}
