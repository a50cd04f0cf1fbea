import { isAbsolute } from "node:path";
import { resolveExecutableName } from "../../../base/executables";
import { isPackaged } from "../../core/build-facts";

const FIXTURE_BEHAVIORS = ["slow", "script", "fail", "lines", "echo"] as const;
type FixtureBehavior = (typeof FIXTURE_BEHAVIORS)[number];

/** A script that takes the place of every agent, for development. */
export interface FixtureLaunch {
  kind: "fixture";
  script: string;
  behavior: FixtureBehavior;
}

export type LaunchChoice =
  | FixtureLaunch
  /** An agent is installed, but that alone does not make it a provider. */
  | { kind: "unwired"; id: string; file: string }
  | { kind: "missing" };

const AGENT_COMMANDS = [
  { id: "codex", name: "codex" },
  { id: "claude-code", name: "claude" },
  { id: "cursor-acp", name: "cursor-agent" },
];

/** The first agent that is installed. The order here comes before that of the search path. */
function discoverProvider(
  searchPath: string,
  pathExt?: string,
): { id: string; file: string } | undefined {
  for (const { id, name } of AGENT_COMMANDS) {
    const file = resolveExecutableName(name, searchPath, { pathExt });
    if (file !== undefined) return { id, file };
  }
  return undefined;
}

export function chooseLaunch(fixture: FixtureLaunch | undefined): LaunchChoice {
  if (fixture) return fixture;
  const { PATH = "", PATHEXT } = process.env;
  const found = discoverProvider(PATH, PATHEXT);
  return found ? { kind: "unwired", ...found } : { kind: "missing" };
}

/** From the environment, and only in a checkout. Read afresh each time. */
export function developmentFixture(): FixtureLaunch | undefined {
  const { VANTOR_PROVIDER_FIXTURE: script = "", VANTOR_PROVIDER_FIXTURE_BEHAVIOR: wanted } =
    process.env;
  if (isPackaged || !isAbsolute(script)) return undefined;
  const behavior = FIXTURE_BEHAVIORS.find((each) => each === wanted) ?? "lines";
  return { kind: "fixture", script, behavior };
}
