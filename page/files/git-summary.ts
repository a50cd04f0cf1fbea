import type { GitLineTotals, GitStatusEntry } from "../../common/git-status";

export interface GitSummaryParts {
  summary: HTMLElement;
  disclosure: HTMLButtonElement;
  count: HTMLElement;
  added: HTMLElement;
  deleted: HTMLElement;
  commit: HTMLButtonElement;
}

/** How much is changed in the focused project, with the way to the git panel. */
export function mountGitSummary(parts: GitSummaryParts, openSourceControl: () => void) {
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
      parts.count.textContent = `${files} changed ${files === 1 ? "file" : "files"}`;
      parts.added.textContent = `+${totals?.additions ?? "—"}`;
      parts.deleted.textContent = `−${totals?.deletions ?? "—"}`;
    },
  };
}
