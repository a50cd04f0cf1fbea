/*
 * Lists the stored facts of one connection as terms and values. `show` rebuilds the whole list, so
 * nothing of a connection shown earlier remains.
 */
import type { McpConnectionSummary } from "../../common/mcp-connections";
import { el } from "../shell/element";

/** What is known of a connection, for whoever looks for a fault. */
export function createDiagnostics() {
  const element = el("dl", { className: "mcp-facts" });
  return {
    element,
    show(saved: McpConnectionSummary) {
      const support = saved.providerSupportsExternalMcp
        ? "external MCP supported"
        : "Vantor external MCP not attached";
      const facts = [
        ["Readiness", saved.readinessMessage || "Unknown"],
        ["Authentication", saved.authState],
        ["Last checked", saved.lastCheckedAt ?? "never"],
        ["Discovered tools", String(saved.discoveredToolCount)],
        ["Provider", `${saved.currentProvider ?? "(none)"} — ${support}`],
        ["Agent-visible namespace", saved.agentVisibleName || "(not assigned)"],
        ["Project visibility", saved.projectVisible ? "Visible" : "Hidden"],
        ["Endpoint", saved.url ?? "(none)"],
      ] as const;
      element.replaceChildren(
        ...facts.map(([term, value]) => el("div", {}, el("dt", {}, term), el("dd", {}, value))),
      );
    },
  };
}
