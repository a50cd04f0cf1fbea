import type { McpToolAction } from "../../../common/mcp-connections";
import type { PolicyDecision } from "../../../common/settings";
import type {
  McpToolCatalogEntry,
  McpToolObservation,
  McpToolProvenance,
} from "../connection-record";
import { type McpServerIdentity, mcpToolFingerprint } from "./server-identity";
import { MCP_CLASSIFIER_VERSION, type McpToolAssessment } from "./tool-assessment";

const SEVERITY: Record<McpToolAction, number> = {
  "mcp.read": 0,
  "mcp.write": 1,
  "mcp.unknown": 2,
  "mcp.delete": 3,
};

export function stricterMcpAction(one: McpToolAction, other: McpToolAction): McpToolAction {
  return SEVERITY[other] > SEVERITY[one] ? other : one;
}

/** A tool as a listing has just found it. Without a hash its definition could not be read. */
export interface FreshTool extends Partial<Omit<McpToolAssessment, "action">> {
  action: McpToolAction;
  definitionHash?: string;
  definitionComplete: boolean;
}

type Decision = Pick<McpToolCatalogEntry, "action" | "provenance" | "observed">;

/**
 * What becomes of a tool's automatic classification when it is listed again. It may loosen only
 * while server and definition are trusted and the same; otherwise it can only tighten.
 */
export function decideAutoClassification(
  fresh: FreshTool,
  server: McpServerIdentity,
  saved: Decision | undefined,
): Decision {
  const action = fresh.action === "mcp.read" ? "mcp.unknown" : fresh.action;
  const stricter = saved ? stricterMcpAction(saved.action, action) : action;
  const { definitionHash, definitionComplete: complete, kind, confidence } = fresh;
  const before = saved?.provenance;
  if (definitionHash === undefined) {
    return { action: stricter, ...(before && { provenance: before }) };
  }

  const { identity } = server;
  const fingerprint = mcpToolFingerprint(identity, definitionHash);
  const isSound = server.corpusVerified && complete;
  const decided = (action: McpToolAction, trusted: boolean): Decision => ({
    action,
    provenance: {
      source: "auto",
      classifierVersion: MCP_CLASSIFIER_VERSION,
      identity,
      fingerprint,
      trusted,
      ...(kind && confidence && { kind, confidence }),
    },
    observed: { identity, fingerprint, complete },
  });

  if (!saved) return decided(action, isSound);
  if (before?.source === "user") return decided(saved.action, false);
  const isSame = before?.identity === identity && before.fingerprint === fingerprint;
  if (before && !isSame) return decided(stricter, false);
  const isCurrent = before?.classifierVersion === MCP_CLASSIFIER_VERSION;
  const trusted = isSound && (!isCurrent || before.trusted);
  return decided(trusted ? action : stricter, trusted);
}

/** Binds the user's choice to the definition that the tool had then. */
export function userProvenance(observed: McpToolObservation | undefined): McpToolProvenance {
  return {
    source: "user",
    classifierVersion: MCP_CLASSIFIER_VERSION,
    identity: observed?.identity ?? null,
    fingerprint: observed?.fingerprint ?? null,
    trusted: false,
  };
}

const differ = (one: string | null | undefined, other: string | null | undefined) =>
  Boolean(one && other && one !== other);

/** The user's Read was for another server or another definition. */
export function mcpUserReadIsStale(
  { action, actionOverridden, provenance, observed }: McpToolCatalogEntry,
  liveIdentity: string,
): boolean {
  if (action !== "mcp.read" || !actionOverridden || provenance?.source !== "user") return false;
  const { identity, fingerprint } = provenance;
  return (
    differ(identity, liveIdentity) ||
    differ(identity, observed?.identity) ||
    differ(fingerprint, observed?.fingerprint)
  );
}

/** What automatic Read depends on beside the tool; missing where the settings can't be read. */
export interface McpAutoReadState {
  optIn?: PolicyDecision;
  safeGuardEnabled?: boolean;
}

/** The action that gates a tool now. */
export function effectiveMcpToolAction(
  entry: McpToolCatalogEntry,
  server: McpServerIdentity,
  auto: McpAutoReadState,
): McpToolAction {
  if (entry.action !== "mcp.read") {
    return auto.optIn === "allow" && mayBeReadAutomatically(entry, server, auto)
      ? "mcp.read"
      : entry.action;
  }
  const isUsers = entry.actionOverridden && entry.provenance?.source !== "auto";
  return isUsers && !mcpUserReadIsStale(entry, server.identity) ? "mcp.read" : "mcp.unknown";
}

/** Nothing but the user's consent is missing to make the tool Read. */
export function automaticReadNeedsOnlyOptIn(
  entry: McpToolCatalogEntry,
  server: McpServerIdentity,
  auto: McpAutoReadState,
): boolean {
  return auto.optIn !== "allow" && mayBeReadAutomatically(entry, server, auto);
}

/** Vantor has checked this very definition, on a verified server, and found that it only reads. */
function mayBeReadAutomatically(
  { action, actionOverridden, provenance, observed }: McpToolCatalogEntry,
  { identity, verified, corpusVerified }: McpServerIdentity,
  { safeGuardEnabled }: McpAutoReadState,
): boolean {
  return (
    safeGuardEnabled === true &&
    action === "mcp.unknown" &&
    !actionOverridden &&
    verified &&
    corpusVerified &&
    provenance?.source === "auto" &&
    provenance.trusted &&
    provenance.kind === "read" &&
    provenance.confidence !== "low" &&
    provenance.classifierVersion === MCP_CLASSIFIER_VERSION &&
    provenance.identity === identity &&
    provenance.fingerprint !== null &&
    observed?.complete === true &&
    observed.identity === identity &&
    observed.fingerprint === provenance.fingerprint
  );
}
