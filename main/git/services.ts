import { createLimitedQueue } from "../../base/serial-queue";
import { type Lazy, lazy } from "../../common/lazy";
import type { ReadyServices, Services } from "../services";
import { executeGitTool, type GitAgentToolResult } from "./agent-tools";
import { createGitCommits, type GitCommits } from "./commit";
import { createGitReads, type GitReads } from "./git-reads";
import type { GitChangeInput } from "./guarded-change";
import { createStagedAuthorizations } from "./staged-authorizations";
import { createGitStaging, type GitStaging } from "./staging";
import { trackedFiles } from "./tracked-files";

export interface GitServices {
  gitReads: GitReads;
  requireGitStaging: Lazy<GitStaging>;
  requireGitCommits: Lazy<GitCommits>;
  /** The agents' read-only tools. The roots are those that the turn may read. */
  agentGitTool(name: string, args: unknown, roots: readonly string[]): Promise<GitAgentToolResult>;
  /** The files below a real folder that git tracks. Fails when nobody knows. */
  trackedFiles(folder: string): Promise<ReadonlySet<string>>;
}

export function createGitServices(
  { toolSlots }: ReadyServices,
  later: () => Services,
): GitServices {
  const loadProjects = () => later().projectRoots.loadProjects();
  const changes: GitChangeInput = {
    loadProjects,
    decision: () => later().requireSecurity().decision("git.commit"),
    safeguardEnabled: async () => (await later().requireSecurity().policy()).safeguard.enabled,
    // One for both: a commit doesn't ask again about what was reviewed while staging.
    authorizations: createStagedAuthorizations(),
  };
  // An agent can ask a hundred things at once, and nothing else happens while a program is started.
  const inspections = createLimitedQueue(4);

  async function authorize() {
    const security = later().requireSecurity();
    const [decision, safeguardPatterns] = await Promise.all([
      security.decision("filesystem.read"),
      security.protectedPatterns(),
    ]);
    // Where the policy says "ask", the user was asked for the folders that the turn may read.
    return { allowed: decision !== "block", safeguardPatterns };
  }

  return {
    gitReads: createGitReads({ loadProjects }),
    requireGitStaging: lazy(() => createGitStaging(changes)),
    requireGitCommits: lazy(() => createGitCommits(changes)),
    trackedFiles: (folder) =>
      toolSlots.hold("tracked files", (signal) => trackedFiles(folder, signal)),
    agentGitTool: (name, args, roots) =>
      toolSlots.hold("git for agents", (signal) =>
        inspections(() =>
          executeGitTool(name, args, roots, {
            authorize,
            signal,
            audit: (event) => console.info(`[git-inspect] ${JSON.stringify(event)}`),
          }),
        ),
      ),
  };
}
