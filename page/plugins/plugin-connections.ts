/*
 * Builds the connections part of a plug-in's detail and carries out what its buttons ask for.
 * Typed text, whether it was sent and the last error are kept by connection in a map that outlives
 * each paint; the rest comes from the latest snapshot. Actions go through connectionAction, which
 * notes the outcome and runs the follow-up before the page is painted again. Only testConnection
 * sends typed text: applyConnection passes no values of its own.
 */
import {
  isCredentialReference,
  type PluginActionPayload,
  type PluginConnectionView,
  type PluginDetail,
} from "../../common/plugins";
import type { ProjectSummary } from "../../common/projects";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { connectionCard, connectionForm } from "./connection-card";
import { button, caption, detailSection } from "./plugin-parts";
import type { PluginRequests } from "./plugin-requests";
import { needsRepair } from "./plugin-texts";

interface ConnectionsHooks {
  requests: PluginRequests;
  /** Opens one connection's form and closes any other, or closes them all. */
  openForm(connectionId: string): void;
}

/** What the page knows of a connection beside what is stored. */
interface ConnectionNotes {
  /** By the id of the field: what was typed since the draft was last dropped. */
  draft: Record<string, string>;
  /** The main process has a draft as well. */
  isSent: boolean;
  /**
   * From the last failed action or the check of references; empty where there is nothing to tell.
   */
  error: string;
}

const NOT_USED_YET = "Connections can be prepared here, but plugins can't use them yet.";

/**
 * Shared by connections without an entry, so it may not be changed in place: note spreads it into
 * a new object and withText builds a new draft.
 */
const NO_NOTES: ConnectionNotes = { draft: {}, isSent: false, error: "" };

/** The connections of the shown plug-in. No credential leaves this page, only references to some. */
export function createConnectionsSection({ requests, openForm }: ConnectionsHooks) {
  /** By the connection's id. */
  const notes = new Map<string, ConnectionNotes>();
  const notesOf = (id: string) => notes.get(id) ?? NO_NOTES;
  // Merges into the newest entry, so that noting an error keeps the draft and the isSent mark.
  const note = (id: string, change: Partial<ConnectionNotes>) =>
    notes.set(id, { ...notesOf(id), ...change });

  /** What went wrong stays on the card. That the user is asked something is no error. */
  function connectionAction(
    action: string,
    connection_id: string,
    payload: Partial<PluginActionPayload> = {},
    onDone?: () => void,
  ) {
    // Runs before the refresh within act, so the next paint has the new error already. When the
    // request is dropped or throws, this doesn't run and the earlier note stays.
    return requests.act(action, { ...payload, connection_id }, ({ ok, code, message }) => {
      note(connection_id, { error: ok || code === "confirm" ? "" : message });
      // Has to come after the note: some follow-ups delete the entry, and a later note would
      // create it again.
      if (ok) onDone?.();
    });
  }

  async function testConnection({ id, auth_method: auth, fields }: PluginConnectionView) {
    const { draft } = notesOf(id);
    // A secret that was left empty passes; only typed text that is no reference stops the test.
    const wrong = fields.find(
      (field) => field.secret && draft[field.id] && !isCredentialReference(draft[field.id]),
    );
    if (wrong) {
      // Takes the rejected text out of the draft, so that it is neither kept nor sent, and the
      // field is empty when it is next built. The other fields keep their text.
      const { [wrong.id]: _secret, ...rest } = draft;
      const error = `${wrong.label} must be a Keyring or external credential reference.`;
      note(id, { draft: rest, error });
      return requests.refresh(error);
    }
    const sent = await connectionAction("set-draft", id, { auth, values: draft }, () =>
      note(id, { isSent: true }),
    );
    // Waits for the first action, as act drops what comes while it is busy. It resolves only after
    // its own refresh, so the way is free by then. A refused draft isn't tested.
    if (sent?.ok) await connectionAction("test-connection", id);
  }

  function applyConnection({ id }: PluginConnectionView) {
    // The notes go only on success. After a failure the form stays open with what was typed.
    return connectionAction("apply-connection", id, {}, () => {
      notes.delete(id);
      openForm("");
    });
  }

  function cancelConnection({ id }: PluginConnectionView) {
    // Read before the entry is deleted, or the mark would be lost.
    const { isSent } = notesOf(id);
    notes.delete(id);
    openForm("");
    // Only a draft that was sent has to be discarded there. Otherwise a refresh is enough to close
    // the form.
    return isSent ? connectionAction("discard-draft", id) : requests.refresh();
  }

  async function setEnvironment({ id }: PluginConnectionView, environment: string) {
    const result = await connectionAction("set-environment", id, { environment });
    // Only the code "confirm" leads to the question; success, refusal and a dropped request end
    // here.
    if (result?.code !== "confirm") return;
    const question = `Confirm ${environment}\n\n${result.message}`;
    // Saying no needs no undoing: the refresh after the first request has already rebuilt the
    // select from the snapshot.
    if (await askConfirm(question, `Use ${environment}`)) {
      await connectionAction("set-environment", id, { environment, confirm: true });
    }
  }

  async function bindScope(
    { id, name, environment }: PluginConnectionView,
    project: ProjectSummary,
  ) {
    const result = await connectionAction("bind-scope", id, { scope: project.id });
    if (result?.code !== "confirm") return;
    const question = `Bind ${project.name} to ${name}?\n\nEnvironment: ${environment}\n${result.message}`;
    if (await askConfirm(question, "Bind scope")) {
      // The same request again, now with the user's consent.
      await connectionAction("bind-scope", id, { scope: project.id, confirm: true });
    }
  }

  async function removeConnection({ id, name, open }: PluginConnectionView) {
    const question = `Remove ${name}?\n\nShared Keyring credentials and audit history will be kept.`;
    if (!(await askConfirm(question, "Remove", "danger"))) return;
    await connectionAction("remove-connection", id, {}, () => {
      notes.delete(id);
      // Removing a closed connection leaves the form of another one open.
      if (open) openForm("");
    });
  }

  function card(connection: PluginConnectionView, projects: readonly ProjectSummary[]) {
    const { id, open, state } = connection;
    const { draft, error } = notesOf(id);
    const form = connectionForm(connection, projects, draft, {
      // Reads the notes afresh at each keystroke. The draft taken above is as old as this paint
      // and would lose what was typed since.
      type: (field, text) => note(id, { draft: withText(notesOf(id).draft, field, text) }),
      setEnvironment: (environment) => setEnvironment(connection, environment),
      bindScope: (project) => bindScope(connection, project),
      unbindScope: (scope) => connectionAction("unbind-scope", id, { scope }),
      test: () => testConnection(connection),
      apply: () => applyConnection(connection),
      cancel: () => cancelConnection(connection),
    });
    const isDisabled = state === "disabled";
    return connectionCard(connection, error, open ? [form] : [], [
      ...(open ? [] : [button("Manage", "", () => manage(id))]),
      button("Test / repair", "", () => connectionAction("repair-connection", id)),
      button(isDisabled ? "Enable" : "Disable", "", () =>
        connectionAction(isDisabled ? "enable-connection" : "disable-connection", id),
      ),
      button("Disconnect", "", () => removeConnection(connection)),
    ]);
  }

  function manage(id: string) {
    // This only changes what the next query asks for; the refresh makes it visible.
    openForm(id);
    return requests.refresh();
  }

  return {
    section(
      { connections, connection_types }: PluginDetail,
      projects: readonly ProjectSummary[],
      addConnection: () => unknown,
    ) {
      const canAdd = connection_types.length > 0;
      if (connections.length === 0) {
        const add = canAdd ? [button("Add Connection", "primary", addConnection)] : [];
        const text = caption("Connecting an account enables this plugin's capabilities.");
        const empty = [el("h5", {}, "No accounts connected"), text, ...add];
        return detailSection(
          "Connections",
          NOT_USED_YET,
          el("div", { className: "settings-card plugins-connection" }, ...empty),
        );
      }
      return detailSection(
        "Connections",
        NOT_USED_YET,
        ...connections.map((connection) => card(connection, projects)),
        ...(canAdd ? [button("Add another connection", "plugins-add", addConnection)] : []),
      );
    },

    /** What repairs the first connection that needs it. */
    fix({ connections }: PluginDetail) {
      // Takes the first in the snapshot's order. With the states "disabled" and "expired" it is
      // the second, as "expired" is in neither list of known states; with "ready" alone there is
      // none, and no function is returned.
      const broken = connections.find(({ state }) => needsRepair(state));
      return broken && (() => connectionAction("repair-connection", broken.id));
    },
  };
}

/** An emptied field is one that was not filled in. */
function withText(draft: ConnectionNotes["draft"], field: string, text: string) {
  // With a draft of a: "x" and b: "y", emptying b leaves only a: "x", so b isn't sent at all, not
  // even as an empty string.
  const { [field]: _before, ...rest } = draft;
  return text === "" ? rest : { ...rest, [field]: text };
}
