/*
 * Types the channels that list and run a project's tasks, look up symbols in the workspace, and
 * tell what depends on what. Status, rebuild and ingest answer the same workspace view, while a
 * query answers its own result. Ingest takes a document's text along with its place, so the caller
 * supplies the content.
 */
import type {
  DependencyImpact,
  DependencyInventory,
  DependentLine,
} from "../../common/dependencies";
import type { ProjectFileRef } from "../../common/projects";
import type { TaskEvent, TaskListResult } from "../../common/tasks";
import type { SymbolQueryResult, WorkspaceIntelView } from "../../common/workspace-symbols";

/** Tasks, symbols, and what depends on what. */
export interface TaskRequests {
  "vantor:tasks:list": (request: { projectId: string }) => TaskListResult;
  /** Not available when the program that runs the task can't be found. */
  "vantor:tasks:run": (request: { projectId: string; taskId: string }) => { available: boolean };
  "vantor:tasks:cancel": () => void;

  "vantor:language-services:workspace-status": () => WorkspaceIntelView;
  "vantor:language-services:workspace-rebuild": () => WorkspaceIntelView;
  "vantor:language-services:workspace-ingest": (
    document: ProjectFileRef & { text: string },
  ) => WorkspaceIntelView;
  "vantor:language-services:workspace-query": (request: { query: string }) => SymbolQueryResult;

  "vantor:dependencies:inventory": () => DependencyInventory;
  "vantor:dependencies:dependents": (request: { query: string }) => DependentLine[];
  "vantor:dependencies:impact": (request: { relativePath: string }) => DependencyImpact;
}

/**
 * `vantor:tasks:run` answers only whether the task was available, so its outcome can't be read
 * from that answer.
 */
export interface TaskEvents {
  "vantor:tasks:event": TaskEvent;
}
