/*
 * Turns the entries of the list and the items that need attention into list items of one shape:
 * the text first, then a single button. The two exported builders choose the lines and the label,
 * and cardElement puts them together. What a click does is left to the caller.
 */
import type { PluginAttentionItem, PluginCard } from "../../common/plugins";
import { el } from "../shell/element";
import { button, caption } from "./plugin-parts";
import { countOf, joined } from "./plugin-texts";

export function pluginCard(card: PluginCard, onPrimary: (card: PluginCard) => unknown) {
  const { name, publisher, verification_label, description, categories, primary } = card;
  const connections = countOf(card.connection_count, "connection", "connections");
  return cardElement(
    card.id,
    name,
    [
      caption(joined(publisher, verification_label)),
      ...(description ? [el("p", { className: "plugins-description" }, description)] : []),
      ...(categories.length > 0 ? [caption(categories.join(", "))] : []),
      el("p", {}, card.status),
      ...(card.connection_count > 0 ? [caption(connections)] : []),
    ],
    button(primary, primary === "Install" ? "primary" : "", () => onPrimary(card)),
  );
}

export function attentionCard(
  { plugin_id, title, happened, affected, action }: PluginAttentionItem,
  onOpen: (pluginId: string) => unknown,
) {
  // The id is the plug-in's and not the item's, so two items about one plug-in carry the same
  // data-id.
  return cardElement(
    plugin_id,
    title,
    [el("p", {}, happened), caption(`Affected: ${affected}`)],
    button(action, "primary", () => onOpen(plugin_id)),
  );
}

function cardElement(id: string, title: string, lines: Node[], action: HTMLButtonElement) {
  const text = el("div", { className: "plugins-card-text" }, el("h3", {}, title), ...lines);
  const card = el("li", { className: "settings-card plugins-card" }, text, action);
  card.dataset.id = id;
  return card;
}
