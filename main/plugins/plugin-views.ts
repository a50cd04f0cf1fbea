/*
 * Turns a query from the page, together with the stored state, catalogue and connections, into the
 * one plain object that the page draws. Each listing is first bundled with its installed plug-in
 * and the card state that `classify` gives; filter, search, cards and attention items then work on
 * these bundles. The detail view is looked up by id on its own path, so a filter or search that
 * hides a card leaves its open detail alone. Nothing is kept from one call to the next.
 */
import type {
  PluginActionResult,
  PluginManagerQuery,
  PluginManagerSnapshot,
} from "../../common/plugins";
import type { PluginConnections } from "./connections/connections";
import type { PluginCatalog } from "./marketplace";
import { attentionItems } from "./plugin-attention";
import { cardView, detailView } from "./plugin-detail";
import type { PluginListing } from "./plugin-listing";
import { classify, type PluginCardState } from "./plugin-status";
import type { InstalledPlugin, PluginManagerState } from "./plugin-store";

interface ViewsInput {
  state: PluginManagerState;
  catalog: PluginCatalog;
  connections: PluginConnections;
  lastAction: PluginActionResult;
}

/**
 * One row while a snapshot is built. Without `plugin` the listing is merely on offer.
 */
interface Subject {
  listing: PluginListing;
  plugin: InstalledPlugin | undefined;
  card: PluginCardState;
}

const isFirstParty = ({ listing }: Subject) => listing.verification === "vantor-first-party";
const isLocal = ({ listing }: Subject) =>
  listing.verification === "local-development" || listing.source === "local";

/** Any other text lets every plug-in through. */
const FILTERS = new Map<string, (subject: Subject) => boolean>([
  ["installed", ({ plugin }) => plugin !== undefined],
  ["not-installed", ({ plugin }) => plugin === undefined],
  ["verified", (subject) => isFirstParty(subject) || subject.listing.verification === "verified"],
  ["first-party", isFirstParty],
  ["third-party", (subject) => !isFirstParty(subject) && !isLocal(subject)],
  ["local", isLocal],
  ["update", ({ card }) => card.update || card.condition === "review"],
  ["needs-setup", ({ card }) => card.condition === "setup"],
  ["needs-attention", ({ card }) => card.attention],
  ["disabled", ({ card }) => card.condition === "disabled"],
  ["incompatible", ({ card }) => card.condition === "incompatible"],
]);
const CATEGORY_FILTER = "category:";

/** All that the page of plug-ins shows at a time. */
export function snapshotOf(
  query: PluginManagerQuery,
  { state, catalog, connections, lastAction }: ViewsInput,
): PluginManagerSnapshot {
  const { host, installed } = state;
  // `||` and not `??`, as the request parser hands over a missing tab as an empty text.
  const tab = query.tab || "browse";

  // The offer is looked up by id even where `listing` came from the installed plug-in, so that
  // `classify` gets both sides. Connections are asked for only where something is installed.
  function subject(listing: PluginListing, plugin?: InstalledPlugin): Subject {
    const offer = catalog.listings.get(listing.id);
    const own = plugin ? connections.list(listing.id) : [];
    return { listing, plugin, card: classify(host, plugin, offer, own) };
  }

  // An installed plug-in is shown in the words of the marketplace where that has it.
  const candidates =
    tab === "browse"
      ? [...catalog.listings.values()]
          .filter(({ id }) => !installed.has(id))
          .map((listing) => subject(listing))
      : [...installed.values()].map((plugin) =>
          subject(catalog.listings.get(plugin.listing.id) ?? plugin.listing, plugin),
        );
  // A listing with an empty name is never shown, whatever the filter. The three conditions must
  // all hold.
  const shown = candidates.filter(
    (candidate) =>
      candidate.listing.name !== "" &&
      filterOk(query.filter, candidate) &&
      searchable(candidate.listing, query.search),
  );
  // The attention tab shows items instead of cards, so its list of plug-ins stays empty.
  const plugins =
    tab === "attention"
      ? []
      : shown.map(({ listing, plugin, card }) => cardView(listing, plugin, card));
  // Taken from `shown`, so filter and search narrow the items, and with them the count. One
  // plug-in may add several items.
  const attention = shown.flatMap(({ listing, plugin, card }) =>
    plugin && card.attention
      ? attentionItems(host, listing, plugin, card, connections.list(listing.id))
      : [],
  );

  function detail() {
    const id = query.detail_id;
    const plugin = installed.get(id);
    const offer = catalog.listings.get(id);
    // The other way round than for the cards: here the installed listing wins over the
    // marketplace's, and `offer` is handed on beside it. An id that neither knows gives null.
    const listing = plugin?.listing ?? offer;
    if (!listing) return null;
    const own = plugin ? connections.list(id) : [];
    return detailView({
      host,
      listing,
      plugin,
      offer,
      connections: own,
      state: classify(host, plugin, offer, own),
      openConnection: query.connection_id,
    });
  }

  return {
    tab,
    default_tab: "browse",
    offline: false,
    registry_available: true,
    attention_count: attention.length,
    browse_message:
      tab === "browse" && plugins.length === 0 ? emptyBrowseMessage(query, catalog) : "",
    installed_message:
      installed.size === 0
        ? "No plugins installed yet. Plugins add capabilities to Vantor Broker without expanding agent authority."
        : "",
    attention_message: attention.length === 0 ? "Everything looks healthy." : "",
    plugins,
    attention,
    update_policy: {
      notify: state.notify,
      auto_patch: state.auto_patch,
      never_permission_expanding: true,
    },
    last_action: lastAction,
    detail: detail(),
  };
}

function emptyBrowseMessage({ search, filter }: PluginManagerQuery, { unprepared }: PluginCatalog) {
  // An empty result has another reason when nothing was narrowed: with no search, a filter of ""
  // or "all", and at least one unprepared plug-in, the catalogue has entries that can't be
  // installed yet.
  const isEverything = search === "" && ["", "all"].includes(filter);
  return isEverything && unprepared > 0
    ? "No plugins are ready to install."
    : "No plugins found. Check plugin sources or network connectivity.";
}

function filterOk(filter: string, subject: Subject): boolean {
  if (filter.startsWith(CATEGORY_FILTER)) {
    // The rest of the text must equal a category exactly, case included: "category:network" finds
    // "network" but not "Network".
    return subject.listing.categories.includes(filter.slice(CATEGORY_FILTER.length));
  }
  // `??` replaces only the undefined of an unknown filter. With `||`, a known filter that says
  // false would let the plug-in through too.
  return FILTERS.get(filter)?.(subject) ?? true;
}

function searchable(listing: PluginListing, search: string): boolean {
  const { name, publisher, description, categories, capabilities } = listing;
  const texts = capabilities.flatMap(({ id, title, group }) => [id, title, group]);
  // The line breaks keep neighbours apart: a name "Data" followed by a publisher "Base" is not
  // found by "database". An empty search is part of every text and so matches all.
  const all = [name, publisher, description, ...categories, ...texts].join("\n");
  return all.toLowerCase().includes(search.toLowerCase());
}
