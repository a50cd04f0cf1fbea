/*
 * Offers the OAuth scopes of a service as tick boxes, next to one box that leaves the choice to
 * the provider's consent page. The two exclude each other: ticking consent clears the scopes, and
 * ticking a scope clears consent. Boxes are held by scope in one map, which show, offer and
 * addTyped add to and chosen reads in the order of adding.
 */
import type { McpConnectionSummary } from "../../common/mcp-connections";
import { isMcpScope, type McpCatalogService } from "../../common/mcp-services";
import { el } from "../shell/element";
import { tickBox } from "./form-controls";
import { scopeLabel } from "./service-endpoints";

/** What a sign-in asks for: some scopes, or whatever the user grants on the service's own page. */
export function createScopeBoxes({ id, scopes: offered, scopeNote }: McpCatalogService) {
  const boxes = new Map<string, HTMLInputElement>();
  const consent = tickBox(
    "Choose permissions at provider consent (or in the token settings)",
    () => {
      if (consent.box.checked) for (const box of boxes.values()) box.checked = false;
    },
  );
  const list = el("div", { className: "mcp-scope-list" });
  const element = el("div", { className: "mcp-scopes", role: "group", ariaLabel: "OAuth scopes" });
  if (scopeNote) element.append(el("p", { className: "text-muted" }, scopeNote));
  element.append(consent.row, list);

  /** Each scope has one box. */
  function add(scope: string) {
    const { box, row } = tickBox(scopeLabel(id, scope), () => {
      // Unticking the last scope does not tick consent again, so chosen can be empty while
      // isConsent is false.
      if (box.checked) consent.box.checked = false;
    });
    boxes.set(scope, box);
    list.append(row);
    return box;
  }

  function offer(scopes: readonly string[]) {
    for (const scope of scopes) if (!boxes.has(scope)) add(scope);
  }

  const chosen = () => [...boxes].filter(([, box]) => box.checked).map(([scope]) => scope);

  return {
    element,
    offer,
    chosen,
    isConsent: () => consent.box.checked,

    show(saved: McpConnectionSummary | undefined) {
      const scopes = saved?.scopes ?? [];
      offer([...offered, ...scopes]);
      for (const [scope, box] of boxes) box.checked = scopes.includes(scope);
      // Consent is ticked for a service not yet saved, and for a saved one whose selection was
      // made and is empty. A record with no scopes and scopesSelected false leaves every box
      // empty.
      consent.box.checked = !saved || (saved.scopesSelected && scopes.length === 0);
    },

    /** What is no scope, or has its box already, is passed over. */
    addTyped(text: string) {
      for (const scope of text.split(/\s+/)) {
        if (!isMcpScope(scope) || boxes.has(scope)) continue;
        add(scope).checked = true;
        consent.box.checked = false;
      }
    },
  };
}
