import type { GitLineTotals, GitStatusEntry } from "../../common/git-status";
import { elements } from "../shell/elements";
import { setText } from "../shell/set-text";

/** How much is changed in the focused project, with the way to the git panel. */
export function mountGitSummary(openSourceControl: () => void) {
  const parts = elements({
    summary: "#files-git-summary",
    disclosure: "button#files-git-disclosure",
    count: "#files-git-count",
    added: "#files-git-added",
    deleted: "#files-git-deleted",
    commit: "button#files-git-commit",
  });
  let collapsed = false;

  function paintCollapsed() {
    parts.disclosure.ariaExpanded = String(!collapsed);
    parts.summary.dataset.collapsed = String(collapsed);
  }

  parts.disclosure.addEventListener("click", () => {
    collapsed = !collapsed;
    paintCollapsed();
  });
  parts.commit.addEventListener("click", openSourceControl);
  paintCollapsed();

  return {
    /** Without entries there is nothing to tell. */
    show(entries: readonly GitStatusEntry[] | null, totals: GitLineTotals | null) {
      parts.summary.hidden = entries === null;
      const files = new Set(entries?.map(({ path }) => path)).size;
      // It still leads to the git panel.
      parts.commit.classList.toggle("quiet", files === 0);
      setText(parts.count, `${files} changed ${files === 1 ? "file" : "files"}`);
      setText(parts.added, `+${totals?.additions ?? "—"}`);
      setText(parts.deleted, `−${totals?.deletions ?? "—"}`);
    },
  };
}
