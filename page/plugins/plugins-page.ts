import {
  PLUGIN_TABS,
  type PluginCard,
  type PluginDetail,
  type PluginTab,
  UNINSTALL_BODY,
} from "../../common/plugins";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { mountAddConnection } from "./add-connection";
import { attentionCard, pluginCard } from "./plugin-cards";
import { createPluginConnections } from "./plugin-connections";
import { pluginDetail } from "./plugin-detail";
import { createPluginRequests, type PluginView } from "./plugin-requests";
import { PLUGIN_FILTERS } from "./plugin-texts";
import { redraw } from "./redraw";

type PluginName = Pick<PluginCard, "id" | "name">;

/** The settings page on which plug-ins are found, installed and governed. */
export function mountPlugins() {
  const parts = elements({
    refresh: "button#plugins-refresh",
    browse: "button#plugins-tab-browse",
    installed: "button#plugins-tab-installed",
    attention: "button#plugins-tab-attention",
    search: "input#plugins-search",
    filter: "select#plugins-filter",
    notice: "#plugins-notice",
    message: "#plugins-message",
    list: "ul#plugins-list",
    detail: "#plugins-detail",
    autoPatch: "input#plugins-auto-patch",
  });
  const state = {
    tab: "browse" as PluginTab,
    /** The plug-in whose detail is open, or none. */
    detailId: "",
    /** The connection whose form is open, or none. */
    connectionId: "",
  };
  /** The form that stands open already, so that typing goes on where it was. */
  let shownForm = "";
  const requests = createPluginRequests({
    query: () => ({
      tab: state.tab,
      search: parts.search.value.trim(),
      filter: parts.filter.value,
      detail_id: state.detailId,
      connection_id: state.connectionId,
    }),
    paint,
    tell,
  });
  const { act, refresh } = requests;
  const openForm = (connectionId: string) => {
    state.connectionId = connectionId;
  };
  const askForConnection = mountAddConnection(act, openForm);
  const connections = createPluginConnections({ requests, openForm });

  function tell(message: string) {
    parts.notice.textContent = message;
  }

  function show(tab: PluginTab, detailId = "") {
    Object.assign(state, { tab, detailId, connectionId: "" });
    paintTabs();
    return refresh();
  }

  function paintTabs() {
    for (const tab of PLUGIN_TABS) parts[tab].ariaSelected = String(tab === state.tab);
  }

  function paint(view: PluginView, message: string) {
    const { update_policy, last_action, detail } = view.snapshot;
    const regions = [parts.list, parts.detail];
    const hadKeyboard = regions.some((region) => region.contains(document.activeElement));
    paintTabs();
    parts.autoPatch.disabled = false;
    parts.autoPatch.checked = update_policy.auto_patch;
    tell(message || last_action.message);
    const isDetail = state.detailId !== "" && detail !== null;
    parts.detail.hidden = !isDetail;
    if (isDetail) paintDetail(detail, view);
    else paintList(view);
    // What was used may be gone together with its region.
    if (hadKeyboard && !regions.some((region) => region.contains(document.activeElement))) {
      (isDetail ? parts.detail.querySelector("button") : parts[state.tab])?.focus();
    }
  }

  function paintList({ snapshot }: PluginView) {
    const { browse_message, installed_message, attention_message } = snapshot;
    const messages = {
      browse: browse_message,
      installed: installed_message,
      attention: attention_message,
    };
    const cards =
      state.tab === "attention"
        ? snapshot.attention.map((item) => attentionCard(item, (id) => show("installed", id)))
        : snapshot.plugins.map((card) => pluginCard(card, () => runPrimary(card.primary, card)));
    redraw(parts.detail);
    redraw(parts.list, ...cards);
    parts.list.hidden = cards.length === 0;
    parts.message.textContent = messages[state.tab];
    parts.message.hidden = messages[state.tab] === "";
  }

  function paintDetail(detail: PluginDetail, { projects }: PluginView) {
    parts.message.hidden = true;
    parts.list.hidden = true;
    redraw(parts.list);
    const addConnection = () => askForConnection(detail);
    redraw(
      parts.detail,
      ...pluginDetail(detail, {
        back: () => show(state.tab),
        run: (label) => runPrimary(label, detail),
        addConnection,
        fixConnection: connections.fix(detail),
        connections: connections.section(detail, projects, addConnection),
      }),
    );
    const { connectionId } = state;
    if (connectionId !== "" && connectionId !== shownForm) {
      const form = `[data-id="${CSS.escape(connectionId)}"] input`;
      parts.detail.querySelector<HTMLElement>(form)?.focus();
    }
    shownForm = connectionId;
  }

  /** What the label of a button stands for. */
  async function runPrimary(label: string, plugin: PluginName): Promise<void> {
    const action = PRIMARY_ACTIONS[label];
    if (action) await action(plugin);
    else await show("installed", plugin.id);
  }

  const PRIMARY_ACTIONS: Partial<Record<string, (plugin: PluginName) => Promise<unknown>>> = {
    Install: installPlugin,
    Enable: enablePlugin,
    Disable: disablePlugin,
    Update: updatePlugin,
    Rollback: ({ id }) => act("rollback", { id }),
    Uninstall: uninstallPlugin,
  };

  async function installPlugin({ id }: PluginName) {
    const result = await act("install", { id });
    if (!result?.ok || !(await hasConnections(id))) return;
    const question = "The plugin is installed. Setup can wait.";
    if (await askConfirm(question, "Configure Now")) await show("installed", id);
  }

  async function enablePlugin({ id }: PluginName) {
    const result = await act("enable", { id });
    if (result?.code !== "security-review") return;
    const isRead = await askConfirm(result.message, "Enable after review");
    if (isRead) await act("enable", { id, acknowledge: true });
    else await refresh("Kept disabled.");
  }

  async function disablePlugin({ id, name }: PluginName) {
    const question = `Disable ${name}? All connections and capabilities will become unavailable. Existing configuration and credentials will be preserved.`;
    if (await askConfirm(question, "Disable", "danger")) await act("disable", { id });
  }

  async function updatePlugin({ id }: PluginName) {
    const result = await act("update", { id });
    if (result?.code !== "permission-review") return;
    const question = `Review Update\n\n${result.message}`;
    if (await askConfirm(question, "Apply Update")) await act("update", { id, confirm: true });
  }

  async function uninstallPlugin({ id, name }: PluginName) {
    const question = `Uninstall ${name}?\n\n${UNINSTALL_BODY}`;
    if (!(await askConfirm(question, "Uninstall", "danger"))) return;
    await act("uninstall", { id, confirm: true }, ({ ok }) => {
      if (ok) Object.assign(state, { detailId: "", connectionId: "" });
    });
  }

  parts.filter.replaceChildren(
    ...PLUGIN_FILTERS.map(([label, value]) => el("option", { value }, label)),
  );
  parts.refresh.addEventListener("click", () => act("refresh-marketplace", {}));
  for (const tab of PLUGIN_TABS) parts[tab].addEventListener("click", () => show(tab));
  parts.search.addEventListener("keydown", ({ key }) => {
    if (key === "Enter") void refresh();
  });
  parts.filter.addEventListener("change", () => refresh());
  parts.autoPatch.addEventListener("change", () =>
    act("update-policy", { notify: true, auto_patch: parts.autoPatch.checked }),
  );
  void refresh();

  return { refresh };
}

async function hasConnections(pluginId: string): Promise<boolean> {
  const nothing = { search: "", filter: "", connection_id: "" };
  const query = { ...nothing, tab: "installed", detail_id: pluginId };
  const { detail } = await vantor.plugins.snapshot(query);
  return (detail?.connection_types.length ?? 0) > 0;
}
