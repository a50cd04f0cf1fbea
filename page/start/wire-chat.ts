import { mountAgent } from "../chat/agent-panel";
import { createFilePathActions } from "../chat/file-path-actions";
import { createPathNotice } from "../chat/path-notice";
import { mountJobs } from "../jobs/jobs-panel";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The agent column and the list of chats. */
export function wireChat(panels: Panels, workspace: Workspace): void {
  const filePaths = wireFilePaths(panels);
  panels.chat = mountAgent({
    filePaths,
    projectName: (id) => workspace.projectName(id) ?? "Unavailable project",
    showPlanDocument(name, markdown) {
      panels.shell?.showEditor();
      panels.editor?.showReadOnly(name, markdown, "plan");
    },
    onModel: (id) => panels.providers?.storePick("model", id),
    onEffort: (id) => panels.providers?.storePick("effort", id),
    onUnsavedChange: () => panels.crashCopy?.noteChange(),
    onTurnSettled: () => void workspace.refresh(),
    openSettings: (section) => panels.shell?.openSettings(section),
    revealComposer() {
      jobs.showChat();
      if (!jobs.isColumnOpen()) panels.shell?.dispatchCorvendexCommand("toggleAgent");
    },
  });

  const jobs = mountJobs({
    filePaths,
    onOpenMemory: (reference) => panels.shell?.showMemoryObject(reference),
  });
}

/** What can be done with the files that agents name, in the chat and in the list of jobs. */
function wireFilePaths(panels: Panels) {
  return createFilePathActions({
    resolve: (paths, preferRootId) =>
      vantor.files.resolveReported({ paths, ...(preferRootId && { preferRootId }) }),
    async open(rootId, relativePath, name, at) {
      panels.shell?.showEditor();
      const isShown = await panels.editor?.openGrantedFile(rootId, relativePath, name);
      if (isShown && at) panels.editor?.revealPosition(at.line - 1, at.column - 1);
    },
    copyPath: (rootId, relativePath) => vantor.files.copyPath({ rootId, relativePath }),
    copyText: vantor.clipboard.writeText,
    reveal: (rootId, relativePath) => vantor.files.reveal({ rootId, relativePath }),
    notify: createPathNotice(),
    platform: platformKind(navigator.platform),
  });
}

function platformKind(name: string) {
  if (/^mac|iphone|ipad/i.test(name)) return "darwin";
  return /^win/i.test(name) ? "win32" : "linux";
}
