/*
 * Runs the steps behind each button of a plug-in: questions to the user, requests through `act`,
 * and opening or closing the detail view. The returned function looks up the label in one table
 * and runs its entry with the plug-in's id and name. The answer to a request steers what follows:
 * certain codes lead to a question, and only a yes sends a second request that carries the
 * consent. An answer may be missing, which ends the steps without an error.
 */
import { type PluginCard, type PluginPrimary, UNINSTALL_BODY } from "../../common/plugins";
import { askConfirm } from "../shell/dialogs";
import type { PluginRequests } from "./plugin-requests";

type PluginName = Pick<PluginCard, "id" | "name">;

interface PrimaryActionHooks {
  requests: PluginRequests;
  openDetail(pluginId: string): Promise<void>;
  closeDetail(): void;
}

/** The labels of a plug-in's buttons. */
export type PluginButton = PluginPrimary | "Disable" | "Rollback" | "Uninstall";

/** What the buttons of a plug-in do, by their labels. */
export function createPrimaryActions({ requests, openDetail, closeDetail }: PrimaryActionHooks) {
  const { act, refresh } = requests;

  async function install({ id }: PluginName) {
    const result = await act("install", { id });
    // A failed look at the connections counts as none: the plug-in is installed already, so only
    // the question is left out.
    if (!result?.ok || !(await hasConnections(id).catch(() => false))) return;
    const question = "The plugin is installed. Setup can wait.";
    if (await askConfirm(question, "Configure Now")) await openDetail(id);
  }

  async function enable({ id }: PluginName) {
    const result = await act("enable", { id });
    // Only this code leads to the question. Any other answer, a missing one included, ends here.
    if (result?.code !== "security-review") return;
    const isRead = await askConfirm(result.message, "Enable after review");
    if (isRead) await act("enable", { id, acknowledge: true });
    else await refresh("Kept disabled.");
  }

  async function disable({ id, name }: PluginName) {
    const question = `Disable ${name}? All connections and capabilities will become unavailable. Existing configuration and credentials will be preserved.`;
    if (await askConfirm(question, "Disable", "danger")) await act("disable", { id });
  }

  async function update({ id }: PluginName) {
    let result = await act("update", { id });
    // Once more when a version with other access has come meanwhile.
    while (result?.code === "permission-review") {
      const question = `Review Update\n\n${result.message}`;
      if (!(await askConfirm(question, "Apply Update"))) return;
      // The new answer takes the place of the old one before the loop tests it again. A second
      // "permission-review" is thus asked with its own message, and the consent just given does
      // not cover it.
      result = await act("update", { id, confirm: true });
    }
  }

  async function uninstall({ id, name }: PluginName) {
    const question = `Uninstall ${name}?\n\n${UNINSTALL_BODY}`;
    if (!(await askConfirm(question, "Uninstall", "danger"))) return;
    // The detail view closes only on an answer that is ok, so a refused removal leaves the plug-in
    // in view.
    await act("uninstall", { id, confirm: true }, ({ ok }) => {
      if (ok) closeDetail();
    });
  }

  const look = ({ id }: PluginName) => openDetail(id);
  // The `Record` type makes the compiler demand an entry for each label, so a label added to
  // `PluginButton` can't be left without an action.
  const actions: Record<PluginButton, (plugin: PluginName) => Promise<unknown>> = {
    Install: install,
    Enable: enable,
    Disable: disable,
    Configure: look,
    Repair: look,
    Update: update,
    "Review Update": look,
    Rollback: ({ id }) => act("rollback", { id }),
    Uninstall: uninstall,
    View: look,
    "View Security Event": look,
  };

  return (label: PluginButton, plugin: PluginName) => actions[label](plugin);
}

async function hasConnections(pluginId: string): Promise<boolean> {
  const nothing = { search: "", filter: "", connection_id: "" };
  const query = { ...nothing, tab: "installed", detail_id: pluginId };
  const { detail } = await vantor.plugins.snapshot(query);
  // A snapshot without a detail counts as zero connections, and so as false.
  return (detail?.connection_types.length ?? 0) > 0;
}
