/*
 * Joins the plug-in page together: it holds which tab, detail and connection form are open, and
 * turns each snapshot into elements. Handlers change that state and then ask for a refresh; the
 * query is read from the state and the inputs at that moment, and the answer comes back through
 * paint. Either the list or the detail is shown, never both. The connections section and the
 * dialog reach the state only through openForm.
 */
import { PLUGIN_TABS, type PluginDetail, type PluginTab } from "../../common/plugins";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { mountAddConnection } from "./add-connection";
import { attentionCard, pluginCard } from "./plugin-cards";
import { createConnectionsSection } from "./plugin-connections";
import { pluginDetail } from "./plugin-detail";
import { createPluginRequests, type PluginView } from "./plugin-requests";
import { PLUGIN_FILTERS } from "./plugin-texts";
import { createPrimaryActions } from "./primary-actions";
import { redraw } from "./redraw";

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
  // Doesn't paint by itself. Callers either refresh afterwards or run as a follow-up within act,
  // which refreshes.
  const openForm = (connectionId: string) => {
    state.connectionId = connectionId;
  };
  const askForConnection = mountAddConnection(act, openForm);
  const connections = createConnectionsSection({ requests, openForm });
  const runPrimary = createPrimaryActions({
    requests,
    openDetail: (pluginId) => show("installed", pluginId),
    // Changes the state alone, so it shows only with the next paint.
    closeDetail: () => Object.assign(state, { detailId: "", connectionId: "" }),
  });

  function tell(message: string) {
    // Set again, it would be read out again.
    if (parts.notice.textContent !== message) parts.notice.textContent = message;
  }

  function show(tab: PluginTab, detailId = "") {
    // Going to a tab or a plug-in also closes the connection form, which belonged to the detail
    // shown before.
    Object.assign(state, { tab, detailId, connectionId: "" });
    // The tabs answer at once, while the rest has to wait for the snapshot.
    paintTabs();
    // While a load is running this returns at once, but that load compares the query at its end
    // and asks again for the new one.
    return refresh();
  }

  function paintTabs() {
    for (const tab of PLUGIN_TABS) parts[tab].ariaSelected = String(tab === state.tab);
  }

  function paint(view: PluginView, message: string) {
    const { update_policy, last_action, detail } = view.snapshot;
    const regions = [parts.list, parts.detail];
    // Has to be read before the regions are redrawn, since removing the focused element takes the
    // focus away from them.
    const hadKeyboard = regions.some((region) => region.contains(document.activeElement));
    paintTabs();
    parts.autoPatch.disabled = false;
    // Taken from the snapshot, so a change that was dropped or refused turns the box back.
    parts.autoPatch.checked = update_policy.auto_patch;
    // A failure of this request goes before the outcome of the last action, which the snapshot
    // repeats each time.
    tell(message || last_action.message);
    // The snapshot may have no detail for the chosen id; the list is shown then.
    const isDetail = state.detailId !== "" && detail !== null;
    parts.detail.hidden = !isDetail;
    if (isDetail) paintDetail(detail, view);
    else paintList(view);
    // What was used may be gone together with its region.
    if (hadKeyboard && !regions.some((region) => region.contains(document.activeElement))) {
      // In a detail this is the first button, Back; in a list it is the chosen tab.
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
        // Without an id, show closes the detail. From an attention item this leads to the
        // installed tab, as opening the item has switched to it.
        back: () => show(state.tab),
        run: (label) => runPrimary(label, detail),
        addConnection,
        fixConnection: connections.fix(detail),
        connections: connections.section(detail, projects, addConnection),
      }),
    );
    const { connectionId } = state;
    // Moves the focus only when another form has opened: from "" to "a" it goes to the first
    // field, while a repaint with "a" still open leaves it alone.
    if (connectionId !== "" && connectionId !== shownForm) {
      // The id is escaped because a quote in it would otherwise end the selector's string. A form
      // without fields has no input, and the focus stays where it is.
      const form = `[data-id="${CSS.escape(connectionId)}"] input`;
      parts.detail.querySelector<HTMLElement>(form)?.focus();
    }
    // Stored when empty as well, so that opening the same form a second time focuses it again.
    shownForm = connectionId;
  }

  parts.filter.replaceChildren(
    ...PLUGIN_FILTERS.map(([label, value]) => el("option", { value }, label)),
  );
  parts.refresh.addEventListener("click", () => act("refresh-marketplace", {}));
  for (const tab of PLUGIN_TABS) parts[tab].addEventListener("click", () => show(tab));
  parts.search.addEventListener("keydown", ({ key }) => {
    // Typing alone asks for nothing, but any other refresh sends the text too, as the query reads
    // the input itself.
    if (key === "Enter") void refresh();
  });
  parts.filter.addEventListener("change", () => refresh());
  parts.autoPatch.addEventListener("change", () =>
    act("update-policy", { notify: true, auto_patch: parts.autoPatch.checked }),
  );
  void refresh();

  return { refresh };
}
