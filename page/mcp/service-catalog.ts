/*
 * Shows the hosted services as cards under category headings, with a search that hides what
 * doesn't match. Until the host is first seen, show only remembers its latest arguments; the cards
 * are then built and drawn from those. Each later show may rearrange the cards, hands every card
 * its record and the policy, and filters again. Cards and regions live in maps for as long as the
 * catalog does, so redrawing moves elements instead of making them anew.
 */
import type { McpConnectionSummary } from "../../common/mcp-connections";
import { MCP_SERVICES } from "../../common/mcp-services";
import type { SecurityPolicyView } from "../../common/security-policy";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { onFirstSight } from "../shell/first-sight";
import { setChildren } from "../shell/set-children";
import { type CardHooks, createConnectCard } from "./connect-card";
import { groupMcpServices } from "./service-groups";

type CatalogParts = ReturnType<typeof findCatalogParts>;
const findCatalogParts = () =>
  elements({ search: "input#mcp-catalog-search", host: "#mcp-catalog" });

type Catalog = ReturnType<typeof createCatalog>;

/** The hosted services. Their many cards are made when the user first comes to them. */
export function mountMcpCatalog(hooks: CardHooks): Catalog {
  const parts = findCatalogParts();
  let catalog: Catalog | undefined;
  let latest: Parameters<Catalog["show"]> | undefined;
  onFirstSight(parts.host, () => {
    catalog = createCatalog(parts, hooks);
    // Earlier calls to show had no cards to draw on, so the last one is made up for here.
    if (latest) catalog.show(...latest);
  });
  return {
    show(...shown) {
      latest = shown;
      catalog?.show(...shown);
    },
  };
}

/** Each card is made once: nothing typed there gets lost. */
function createCatalog({ search, host }: CatalogParts, hooks: CardHooks) {
  const cards = new Map(MCP_SERVICES.map((each) => [each.id, createConnectCard(each, hooks)]));
  const regions = new Map<string, ReturnType<typeof createRegion>>();
  const nothing = el("p", { className: "text-muted", hidden: true }, "No services match.");
  host.replaceChildren(nothing);

  function arrange(records: readonly McpConnectionSummary[]) {
    for (const { id, label, services } of groupMcpServices(records)) {
      const region = regions.get(id) ?? createRegion(id, label);
      // A new region goes in front of the "No services match." line, which therefore stays last.
      // Known regions keep their place.
      if (!regions.has(id)) nothing.before(region.element);
      regions.set(id, region);
      const shown = services.flatMap((service) => cards.get(service.id)?.element ?? []);
      setChildren(region.list, shown);
    }
  }

  function applyFilter() {
    for (const card of cards.values()) card.element.hidden = !card.matches(search.value);
    for (const { element, list } of regions.values()) {
      // A region goes when all its cards are hidden, so no heading stands alone. An empty list
      // counts as hidden too, since every is true for it.
      element.hidden = [...list.children].every((card) => (card as HTMLElement).hidden);
    }
    nothing.hidden = [...cards.values()].some(({ element }) => !element.hidden);
  }

  search.addEventListener("input", applyFilter);

  return {
    /** While the user works on a card, the cards change their places only when `force` is set. */
    show(
      records: readonly McpConnectionSummary[],
      policy: SecurityPolicyView | null,
      force = false,
    ) {
      // Moving the cards could take the focus from the one in use, so without force they stay put
      // while the focus is inside the host.
      if (force || !host.contains(document.activeElement)) arrange(records);
      for (const [id, card] of cards) {
        card.show(
          records.find(({ serviceId }) => serviceId === id),
          policy,
        );
      }
      // Runs after arranging, because it decides on each region by the cards now in its list.
      applyFilter();
    },
  };
}

function createRegion(id: string, label: string) {
  const heading = el(
    "h3",
    { id: `mcp-service-category-${id}`, className: "settings-group" },
    label,
  );
  const list = el("ul", { className: "mcp-cards" });
  const element = el("section", {}, heading, list);
  // Names the section by its heading, which is why the heading needs an id that is unique on the
  // page.
  element.setAttribute("aria-labelledby", heading.id);
  return { element, list };
}
