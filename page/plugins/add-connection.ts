/*
 * Wires one modal dialog that serves each plug-in in turn. The returned opener keeps the plug-in's
 * id and refills the list of types; a submit sends both with the trimmed name. The follow-up
 * closes the dialog and names the new connection before the page is painted again, so its form is
 * open in that same refresh.
 */
import type { PluginDetail } from "../../common/plugins";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import type { PluginAct } from "./plugin-requests";

/** Asks for the name and the type of a new connection. */
export function mountAddConnection(act: PluginAct, openForm: (connectionId: string) => void) {
  const { dialog, name, type, error, cancel } = elements({
    dialog: "dialog#plugin-connection-dialog",
    name: "input#plugin-connection-name",
    type: "select#plugin-connection-type",
    error: "#plugin-connection-error",
    cancel: "button#plugin-connection-cancel",
  });
  let pluginId = "";

  async function add() {
    error.textContent = "";
    const connection = { plugin_id: pluginId, type: type.value, name: name.value.trim() };
    const result = await act("add-connection", connection, ({ ok, id }) => {
      if (!ok || !id) return;
      dialog.close();
      openForm(id);
    });
    // No result means that the request was dropped or threw. The dialog then stays open with what
    // was typed.
    if (!result?.ok) error.textContent = result?.message ?? "The action could not be completed.";
  }

  dialog.addEventListener("submit", (event) => {
    event.preventDefault();
    void add();
  });
  cancel.addEventListener("click", () => dialog.close());

  return function open({ id, connection_types }: PluginDetail) {
    pluginId = id;
    name.value = "";
    error.textContent = "";
    type.replaceChildren(
      ...connection_types.map((each) => el("option", { value: each.id }, each.title)),
    );
    dialog.showModal();
    name.focus();
  };
}
