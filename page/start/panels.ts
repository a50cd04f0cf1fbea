import type { ProjectSummary } from "../../common/projects";
import type { AgentPanel } from "../chat/agent-panel";
import type { Editor } from "../editor/mount-editor";
import type { mountEstatePage } from "../estate/estate-page";
import type { mountFiles } from "../files/files-panel";
import type { mountKnowledge } from "../knowledge/knowledge-pane";
import type { MemoryPage } from "../memory/memory-page";
import type { mountSafeguardPanel } from "../safeguard/safeguard-panel";
import type { mountManageScope } from "../scope/manage-scope";
import type { mountSecurityPanels } from "../security/security-panels";
import type { mountStatusStrip } from "../security/status-strip";
import type { Shell } from "../shell/frame/shell";

interface Refreshing {
  refresh(): unknown;
}

/**
 * What the panels offer each other. A panel joins by putting here what its mount returns; until
 * then everybody passes it over (`panels.chat?.refreshWorkspace()`), so that the order of mounting
 * never matters to a hook, and a panel that does not exist is simply not there.
 */
export interface Panels {
  editor?: Editor;
  files?: ReturnType<typeof mountFiles>;
  knowledge?: ReturnType<typeof mountKnowledge>;
  manageScope?: ReturnType<typeof mountManageScope>;
  estate?: ReturnType<typeof mountEstatePage>;
  security?: ReturnType<typeof mountSecurityPanels>;
  safeguard?: ReturnType<typeof mountSafeguardPanel>;
  shell?: Shell;
  statusStrip?: ReturnType<typeof mountStatusStrip>;
  chat?: AgentPanel;
  outline?: { show(relativePath?: string, text?: string): void };
  git?: Refreshing & {
    unsentCommit(): Record<string, string>;
    bringBackCommit(texts: Readonly<Record<string, string>>): void;
    setProject(): void;
    setProjects(projects: readonly ProjectSummary[], focusedProjectId: string | null): void;
    focusFolder(relativePath: string, directory: boolean): void;
  };
  tasks?: Refreshing & { isTaskRunning(): boolean; openPicker(): unknown };
  mcp?: { refreshProjects(): unknown };
  languageServices?: Refreshing;
  workspaceIntel?: Refreshing;
  providers?: Refreshing & {
    loadPath(): unknown;
    storePick(kind: "model" | "effort", id: string): unknown;
  };
  augmentations?: Refreshing;
  account?: Refreshing;
  memorySettings?: Refreshing;
  memoryPage?: MemoryPage;
  memoryChrome?: Refreshing & { suspend(): void };
  /** There when all that a crash may have taken away is back. */
  crashCopy?: { noteChange(): void };
}
