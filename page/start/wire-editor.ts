import type { OpenedDocument } from "../../common/documents";
import type { FilesystemChangePayload } from "../../common/filesystem-events";
import type { ShellEditor } from "../shell/shell-commands";
import type { EditorPreferenceCommit } from "./editor-preferences";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** What other panels ask of the editor. */
export interface PageEditor extends ShellEditor {
  applyEditorSettings(change: Parameters<EditorPreferenceCommit>[0]): void;
  applyFilesystemSync(change: FilesystemChangePayload): void;
  /** The text of the active document. */
  activeText(): string | undefined;
  openGrantedFile(rootId: string, relativePath: string, name: string): Promise<unknown>;
  openReadOnlyDocument(
    rootId: string,
    relativePath: string,
    name: string,
    document: OpenedDocument,
  ): Promise<unknown>;
  hasOpenDocument(rootId: string, relativePath: string): boolean;
  refreshReadOnlyDocument(
    rootId: string,
    relativePath: string,
    document: OpenedDocument | undefined,
  ): unknown;
  /** Both count from 0. */
  revealPosition(line: number, column: number): void;
  setBrokerLocked(locked: boolean): void;
  /** Names of projects, or whether there is one, may have changed. */
  setWorkspace(): void;
}

/**
 * The editor joins here: `panels.editor = mountEditor(…)`, with `workspace` behind its hooks
 * (`showDocument`, `noteEdit`, `scheduleGitRefresh`, `projectName`) and `commitPreference` for what
 * the user switches in it.
 */
export function wireEditor(
  _panels: Panels,
  _workspace: Workspace,
  _commitPreference: EditorPreferenceCommit,
): void {}
