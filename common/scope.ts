import type { KnowledgeSummary } from "./knowledge";
import type { ProjectSummary } from "./projects";

/** Workspace folders are the projects; knowledge folders are for reference only. */
export const SCOPE_TABS = ["workspace", "knowledge"] as const;
export type ScopeTab = (typeof SCOPE_TABS)[number];

/** Said when a folder that is to join one scope is in the other. */
export const IN_OTHER_SCOPE: Record<ScopeTab, string> = {
  workspace:
    "This folder is already in Knowledge Scope. Remove it there before adding it to Workspace Scope.",
  knowledge:
    "This folder is already in Workspace Scope. Remove it there before adding it to Knowledge Scope.",
};

export interface ScopeRow {
  /** Names the row in requests; valid for this draft only. */
  token: string;
  name: string;
  primary: boolean;
  missing: boolean;
}

export interface ScopeCandidateView {
  token: string;
  name: string;
  badges: string[];
}

export interface ScopeDiscoveryView {
  /** Null without a discovery folder. */
  rootName: string | null;
  discovered: ScopeCandidateView[];
  recent: ScopeCandidateView[];
}

export interface ScopeDraftView {
  draftId: string;
  workspace: ScopeRow[];
  knowledge: ScopeRow[];
  discovery: Record<ScopeTab, ScopeDiscoveryView>;
  error: string | null;
}

export interface ScopeDraftRequest {
  draftId: string;
}

export interface ScopeTabRequest extends ScopeDraftRequest {
  tab: ScopeTab;
}

export interface ScopeTokenRequest extends ScopeTabRequest {
  token: string;
}

export interface ScopeApplyResult {
  applied: boolean;
  error: string | null;
  /** What the user can mend and apply again; null when it was applied. */
  draft: ScopeDraftView | null;
  projects: ProjectSummary[];
  knowledge: KnowledgeSummary[];
}
