import { type Lazy, lazy } from "../../base/lazy";
import type { ReadyServices, Services } from "../services";
import { createGitCommits, type GitCommits } from "./commit";
import { createGitReads, type GitReads } from "./git-reads";
import type { GitChangeInput } from "./guarded-change";
import { createStagedAuthorizations } from "./staged-authorizations";
import { createGitStaging, type GitStaging } from "./staging";

export interface GitServices {
  gitReads: GitReads;
  requireGitStaging: Lazy<GitStaging>;
  requireGitCommits: Lazy<GitCommits>;
}

export function createGitServices(_ready: ReadyServices, later: () => Services): GitServices {
  const loadProjects = () => later().projectRoots.loadProjects();
  const changes: GitChangeInput = {
    loadProjects,
    decision: () => later().requireSecurity().decision("git.commit"),
    safeguardEnabled: async () => (await later().requireSecurity().policy()).safeguard.enabled,
    // One for both: a commit doesn't ask again about what was reviewed while staging.
    authorizations: createStagedAuthorizations(),
  };
  return {
    gitReads: createGitReads({ loadProjects }),
    requireGitStaging: lazy(() => createGitStaging(changes)),
    requireGitCommits: lazy(() => createGitCommits(changes)),
  };
}
