import type { LspDiagnosticsEvent } from "../../common/language-diagnostics";
import type { LanguageSlotId } from "../../common/language-slots";
import { fileKey, type ProjectFileRef } from "../../common/projects";

export type DiagnosticsStore = ReturnType<typeof createDiagnosticsStore>;

/** What the servers said last about each file. Whatever changes is told; `tell` may be waited for. */
export function createDiagnosticsStore(tell: (event: LspDiagnosticsEvent) => void | Promise<void>) {
  const reports = new Map<string, LspDiagnosticsEvent>();

  function clear(isMeant: (report: LspDiagnosticsEvent) => boolean) {
    for (const [key, report] of reports) {
      if (!isMeant(report)) continue;
      reports.delete(key);
      void tell({ ...report, diagnostics: [], truncated: false });
    }
  }

  return {
    /** An empty report takes back only what the same server has said. */
    report(event: LspDiagnosticsEvent): void | Promise<void> {
      const key = fileKey(event);
      if (event.diagnostics.length > 0) reports.set(key, event);
      else if (reports.get(key)?.slot === event.slot) reports.delete(key);
      else return;
      return tell(event);
    },
    /** For a window that has just opened the file and heard nothing yet. */
    repeat(file: ProjectFileRef): void {
      const report = reports.get(fileKey(file));
      if (report) void tell(report);
    },
    clearSlot: (slot: LanguageSlotId) => clear((report) => report.slot === slot),
    clearFile: (file: ProjectFileRef) => clear((report) => fileKey(report) === fileKey(file)),
    clearOutside: (projectIds: readonly string[]) =>
      clear(({ rootId }) => !projectIds.includes(rootId)),
  };
}
