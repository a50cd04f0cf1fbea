/*
 * Checks the texts of the status strip against stubbed services. `snapshot` turns a flat situation
 * into the few service calls that the builder makes and passes the other fields on as sources. The
 * stub is cast to the full type, so if the builder comes to use another service, these tests fail
 * when run and not when compiled.
 */
import { expect, test } from "vitest";
import type { Services } from "../services";
import { buildStatusStripSnapshot, type StatusStripSources } from "./status-strip";

interface Situation extends StatusStripSources {
  projects?: string[];
  knowledge?: string[];
  defaultProvider?: string;
  agent?: "idle" | "running";
}

function snapshot({
  projects = [],
  knowledge = [],
  defaultProvider,
  agent,
  ...sources
}: Situation) {
  const services = {
    projectRoots: { loadProjects: async () => projects.map((path) => ({ path })) },
    knowledgeFolders: { agentVisibleKnowledgePaths: async () => knowledge },
    settings: { load: async () => ({ defaultProvider: defaultProvider ?? null }) },
    // The builder takes this function out of `services` by destructuring, so it has to work
    // without `this`.
    requireAgentHost: () => ({ status: () => ({ state: agent ?? "idle" }) }),
    requireKeyring: () => ({ isUnlocked: () => false }),
  };
  return buildStatusStripSnapshot(services as unknown as Services, sources);
}

test.each<[Situation, string, string]>([
  [{}, "No Vantor folders — agent read-only", "No Vantor folders — agent read-only"],
  [{ projects: ["/a"] }, "FILES: 1 folder · browse / edit", "FILES — browse / edit\n  /a"],
  [
    { projects: ["/a", "/b"], knowledge: ["/k"] },
    "FILES: 2 folders · browse / edit",
    "FILES — browse / edit\n  /a\n  /b\n\nKNOWLEDGE — agent-accessible\n  /k",
  ],
  [
    { knowledge: ["/k", "/l"] },
    "KNOWLEDGE: 2 folders · browse",
    "KNOWLEDGE — agent-accessible\n  /k\n  /l",
  ],
])("names the folders that agents may see: %j", async (situation, grantLabel, grantTooltip) => {
  expect(await snapshot(situation)).toMatchObject({ grantLabel, grantTooltip });
});

/**
 * A detail of mere spaces counts as none, which lets the account name take its place.
 */
const claude = { claude: () => ({ stateLabel: " Connected ", detail: "  " }) };

// The second case selects a provider that has no source, and reads the same as no selection at
// all.
test.each<[Situation, string]>([
  [{}, "ready · No agent provider selected"],
  [{ defaultProvider: "cursor", providers: claude }, "ready · No agent provider selected"],
  [{ agent: "running", defaultProvider: "claude", providers: claude }, "working · Connected"],
  [
    { defaultProvider: "claude", providers: claude, accountName: async () => " Ada " },
    "ready · Connected · Ada",
  ],
])("tells what runs: %j", async (situation, runtimeMessage) => {
  expect(await snapshot(situation)).toMatchObject({ runtimeMessage });
});
