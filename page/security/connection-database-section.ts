/*
 * Builds the database part of the connection form and reads it back as part of a save request.
 * Most fields are filled at once, from the record if there is one and from defaults otherwise. The
 * SSH route and the credential references depend on the project, so they stay without choices
 * until showProject runs, and it must run again whenever the project changes. read takes its
 * values from the controls at the moment of the call, so nothing has to be kept in step while the
 * user types.
 */
import {
  type DatabaseConnectionRecord,
  type QueryAuthority,
  RESULT_LIMITS,
} from "../../common/connections";
import type { SecuritySummary } from "../../common/security-summary";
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
import { secretChoices } from "./connection-rules";
import { caption, labelled } from "./form-dialog";

/**
 * The first entry is also what a new connection starts with: reads are allowed, while the changes
 * below start blocked.
 */
const READ_CHOICES = [
  ["auto", "Allow"],
  ["ask", "Ask"],
  ["block", "Block"],
] as const;
/**
 * Has no "auto" entry, so a change can at most be set to ask.
 */
const CHANGE_CHOICES = [
  ["block", "Block"],
  ["ask", "Ask"],
] as const;

export function databaseSection(
  summary: SecuritySummary,
  record?: DatabaseConnectionRecord,
): ConnectionSection {
  const engine = selectField([["mysql", "MySQL / MariaDB"]], "mysql");
  const route = el("select");
  const routeGuidance = guidance();
  const host = textField(record?.host ?? "", 254);
  const port = numberField(record?.port ?? 3306, 65_535);
  const database = textField(record?.database ?? "", 64);
  // Starts blank even when a record exists, as does the password, so a blank pair can mean that
  // nothing was typed.
  const username = textField("", 4096);
  const password = el("input", { type: "password", autocomplete: "new-password", maxLength: 4096 });
  // Keyed by the record's own property names, which lets showProject fill both selects in one loop
  // and look up `record[key]` with the same key.
  const references = { usernameRef: el("select"), passwordRef: el("select") };

  const policy = record?.queryPolicy;
  const authorities = {
    read: selectField(READ_CHOICES, policy?.read ?? "auto"),
    dataModification: selectField(CHANGE_CHOICES, policy?.dataModification ?? "block"),
    schemaModification: selectField(CHANGE_CHOICES, policy?.schemaModification ?? "block"),
    administrative: selectField(CHANGE_CHOICES, policy?.administrative ?? "block"),
  };
  // Each limit falls back on its own, and the shared RESULT_LIMITS supply the upper bound of each
  // field.
  const limits = record?.resultPolicy;
  const maxRows = numberField(limits?.maxRows ?? 500, RESULT_LIMITS.maxRows);
  const maxBytes = numberField(limits?.maxBytes ?? 2_097_152, RESULT_LIMITS.maxBytes);
  const timeoutSeconds = numberField(limits?.timeoutSeconds ?? 30, RESULT_LIMITS.timeoutSeconds);

  return {
    element: el(
      "div",
      { className: "connection-section" },
      fieldRow(labelled("Engine", engine), labelled("SSH route", route)),
      routeGuidance,
      el(
        "div",
        { className: "connection-row connection-address" },
        labelled("Host", host),
        labelled("Port", port),
      ),
      labelled("Database", database),
      fieldRow(labelled("Username", username), labelled("Password", password)),
      caption(
        "Credentials are encrypted in the project Keyring. Leave both fields blank when editing to keep the saved credentials.",
      ),
      el(
        "details",
        {},
        el("summary", {}, "Use existing Keyring credentials"),
        fieldRow(
          labelled("Username reference", references.usernameRef),
          labelled("Password reference", references.passwordRef),
        ),
      ),
      el(
        "fieldset",
        { className: "connection-authority" },
        el("legend", {}, "Query authority"),
        labelled("Read", authorities.read),
        labelled("Data changes", authorities.dataModification),
        labelled("Schema changes", authorities.schemaModification),
        labelled("Administrative", authorities.administrative),
      ),
      fieldRow(
        labelled("Max rows", maxRows),
        labelled("Max bytes", maxBytes),
        labelled("Timeout seconds", timeoutSeconds),
      ),
    ),
    fields: {
      host,
      port,
      database,
      sshConnectionId: route,
      username,
      password,
      maxRows,
      maxBytes,
      timeoutSeconds,
    },
    // Rebuilds the project's choices from the summary given at creation. With keepsSaved false the
    // record's earlier picks are dropped and all three selects return to their first, empty entry.
    showProject(projectId, keepsSaved) {
      // A route has to be an enabled SSH connection of the same project. If the saved one has
      // since been disabled, it is not offered and the select falls back to the empty entry.
      const routes = summary.connections.filter(
        (each) => each.kind === "ssh" && each.enabled && each.projectId === projectId,
      );
      const hasRoutes = routes.length > 0;
      showChoices(
        route,
        [
          ["", hasRoutes ? "Select an enabled SSH connection" : "No enabled SSH connections"],
          ...routes.map(({ id, alias }) => [id, alias] as const),
        ],
        saved(
          routes.map(({ id }) => id),
          record?.sshConnectionId,
        ),
      );
      // Goes through the announced guidance line, so a project without routes is explained as soon
      // as it is chosen.
      routeGuidance.textContent = hasRoutes
        ? "Database queries use this enabled, same-project SSH connection."
        : "Create and enable an SSH connection for this project before saving a database connection.";
      const names = secretChoices(summary.secrets, projectId);
      for (const key of ["usernameRef", "passwordRef"] as const) {
        const choices = namedChoices("Choose a Keyring credential", names);
        showChoices(references[key], choices, saved(names, record?.[key]));
      }

      // Yields the saved value just when it is still among those offered. Setting a select to an
      // unknown value would leave it with no selection, whereas "" picks the placeholder line that
      // each list starts with.
      function saved(offered: readonly string[], value: string | null | undefined) {
        return keepsSaved && value && offered.includes(value) ? value : "";
      }
    },
    read() {
      // The username is trimmed but the password is not, since spaces may belong to it.
      const login = { username: username.value.trim(), password: password.value };
      // One filled field is enough to count as typed, so a half-entered login goes into the
      // request and can be judged there. With both blank, the spread of `false` adds no
      // credentialInput property at all.
      const isTyped = login.username !== "" || login.password !== "";
      return {
        kind: "database",
        engine: "mysql",
        host: host.value.trim(),
        port: Number(port.value),
        database: database.value.trim(),
        sshConnectionId: route.value,
        usernameRef: references.usernameRef.value,
        passwordRef: references.passwordRef.value,
        ...(isTyped && { credentialInput: login }),
        queryPolicy: {
          read: authorityOf(authorities.read),
          dataModification: authorityOf(authorities.dataModification),
          schemaModification: authorityOf(authorities.schemaModification),
          administrative: authorityOf(authorities.administrative),
          unrestricted: false,
          allowMultipleStatements: false,
        },
        resultPolicy: {
          maxRows: Number(maxRows.value),
          maxBytes: Number(maxBytes.value),
          timeoutSeconds: Number(timeoutSeconds.value),
        },
      };
    },
  };
}

/** A stored authority that is no longer offered leaves nothing selected, and that blocks. */
function authorityOf({ value }: HTMLSelectElement): QueryAuthority {
  // If a record holds "auto" for data changes, its select has no such option and its value is "",
  // which comes out as "block".
  return value === "auto" || value === "ask" ? value : "block";
}
