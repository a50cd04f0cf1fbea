/*
 * Connects the request channels for MCP connections to the services that do the work. A parser
 * stands before each handler and turns the unknown payload into what the handler takes. Most
 * channels then run one change and answer with fresh summaries; those that change permissions also
 * check the keyring first. Channels with an answer of their own are registered with `handle`
 * directly.
 */
import {
  MCP_AUTHORIZE_CHANNEL,
  MCP_CATALOG_SAVE_CHANNEL,
  MCP_CHECK_CHANNEL,
  MCP_DELETE_CHANNEL,
  MCP_LIST_CHANNEL,
  MCP_POLICY_OVERRIDE_CHANNEL,
  MCP_PROBE_CHANNEL,
  MCP_SAVE_CHANNEL,
  MCP_SCOPES_CHANNEL,
  MCP_TOOL_ENABLED_CHANNEL,
  MCP_TOOL_OVERRIDE_CHANNEL,
  MCP_TOOL_RESET_CHANNEL,
  MCP_VALIDATE_CHANNEL,
} from "../../bridge/channels";
import type { ChannelName } from "../../bridge/contract";
import type { McpRequests } from "../../bridge/contracts/mcp";
import type { McpConnectionSummary } from "../../common/mcp-connections";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";
import {
  parseCatalogSave,
  parseMcpIdentity,
  parseMcpPolicyRequest,
  parseMcpProbe,
  parseMcpScopes,
  parseMcpToolEnabled,
  parseMcpToolOverride,
  parseMcpToolReset,
  parseMcpValidate,
  parseServerSave,
  readMcpPolicy,
} from "./connection-payloads";

/**
 * Maps each channel to its own name if its request returns summaries and to `never` otherwise; the
 * union drops the `never`s. Giving `handleChange` a channel with another answer therefore doesn't
 * compile.
 */
type SummaryChannel = {
  [C in keyof McpRequests]: ReturnType<McpRequests[C]> extends McpConnectionSummary[] ? C : never;
}[keyof McpRequests] &
  ChannelName;

/** Registers every request channel of this subsystem. */
export function registerMcpRequests(services: Services): void {
  const { mcpConnections: connections, mcpTools: tools, mcpAuth: auth } = services;
  const { summarizeMcpConnections: summarize } = services;

  /** Most requests answer every connection as it is afterwards. */
  function handleChange<T>(
    channel: SummaryChannel,
    parse: (payload: unknown) => T,
    run: (value: T) => Promise<unknown>,
  ) {
    // The summary is made after the change has finished. If the change throws, the request fails
    // and no summary is made.
    handle(channel, parse, async (value) => {
      await run(value);
      return summarize();
    });
  }

  /** What a tool may do is only for whoever can open the keyring. */
  function requireUnlocked() {
    if (services.requireKeyring().isUnlocked()) return;
    throw new Error("Unlock the Security vault before changing MCP tool permissions.");
  }
  function handlePermission<T>(
    channel: SummaryChannel,
    parse: (payload: unknown) => T,
    run: (value: T) => Promise<unknown>,
  ) {
    // The keyring is checked on each request, after parsing and before the change, so a locked
    // vault leaves everything as it was.
    handleChange(channel, parse, async (value) => {
      requireUnlocked();
      await run(value);
    });
  }

  handle(MCP_LIST_CHANNEL, ignored, summarize);
  // `saveServer` is passed on without its object, so it must not rely on `this`.
  handleChange(MCP_SAVE_CHANNEL, parseServerSave, connections.saveServer);
  handleChange(MCP_DELETE_CHANNEL, parseMcpIdentity, ({ id }) => connections.remove(id));
  // Members are evaluated in order, so `records` is summarized after the save and already shows
  // it.
  handle(MCP_CATALOG_SAVE_CHANNEL, parseCatalogSave, async (save) => ({
    ...(await connections.saveService(save)),
    records: await summarize(),
  }));

  handleChange(MCP_AUTHORIZE_CHANNEL, parseMcpIdentity, ({ id }) => auth.authorize(id));
  handleChange(MCP_VALIDATE_CHANNEL, parseMcpValidate, ({ id, token }) => auth.validate(id, token));
  handleChange(MCP_CHECK_CHANNEL, parseMcpIdentity, ({ id }) => auth.check(id));
  // Scopes and probe answer with what they found, not with the connections.
  handle(MCP_SCOPES_CHANNEL, parseMcpScopes, ({ endpoint }) => auth.discoverScopes(endpoint));
  handle(MCP_PROBE_CHANNEL, parseMcpProbe, async ({ id }) => ({ status: await auth.probe(id) }));

  handlePermission(MCP_TOOL_OVERRIDE_CHANNEL, parseMcpToolOverride, ({ id, toolName, action }) =>
    tools.classify(id, toolName, action),
  );
  handlePermission(MCP_TOOL_ENABLED_CHANNEL, parseMcpToolEnabled, ({ id, toolName, enabled }) =>
    tools.setEnabled(id, toolName, enabled),
  );
  // The policy is read inside the handler, so the keyring check comes before it.
  handlePermission(MCP_POLICY_OVERRIDE_CHANNEL, parseMcpPolicyRequest, async (request) =>
    connections.setPolicy(request.id, readMcpPolicy(request)),
  );
  // Answers more than the summaries, so it can't use `handlePermission` and must check the keyring
  // itself. The recheck comes before the summary, which then shows the state after both steps.
  handle(MCP_TOOL_RESET_CHANNEL, parseMcpToolReset, async ({ id, toolName }) => {
    requireUnlocked();
    await tools.reset(id, toolName);
    const recheck = await auth.recheck(id);
    return { summaries: await summarize(), recheck };
  });
}
