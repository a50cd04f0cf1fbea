/*
 * Shows the resolved Global Policy as a plain list, and beside it lets the user set an approval
 * mode per kind of tool for one connection. The second block remembers in `saved` which connection
 * its selects were last filled from. `show` uses it to spare unsaved choices, and saving uses it
 * to tell what the user changed from what another window stored. After a successful save the block
 * calls `reload` to have the stored state shown again.
 */
import {
  MCP_APPROVAL_MODES,
  type McpApprovalMode,
  type McpConnectionPolicy,
  type McpConnectionSummary,
} from "../../common/mcp-connections";
import { resolvedMcpPolicyRows } from "../../common/mcp-policy-rows";
import type { SecurityPolicyView } from "../../common/security-policy";
import { el } from "../shell/element";
import type { CardActions } from "./card-actions";
import type { CardFeedback } from "./card-feedback";
import { MCP_TOOL_LOCKED_MESSAGE, mcpErrorNotice } from "./failure-notices";
import { button } from "./form-controls";

/**
 * Looked up with each entry of `MCP_APPROVAL_MODES`, so a mode added there needs a label here.
 */
const MODE_LABELS = { inherit: "Inherit Global Policy", ask: "Ask", block: "Block" };
/**
 * `as const` keeps the kinds as literal types, which lets them index `connectionPolicy` without a
 * cast.
 */
const FIELDS = [
  ["read", "Read"],
  ["write", "Write"],
  ["delete", "Delete"],
  ["unknown", "Unknown"],
] as const;

/** What the Global Policy says about calls of outside tools. */
export function createPolicyBlock() {
  const list = el("ul", { className: "mcp-policy-rows" });
  const element = el(
    "div",
    { className: "mcp-block" },
    el("strong", {}, "Global MCP policy (resolved)"),
    list,
    el(
      "p",
      { className: "text-muted" },
      "Visibility and OAuth scopes do not approve MCP tool calls. mcp.external must resolve Allow or Ask before the next agent turn can attach this connection.",
    ),
  );
  return {
    element,
    show(policy: SecurityPolicyView | null) {
      const lines = resolvedMcpPolicyRows(policy).map(({ actionId, decision, source }) =>
        el("li", {}, `${actionId}: ${decision} · ${source}`),
      );
      // Replaces the old rows, so that showing a policy again doesn't pile them up.
      list.replaceChildren(...lines);
    },
  };
}

/** How much stricter than the Global Policy one connection is. */
export function createConnectionPolicyBlock(
  actions: CardActions,
  feedback: CardFeedback,
  reload: () => Promise<unknown>,
) {
  // Besides the id to save under, this is the yardstick for changes: a select that differs from
  // its policy was changed by the user.
  let saved: McpConnectionSummary | undefined;
  const selects = FIELDS.map(([kind, label]) => {
    const options = MCP_APPROVAL_MODES.map((mode) =>
      el("option", { value: mode }, MODE_LABELS[mode]),
    );
    const select = el("select", { ariaLabel: label }, ...options);
    const row = el("label", { className: "mcp-field" }, el("span", {}, label), select);
    return { kind, select, row };
  });

  /** Another window may have made stricter what the user left alone in this one. */
  async function chosenPolicy(shown: McpConnectionSummary) {
    // If the connection is no longer in the list, the version shown here stands in for the stored
    // one.
    const stored = (await vantor.mcp.list()).find(({ id }) => id === shown.id) ?? shown;
    const chosen = selects.map(({ kind, select }) => {
      // Say read was shown as "inherit", another window has stored "block" for it, and the user
      // here set only write to "ask". Read is then unchanged and goes out as "block", while write
      // goes out as "ask".
      const isChanged = select.value !== shown.connectionPolicy[kind];
      return [kind, isChanged ? (select.value as McpApprovalMode) : stored.connectionPolicy[kind]];
    });
    return Object.fromEntries(chosen) as McpConnectionPolicy;
  }

  const save = () =>
    actions.run(async () => {
      if (!saved) return;
      feedback.progress("Saving connection policy…");
      // Covers only fetching the list and sending the policy. A failing reload below is left to
      // `actions.run`, since by then the policy is stored.
      try {
        await vantor.mcp.updatePolicy({ id: saved.id, policy: await chosenPolicy(saved) });
      } catch (failure) {
        // The title of this notice speaks of a tool permission, so only its description is used,
        // and only if it is the message about the locked vault. The comparison is by exact text,
        // hence the shared constant.
        const { description } = mcpErrorNotice(failure, "tool-permission");
        feedback.show(
          description === MCP_TOOL_LOCKED_MESSAGE
            ? { variant: "error", title: "Connection policy not saved", description }
            : { variant: "error", title: "Could not save the connection policy." },
        );
        // Skips the reload and the word of success; the selects keep what the user chose.
        return;
      }
      await reload();
      feedback.success("Connection policy saved.");
    });

  return {
    element: el(
      "div",
      { className: "mcp-block" },
      el("strong", {}, "Connection policy overrides"),
      el(
        "p",
        { className: "text-muted" },
        "Inherit Global Policy follows the resolved MCP rule. Ask and Block can tighten it, but cannot weaken Global Policy.",
      ),
      el("div", { className: "mcp-overrides" }, ...selects.map(({ row }) => row)),
      el("div", { className: "toolbar" }, button("Save connection policy", "", save)),
    ),

    /** A choice that isn't saved yet stays. */
    show(next: McpConnectionSummary) {
      for (const { kind, select } of selects) {
        // A select is refilled when another connection is shown or when it still holds the value
        // shown last. With "inherit" shown and "ask" chosen, it stays at "ask" whatever `next`
        // says.
        const isUnchanged = saved?.id !== next.id || select.value === saved.connectionPolicy[kind];
        if (isUnchanged) select.value = next.connectionPolicy[kind];
      }
      // Set last, because the loop compares with the former connection.
      saved = next;
    },
  };
}
