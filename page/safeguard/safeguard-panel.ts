import { requireElement } from "../shell/page-regions";
import { type FindingOpener, navigateSafeguardFinding } from "./open-finding";
import { mountSafeguardScope } from "./safeguard-report";

/** The notice over the editor and its report, whose findings open in this editor. */
export function mountSafeguardPanel(editor: Omit<FindingOpener, "closeReport">) {
  const dialog = requireElement("dialog#safeguard-report-dialog");
  const problem = requireElement("#safeguard-report-problem");
  const opener: FindingOpener = {
    ...editor,
    // The editor's own line lies behind the report.
    setStatus(text) {
      problem.textContent = text;
      editor.setStatus(text);
    },
    closeReport: () => dialog.close(),
  };
  dialog.addEventListener("close", () => {
    problem.textContent = "";
  });
  return mountSafeguardScope(
    {
      notice: requireElement("#safeguard-notice"),
      message: requireElement("#safeguard-notice-message"),
      view: requireElement("button#safeguard-notice-view"),
      dismiss: requireElement("button#safeguard-notice-dismiss"),
      dialog,
      body: requireElement("#safeguard-report-body"),
    },
    // A finding that can't be opened leaves the report as it is.
    (finding) => {
      problem.textContent = "";
      return navigateSafeguardFinding(finding, opener).catch(() => false);
    },
  );
}
