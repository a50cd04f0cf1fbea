/*
 * Gathers one snapshot from the services and the optional sources, and words its labels. The reads
 * that may take time run together. The provider is asked after them, since the loaded settings
 * decide which one it is. A source that is left out gives way to a fallback, while one that fails
 * makes the whole snapshot fail.
 */
import type { ProviderId } from "../../common/settings";
import type { StatusStripSnapshot } from "../../common/status-strip";
import type { Services } from "../services";

/** What a provider says of its own state. */
interface ProviderView {
  stateLabel: string;
  detail: string;
}

interface BrokerFootprint {
  listening: boolean;
  attachFailed: boolean;
  active: boolean;
}

/** What is left out belongs to a part of Vantor that is not there. */
export interface StatusStripSources {
  broker?(): BrokerFootprint;
  providers?: Partial<Record<ProviderId, () => ProviderView | Promise<ProviderView>>>;
  accountName?(): Promise<string | null>;
  unsaved?(): string;
}

/**
 * Uses the field names of the snapshot, so that one object feeds both label functions and is then
 * spread into the result.
 */
type Granted = Pick<StatusStripSnapshot, "projectRoots" | "knowledgeAccessible">;

const NO_BROKER: BrokerFootprint = { listening: false, attachFailed: false, active: false };
const NO_PROVIDER: ProviderView = { stateLabel: "No agent provider selected", detail: "" };

/** Every window asks for it once a second and after each event of an agent: it must stay cheap. */
export async function buildStatusStripSnapshot(
  services: Services,
  sources: StatusStripSources = {},
): Promise<StatusStripSnapshot> {
  const { projectRoots, knowledgeFolders, requireAgentHost, requireKeyring, settings } = services;
  // A source that is left out gives undefined here, which `Promise.all` passes through like a
  // finished value.
  const [roots, knowledgeAccessible, { defaultProvider }, accountName] = await Promise.all([
    projectRoots.loadProjects(),
    knowledgeFolders.agentVisibleKnowledgePaths(),
    settings.load(),
    sources.accountName?.(),
  ]);
  const granted = { projectRoots: roots.map(({ path }) => path), knowledgeAccessible };
  const broker = sources.broker?.() ?? NO_BROKER;
  // `NO_PROVIDER` covers three cases: nothing selected, no providers given, and none given for the
  // selected one.
  const provider =
    (defaultProvider && (await sources.providers?.[defaultProvider]?.())) || NO_PROVIDER;
  // Read after the last await, so it is no older than the slower answers. Any state but "running"
  // reads as ready.
  const agentState = requireAgentHost().status().state === "running" ? "working" : "ready";
  // A detail goes before the account name, and only one of them is shown. If both are blank, the
  // filter below drops the caption, and no separator is left at the end.
  const caption = provider.detail.trim() || (accountName ?? "").trim();
  return {
    keyringUnlocked: requireKeyring().isUnlocked(),
    brokerListening: broker.listening,
    brokerAttachFailed: broker.attachFailed,
    brokerActive: broker.active,
    runtimeMessage: [agentState, provider.stateLabel.trim(), caption].filter(Boolean).join(" · "),
    unsaved: sources.unsaved?.() ?? "",
    grantLabel: vantorGrantLabel(granted),
    grantTooltip: grantTooltip(granted) || vantorGrantLabel(granted),
    ...granted,
  };
}

function vantorGrantLabel({ projectRoots, knowledgeAccessible }: Granted): string {
  // Project folders hide knowledge folders in the label, whatever their numbers. The tooltip still
  // lists both.
  if (projectRoots.length > 0) return `FILES: ${folders(projectRoots)} · browse / edit`;
  if (knowledgeAccessible.length > 0) return `KNOWLEDGE: ${folders(knowledgeAccessible)} · browse`;
  return "No Vantor folders — agent read-only";
}

function folders({ length }: string[]) {
  return `${length} ${length === 1 ? "folder" : "folders"}`;
}

function grantTooltip({ projectRoots, knowledgeAccessible }: Granted) {
  // An empty section yields no element, so the join adds no stray blank lines. With both empty the
  // tooltip is "", and the caller falls back to the label.
  const section = (title: string, paths: string[]) =>
    paths.length === 0 ? [] : [[title, ...paths.map((path) => `  ${path}`)].join("\n")];
  return [
    ...section("FILES — browse / edit", projectRoots),
    ...section("KNOWLEDGE — agent-accessible", knowledgeAccessible),
  ].join("\n\n");
}
