import { elements } from "../shell/elements";
import { type FindingOpener, navigateSafeguardFinding } from "./open-finding";
import { mountSafeguardScope } from "./safeguard-report";

/** The notice over the editor and its report, whose findings open in this editor. */
export function mountSafeguardPanel(editor: Omit<FindingOpener, "closeReport">) {
  const { dialog, problem } = elements({
    dialog: "dialog#safeguard-report-dialog",
    problem: "#safeguard-report-problem",
  });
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
  return mountSafeguardScope((finding) => {
    problem.textContent = "";
    // A finding that can't be opened leaves the report as it is.
    return navigateSafeguardFinding(finding, opener).catch(() => false);
  });
}
