/*
 * Opens the form dialog for one connection and turns its controls into a save request. Both kind
 * sections are built up front and one is hidden, so text typed in one survives a switch of type
 * and back. The type select decides which section is shown and read, and the project select
 * refills the choices of both. On submit the request is checked locally first, and `save` is
 * called when no problem is found.
 */
import type { ConnectionRecord, ConnectionSaveRequest } from "../../common/connections";
import type { SecuritySummary } from "../../common/security-summary";
import type { TerminalProfileCatalog } from "../../common/terminal";
import { el } from "../shell/element";
import { databaseSection } from "./connection-database-section";
import { fieldRow, guidance, selectField, textField } from "./connection-fields";
import {
  type ConnectionProject,
  connectionProblem,
  credentialProblem,
  isOrphaned,
} from "./connection-rules";
import { sshSection } from "./connection-ssh-section";
import { labelled, openFormDialog } from "./form-dialog";

interface ConnectionEditorInput {
  /** The tab that it is opened from; an existing record's own kind. */
  kind: ConnectionRecord["kind"];
  record?: ConnectionRecord | undefined;
  summary: SecuritySummary;
  projects: readonly ConnectionProject[];
  terminal: TerminalProfileCatalog;
  /** Answers what kept it from being saved. */
  save(request: ConnectionSaveRequest): Promise<string | undefined>;
}

const ORPHAN_GUIDANCE =
  "This connection's project is no longer available, so it cannot run. Choose a project to use it again. Nothing else changes, and it stays blocked until you save.";

/** Adds or edits one connection. Credentials go one way only: none that is stored is ever shown. */
export function openConnectionEditor(host: HTMLElement, input: ConnectionEditorInput): void {
  const { kind, record, projects, save } = input;
  // Limited to SSH records: the empty "Choose a project" entry and the open project select below
  // depend on it.
  const isOrphan = record?.kind === "ssh" && isOrphaned(record, projects);
  const type = selectField(
    [
      ["ssh", "SSH"],
      ["database", "Database"],
    ],
    kind,
  );
  // An existing record keeps its kind; the type can be chosen for a new one alone.
  type.disabled = record !== undefined;
  const project = selectField(
    [
      ...(isOrphan ? [["", "Choose a project"] as const] : []),
      ...projects.map(({ id, name }) => [id, name] as const),
    ],
    isOrphan ? "" : (record?.projectId ?? projects[0]?.id ?? ""),
  );
  // Moving a record to another project is possible just when its own is gone.
  project.disabled = record !== undefined && !isOrphan;
  const alias = textField(record?.alias ?? "", 64);
  const enabled = el("input", { type: "checkbox", checked: record?.enabled ?? true });

  const sections = {
    ssh: sshSection(input.summary, input.terminal, record?.kind === "ssh" ? record : undefined),
    database: databaseSection(input.summary, record?.kind === "database" ? record : undefined),
  };
  // Looks the type up at each call, so it follows the select after a change.
  const section = () => sections[type.value as ConnectionRecord["kind"]];

  function showSection() {
    for (const each of Object.values(sections)) each.element.hidden = each !== section();
  }
  function showProject(keepsSaved: boolean) {
    // Fills the hidden section too, so a later switch of type needs no refill.
    for (const each of Object.values(sections)) each.showProject(project.value, keepsSaved);
  }

  type.addEventListener("change", showSection);
  // For a new connection the choices start empty after a change. For an orphan the saved ones are
  // kept where the newly chosen project still offers them.
  project.addEventListener("change", () => showProject(isOrphan));
  showSection();
  // Needed once at opening, because setting up the selects fires no change event.
  showProject(true);

  openFormDialog(host, {
    title: `${record ? "Edit" : "Add"} ${kind === "ssh" ? "SSH" : "database"} connection`,
    body: [
      el(
        "div",
        { className: "connection-form" },
        fieldRow(labelled("Type", type), labelled("Project", project)),
        guidance(isOrphan ? ORPHAN_GUIDANCE : ""),
        labelled("Alias", alias),
        el("label", { className: "form-dialog-tick" }, enabled, "Enabled"),
        ...Object.values(sections).map(({ element }) => element),
      ),
    ],
    primary: "Save connection",
    focus: isOrphan ? project : alias,
    async submit() {
      const request = {
        ...(record && { id: record.id }),
        alias: alias.value.trim(),
        projectId: project.value,
        enabled: enabled.checked,
        ...section().read(),
      } as ConnectionSaveRequest;
      // The login check runs only if the first check found nothing, so the user sees one problem
      // at a time.
      const problem = connectionProblem(request) ?? loginProblem(request);
      if (!problem) return save(request);
      // Joins the shared fields with those of the visible section, so a problem can name either.
      const field = { alias, projectId: project, ...section().fields }[problem.field];
      // A field inside a collapsed `details` could not be seen or focused, so that is opened
      // first.
      field?.closest("details")?.setAttribute("open", "");
      return field ? { field, text: problem.text } : problem.text;
    },
  });
}

function loginProblem(request: ConnectionSaveRequest) {
  if (request.kind === "ssh") return undefined;
  // A request without credentialInput is judged as one with both fields blank. The references
  // count only as a pair: one chosen and one empty gives false.
  const { credentialInput = { username: "", password: "" }, usernameRef, passwordRef } = request;
  return credentialProblem(credentialInput, usernameRef !== "" && passwordRef !== "");
}
