/*
 * Builds the block that lists one connection's tools, each with a checkbox and a classification
 * select, along with search, filter and reset. The caller passes a connection and a policy to
 * show, which fills the saved connection and the rows that drawing reads. An edit goes from a row
 * item through change, which runs the request inside act, reloads the stored connections once it
 * has succeeded, and then redraws. Controls are painted from the rows, so an edit that was not
 * stored falls back to its old state.
 */
import type {
  McpConnectionSummary,
  McpToolAction,
  McpToolResetPayload,
} from "../../common/mcp-connections";
import type { SecurityPolicyView } from "../../common/security-policy";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { createTimedNotice, type InlineNoticeSpec, setInlineNotice } from "../shell/notices";
import type { OneAtATime } from "../shell/one-at-a-time";
import { setChildren } from "../shell/set-children";
import { mcpErrorNotice } from "./failure-notices";
import { button } from "./form-controls";
import {
  filterMcpToolRows,
  MCP_TOOL_AUTOMATIC_VALUE,
  MCP_TOOL_CHOICES,
  MCP_TOOL_FILTERS,
  MCP_TOOLS_NOTE,
  type McpToolRow,
  mcpResetConfirmation,
  mcpResetOutcomeText,
  mcpResetScope,
  mcpToolCaption,
  mcpToolCountChips,
  mcpToolEffective,
  mcpToolRows,
  mcpToolSelectValue,
} from "./tool-permission-rows";

export interface ToolPermissionHooks {
  act: OneAtATime;
  /** Shows every connection as it is stored now. */
  reload(): Promise<unknown>;
}

type Question = [message: string, acceptLabel: string];
/** Answers what is to be told afterwards. */
type Change = () => Promise<InlineNoticeSpec | undefined>;

/** The tools of one connection: which of them agents are offered, and what kind each one is. */
export function createToolPermissions(
  { act, reload }: ToolPermissionHooks,
  { isEmbedded = false } = {},
) {
  const { mcp } = vantor;
  // Unset until show has run. Drawing, classify and reset read it without a check, so show must
  // come first.
  let saved: McpConnectionSummary;
  let rows: McpToolRow[] = [];
  /** By name. They stay, so that the keyboard stays on them. */
  const items = new Map<string, ReturnType<typeof createToolItem>>();

  const title = el("strong");
  const total = el("span", { className: "text-muted", hidden: !isEmbedded });
  const chips = el("span", { className: "mcp-chips" });
  const search = el("input", {
    type: "search",
    placeholder: "Search tools",
    ariaLabel: "Search tools",
    autocomplete: "off",
    spellcheck: false,
    oninput: drawList,
  });
  const filter = el(
    "select",
    { ariaLabel: "Filter tools", onchange: drawList },
    ...MCP_TOOL_FILTERS.map(([value, label]) => el("option", { value }, label)),
  );
  const resetButton = button("Reset to defaults", "", reset);
  const noticeHost = el("div", { hidden: true });
  // An info spec reports progress and gets no clear callback; any other spec is handed
  // notice.clear.
  const notice = createTimedNotice((spec) => {
    const isProgress = spec?.variant === "info";
    setInlineNotice(noticeHost, spec, isProgress ? undefined : notice.clear);
  });
  const list = el("ul", { className: "mcp-tools" });
  const nothing = el("p", { className: "text-muted" }, "No tools match.");

  const header = el("span", { className: "mcp-tool-head" }, title, total, chips);
  const body = [
    el("p", { className: "text-muted" }, MCP_TOOLS_NOTE),
    el("div", { className: "toolbar mcp-tool-search" }, search, filter, resetButton),
    noticeHost,
    list,
    nothing,
  ];
  const element = isEmbedded
    ? el("div", { className: "mcp-block" }, header)
    : el("details", { className: "mcp-block" }, el("summary", {}, header));
  element.append(...body);

  function show(next: McpConnectionSummary, policy: SecurityPolicyView | null) {
    saved = next;
    rows = mcpToolRows(next.tools, policy);
    const count = `${rows.length} tool${rows.length === 1 ? "" : "s"}`;
    // Embedded, the title stays plain and total carries the count. Otherwise total is hidden and
    // the title holds both: one row gives "Tool permissions · 1 tool".
    title.textContent = isEmbedded ? "Tool permissions" : `Tool permissions · ${count}`;
    total.textContent = count;
    const texts = mcpToolCountChips(rows);
    chips.replaceChildren(...texts.map((text) => el("span", { className: "badge" }, text)));
    draw();
  }

  function draw() {
    // Either part of the scope is enough to enable the button: zero tools with a connection policy
    // can still be reset.
    const { tools, policy } = mcpResetScope(rows, saved.connectionPolicy);
    resetButton.disabled = tools === 0 && !policy;
    resetButton.title = resetButton.disabled
      ? "Nothing to reset: every tool is already decided by Vantor."
      : "Give every tool classification you set, and this connection's approval policy, back to Vantor.";
    drawList();
  }

  function drawList() {
    const shown = filterMcpToolRows(rows, search.value, filter.value);
    const elements = shown.map((row) => {
      // An item is made the first time its tool passes the filter. It stays in the map when
      // filtered out, so clearing the search brings back the same element.
      const item = items.get(row.name) ?? createToolItem(row.name, { setEnabled, classify });
      items.set(row.name, item);
      item.show(row, mcpToolEffective(row, saved.connectionPolicy));
      return item.element;
    });
    setChildren(list, elements);
    nothing.hidden = shown.length > 0;
  }

  // Takes one edit from its question to the redraw. isSaved and outcome sit outside the callback
  // because reload and the final notice wait until act has settled. A declined question or a
  // failed request leaves isSaved false, so reload is skipped and just the redraw follows.
  async function change(request: Change, question?: Question) {
    let isSaved = false;
    let outcome: InlineNoticeSpec | undefined;
    await act(async () => {
      notice.clear();
      if (question && !(await askConfirm(...question))) return;
      try {
        outcome = await request();
        isSaved = true;
      } catch (failure) {
        notice.show(mcpErrorNotice(failure, "tool-permission"));
      }
    });
    // A failed reload is swallowed, because the change itself is stored: its outcome must still be
    // told and the controls still drawn, if from the old rows.
    if (isSaved) await reload().catch(() => undefined);
    if (outcome) notice.show(outcome);
    // Drawn even when nothing came of it: a control shows only what is stored.
    draw();
  }

  // Asks nothing and returns no outcome, so success shows only in the redrawn row.
  function setEnabled(toolName: string, enabled: boolean) {
    return change(async () => {
      await mcp.toolEnabled({ id: saved.id, toolName, enabled });
      return undefined;
    });
  }

  function classify(toolName: string, choice: string) {
    // Read before the question is asked: show may replace saved while the dialog is open, and the
    // request must still go to the connection the user was looking at.
    const { id } = saved;
    // The automatic choice is no action to store. It is sent as a reset of this one tool, which
    // also has its own progress and outcome notices.
    if (choice === MCP_TOOL_AUTOMATIC_VALUE) return change(() => giveBack({ id, toolName }));
    const message = `Classify ${toolName} as Read? It will run without approval, including in Plan and Ask.`;
    return change(
      async () => {
        // The cast relies on MCP_TOOL_CHOICES holding nothing but actions besides the automatic
        // value, which has returned above.
        await mcp.toolOverride({ id, toolName, action: choice as McpToolAction });
        const description = "Restart the active agent session to apply it.";
        return { variant: "success", title: "Tool classification saved", description };
      },
      choice === "mcp.read" ? [message, "Classify as Read"] : undefined,
    );
  }

  function reset() {
    const question = mcpResetConfirmation(mcpResetScope(rows, saved.connectionPolicy));
    return change(() => giveBack({ id: saved.id }), [question, "Reset to defaults"]);
  }

  // Serves both resets: with a toolName it names one tool, without one the whole connection. It
  // runs as the request of change, so the progress notice appears after any question was accepted,
  // and a rejection ends in the catch there.
  async function giveBack(tools: McpToolResetPayload) {
    // The server may take its time to answer.
    notice.show({ variant: "info", title: "Checking this connection again…" });
    return mcpResetOutcomeText((await mcp.toolReset(tools)).recheck);
  }

  return { element, show };
}

interface ToolChanges {
  setEnabled(toolName: string, enabled: boolean): unknown;
  classify(toolName: string, choice: string): unknown;
}

/**
 * The name is fixed in the handlers and labels, so an item can be reused only for the tool of that
 * name. The handlers read the controls when they fire, not when they are made.
 */
function createToolItem(name: string, { setEnabled, classify }: ToolChanges) {
  const enabled = el("input", {
    type: "checkbox",
    ariaLabel: `Enable ${name}`,
    onchange: () => setEnabled(name, enabled.checked),
  });
  const select = el(
    "select",
    {
      ariaLabel: `Classification for ${name}`,
      onchange: () => classify(name, select.value),
    },
    ...MCP_TOOL_CHOICES.map(([value, label]) => el("option", { value }, label)),
  );
  const caption = el("p");
  const effective = el("p");
  const text = el(
    "div",
    { className: "mcp-tool-text" },
    el("div", { className: "truncate", title: name }, name),
    caption,
    effective,
  );
  const element = el("li", {}, enabled, text, select);

  return {
    element,
    // Setting checked and value from code fires no change event, so painting a row sends no
    // request.
    show(row: McpToolRow, effect: string) {
      enabled.checked = row.enabled;
      element.dataset.enabled = String(row.enabled);
      select.value = mcpToolSelectValue(row);
      caption.textContent = mcpToolCaption(row);
      effective.textContent = effect;
    },
  };
}
