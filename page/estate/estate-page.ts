/*
 * Shows the projects as a table, painted from the last snapshot the main process gave. A refresh
 * asks for a new snapshot, turns its text into rows and paints them; changing the filter or the
 * active project repaints the rows already held without asking again. Mounting reads no snapshot
 * by itself, so the caller has to call `refresh` for the first one.
 */
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";
import { createLatestRequest } from "../shell/latest-request";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { EMPTY_ESTATE, type EstateRow, needsAttention, readEstate } from "./estate-view";

interface EstateHooks {
  activeProjectId(): string | null;
  onActivate(projectId: string): void;
}

/**
 * `projectRow` labels its cells by position in this list, so both must keep the same order.
 */
const COLUMNS = ["Project", "Git", "Build", "Memory", "Environment", "Attention"];
const FILTERS = [
  ["all", "All"],
  ["needsAttention", "Needs Attention"],
] as const;

/** All projects at a glance: what state each is in, and which needs attention. */
export function mountEstatePage(hooks: EstateHooks) {
  requireRegion(SINGLE_REGIONS.estate);
  const parts = elements({
    count: "#estate-count",
    status: "#estate-status",
    updated: "#estate-updated",
    filter: "select#estate-filter",
    cancel: "button#estate-cancel",
    refresh: "button#estate-refresh",
    empty: "#estate-empty",
    table: "#estate-table",
    notice: "#estate-notice",
  });
  const { count, status, updated, filter, empty, table, notice } = parts;
  let estate = EMPTY_ESTATE;
  let activeId = hooks.activeProjectId();
  const latest = createLatestRequest();
  const keepFocus = createFocusKeeper([parts.refresh], parts.refresh);

  filter.replaceChildren(...FILTERS.map(([value, label]) => el("option", { value }, label)));
  filter.addEventListener("change", paint);
  parts.refresh.addEventListener("click", async () => {
    await refresh();
    // The button was disabled while the request ran, which can cost it the keyboard.
    keepFocus();
  });
  parts.cancel.addEventListener("click", () => {
    vantor.estate.cancel().catch(() => undefined);
  });

  async function refresh() {
    showBusy(true);
    notice.textContent = "";
    // A failed request counts as an empty text, from which `readEstate` makes an estate without
    // rows, so the waiting ends then too.
    const snapshot = vantor.estate.refresh().catch(() => "");
    // Of several, the newest ends the waiting.
    await latest(snapshot, (text) => {
      showBusy(false);
      estate = readEstate(text);
      paint();
    });
  }

  function showBusy(isBusy: boolean) {
    status.textContent = isBusy ? "Refreshing…" : "";
    status.hidden = !isBusy;
    parts.cancel.hidden = !isBusy;
    parts.refresh.disabled = isBusy;
  }

  function paint() {
    const { rows } = estate;
    // The filter narrows only the table; the count stays that of all projects. With three projects
    // of which none needs attention, the page says "3 Projects" above a bare heading and the note.
    const shown = filter.value === "needsAttention" ? rows.filter(needsAttention) : rows;
    count.textContent = rows.length === 1 ? "1 Project" : `${rows.length} Projects`;
    // An estate without a time passes its empty string on, which leaves the line blank.
    updated.textContent = estate.updated && `Updated ${estate.updated}`;
    empty.hidden = shown.length > 0;
    empty.textContent =
      rows.length === 0 ? "No projects in this workspace." : "No projects need attention.";
    table.replaceChildren(heading(), ...shown.map(projectRow));
  }

  function heading() {
    const titles = COLUMNS.map((title) => el("span", {}, title));
    return el("div", { className: "estate-row estate-heading" }, ...titles);
  }

  function projectRow(row: EstateRow) {
    const { projectId, git, build, memory, environment, attention, attentionDetail } = row;
    const cells = [git, build, memory, environment].map((text) => el("span", {}, text));
    const alert = el("span", { className: "estate-attention", title: attentionDetail }, attention);
    const button = el(
      "button",
      { type: "button", className: "estate-row", onclick: () => hooks.onActivate(projectId) },
      el(
        "span",
        { className: "estate-project" },
        el("strong", {}, row.displayName),
        el("small", {}, detailOf(row)),
      ),
      ...cells,
      alert,
    );
    // Where the columns don't fit side by side, each value names its own.
    for (const [index, cell] of [...cells, alert].entries()) {
      // The project's own cell is not among these, hence the + 1: index 0 is `git` and gets "Git",
      // index 4 is the alert and gets "Attention".
      cell.dataset.column = COLUMNS[index + 1];
    }
    button.classList.toggle("needs-attention", needsAttention(row));
    if (projectId === activeId) button.ariaCurrent = "true";
    return button;
  }

  return {
    refresh,
    // The active project is marked while painting, so the rows are made anew from the snapshot at
    // hand.
    bindActiveProject(projectId: string | null) {
      activeId = projectId;
      paint();
    },
  };
}

/**
 * Empty parts are dropped before joining, so no separator stands alone: without an archetype or a
 * time, "Not checked" is all that remains.
 */
function detailOf({ archetype, maintenance, maintenanceObservedAt }: EstateRow) {
  return [archetype, maintenance, maintenanceObservedAt].filter(Boolean).join(" · ");
}
