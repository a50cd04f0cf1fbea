/*
 * Sorts the catalog's services into fixed categories and puts the connected ones first in each.
 * The records are used only to tell what is connected, and the services themselves come from the
 * catalog. A search helper tells whether a service's name or nickname contains the query.
 */
import type { McpConnectionSummary } from "../../common/mcp-connections";
import { MCP_SERVICES, type McpCatalogService, mcpService } from "../../common/mcp-services";
import { mcpCatalogServiceConnected } from "./connection-status";

interface McpServiceCategory {
  id: string;
  label: string;
  services: McpCatalogService[];
}

/** The last one takes what stands in no other. */
const MCP_SERVICE_CATEGORIES = [
  {
    id: "development",
    label: "Development & Source Control",
    services: ["github", "gitlab", "bitbucket"],
  },
  {
    id: "project",
    label: "Project Management & Knowledge",
    services: ["linear", "atlassian", "notion"],
  },
  { id: "backend", label: "Backend & Monitoring", services: ["supabase", "sentry"] },
  { id: "other", label: "Other Integrations", services: [] as string[] },
];

/** The catalog under its headings, what is connected first. */
export function groupMcpServices(records: readonly McpConnectionSummary[]): McpServiceCategory[] {
  const placed = MCP_SERVICE_CATEGORIES.flatMap(({ services }) => services);
  // A service added to the catalog without a category lands here, so it still gets shown.
  const others = MCP_SERVICES.map(({ id }) => id).filter((id) => !placed.includes(id));
  const isConnected = ({ id }: McpCatalogService) =>
    mcpCatalogServiceConnected(records.find(({ serviceId }) => serviceId === id));

  return MCP_SERVICE_CATEGORIES.map(({ id, label, services }) => {
    const ids = id === "other" ? others : services;
    const found = ids.flatMap((serviceId) => mcpService(serviceId) ?? []);
    // The sort is stable, so services of equal standing keep the order above: with only notion
    // connected, linear, atlassian, notion becomes notion, linear, atlassian. It works on the new
    // array from flatMap and leaves the categories alone.
    const ordered = found.sort((a, b) => Number(isConnected(b)) - Number(isConnected(a)));
    return { id, label, services: ordered };
  }).filter(({ services }) => services.length > 0);
}

export function mcpServiceVisible(query: string, serviceName: string, nickname: string): boolean {
  // A blank query is contained in every text, so it shows all services.
  return `${serviceName} ${nickname}`.toLowerCase().includes(query.trim().toLowerCase());
}
