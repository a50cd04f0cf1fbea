/*
 * Shows the hand-added MCP servers as list items, each with a line of metadata, a delete button
 * and its tool permissions. The show method takes the full current list: it finds or makes an item
 * per id, fills it, then puts the elements into the list in the order of the servers. Deleting
 * goes out through the hooks, and an item leaves the list only when show is next called without
 * its server.
 */
import type { McpConnectionSummary } from "../../common/mcp-connections";
import type { ProjectSummary } from "../../common/projects";
import type { SecurityPolicyView } from "../../common/security-policy";
import { el } from "../shell/element";
import { createFocusKeeper } from "../shell/keep-focus";
import { setChildren } from "../shell/set-children";
import { button } from "./form-controls";
import { createToolPermissions, type ToolPermissionHooks } from "./tool-permissions";

interface ManualServerHooks extends ToolPermissionHooks {
  onDelete(server: McpConnectionSummary): unknown;
}

/** The servers that were added by hand. */
export function createManualServers(list: HTMLElement, hooks: ManualServerHooks) {
  /** By id. */
  let items = new Map<string, ReturnType<typeof createItem>>();
  const none = el("li", { className: "text-muted" }, "No MCP servers configured.");
  list.tabIndex = -1;
  const keepFocus = createFocusKeeper([list], list);

  function createItem() {
    const line = el("span", { className: "mcp-server-line" });
    const remove = button("Delete", "quiet", () => undefined);
    const tools = createToolPermissions(hooks);
    return {
      element: el("li", {}, el("div", { className: "mcp-server" }, line, remove), tools.element),
      show(
        server: McpConnectionSummary,
        projects: readonly ProjectSummary[],
        policy: SecurityPolicyView | null,
      ) {
        line.textContent = mcpMetadataLine(server, projects);
        remove.ariaLabel = `Delete ${server.name}`;
        // Assigned anew on each show, so it replaces the former handler and deletes by the latest
        // record.
        remove.onclick = () => hooks.onDelete(server);
        tools.element.hidden = server.tools.length === 0;
        tools.show(server, policy);
      },
    };
  }

  return {
    show(
      servers: readonly McpConnectionSummary[],
      projects: readonly ProjectSummary[],
      policy: SecurityPolicyView | null,
    ) {
      // Items are reused by id, so their elements survive a redraw, and ids that are gone are
      // dropped with the old map. Going from a, b to b, c keeps the item of b, makes one for c and
      // lets a go.
      items = new Map(servers.map(({ id }) => [id, items.get(id) ?? createItem()]));
      for (const server of servers) items.get(server.id)?.show(server, projects, policy);
      const elements = [...items.values()].map(({ element }) => element);
      setChildren(list, elements.length > 0 ? elements : [none]);
      keepFocus();
    },
  };
}

function mcpMetadataLine(
  { name, transport, projectId, enabled, tokenName }: McpConnectionSummary,
  projects: readonly ProjectSummary[],
): string {
  const project = projects.find(({ id }) => id === projectId)?.name ?? "project unavailable";
  return [
    name,
    transport,
    project,
    enabled ? "saved enabled" : "saved disabled",
    tokenName ? `token name ${tokenName}` : "no token",
  ].join(" · ");
}
