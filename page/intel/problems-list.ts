/*
 * Merges the problems that language servers report by file with those of a task into one sorted
 * list of buttons. A server event replaces the rows of its file, asks for a paint in the next
 * frame and goes on to the editor at once; task rows are replaced together and painted
 * immediately. paint first drops the rows of projects that are no longer known, then sorts, and
 * reuses the elements of rows that have not changed. A click checks project and path before the
 * place is opened.
 */
import type { LspDiagnosticsEvent } from "../../common/language-diagnostics";
import type { LspStatusEvent } from "../../common/language-services";
import type { TaskDiagnostic } from "../../common/tasks";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createErrorLine } from "../shell/error-line";
import { settingsError } from "../shell/error-texts";
import { icon } from "../shell/icons";
import { setChildren } from "../shell/set-children";
import {
  isProblemPath,
  type ProblemRow,
  problemCoordinates,
  problemSourceLabel,
  problemSummary,
  severityOf,
  sortProblemRows,
} from "./problem-rows";

interface ProblemsHooks {
  /**
   * Asked when problems are stored, painted and opened, since a project can go in between.
   */
  projectKnown(projectId: string): boolean;
  projectName(projectId: string): string;
  /** The place counts from 0. */
  openDiagnostic(
    projectId: string,
    relativePath: string,
    line: number | null,
    character: number | null,
  ): unknown;
  /** For the marks in the text. */
  onEditorDiagnostics(event: LspDiagnosticsEvent): void;
}

/** What language servers and the last task have to say about the projects' files. */
export function mountProblems(hooks: ProblemsHooks) {
  const parts = elements({
    list: "ul#lsp-problems",
    empty: "#problems-empty",
    note: "#problems-note",
    serverStatus: "#lsp-status",
    error: "#lsp-error",
  });
  const attempt = createErrorLine(parts.error);
  /** What the servers say, by file. */
  const fromServers = new Map<string, ProblemRow[]>();
  let fromTask: readonly ProblemRow[] = [];
  /** By what they show: a row that stays keeps its element, and so the keyboard. */
  let drawn = new Map<string, HTMLElement>();
  let isAsked = false;

  /** Servers tell of many files at once. */
  function refresh() {
    if (isAsked) return;
    // One frame serves all the calls that come before it runs; a call after that asks for a new
    // one.
    isAsked = true;
    requestAnimationFrame(() => {
      isAsked = false;
      paint();
    });
  }

  function paint() {
    const isKnown = ({ projectId }: ProblemRow) => hooks.projectKnown(projectId);
    // A Map may lose entries while it is walked. The rows of one entry share a project, so they
    // stay or go together.
    for (const [file, rows] of fromServers) if (!rows.every(isKnown)) fromServers.delete(file);
    fromTask = fromTask.filter(isKnown);
    const rows = sortProblemRows([...fromServers.values(), fromTask].flat(), hooks.projectName);
    const next = new Map<string, HTMLElement>();
    for (const row of rows) {
      // Holds the whole row and the project's name, so a renamed project gets new elements. A kept
      // element still opens the row it was made from, which has the same content.
      let key = JSON.stringify([hooks.projectName(row.projectId), row]);
      // Equal rows need keys of their own, or one element would stand for several: the second gets
      // one plus sign, the third two.
      while (next.has(key)) key += "+";
      next.set(key, drawn.get(key) ?? problemRow(row));
    }
    drawn = next;
    setChildren(parts.list, [...drawn.values()]);
    parts.empty.hidden = rows.length > 0;
    parts.note.hidden = rows.length === 0;
    parts.note.textContent = problemSummary(rows);
  }

  function problemRow(row: ProblemRow): HTMLElement {
    const { label, glyph } = severityOf(row);
    const message = showDirectionControls(row.item.message);
    const path = showDirectionControls(row.relativePath);
    const project = hooks.projectName(row.projectId);
    const at = problemCoordinates(row) && `:${problemCoordinates(row)}`;
    const source = showDirectionControls(problemSourceLabel(row));
    const mark = el("span", { className: "problem-mark" }, glyph || icon("close"));
    mark.dataset.severity = label.toLowerCase();
    const button = el(
      "button",
      {
        type: "button",
        className: "problem",
        onclick: () => openProblem(row),
        title: `${label}: ${message}\n${project} · ${path}${at} · ${source}`,
        ariaLabel: `${label}: ${message}. ${project}, ${path}${at}, ${source}`,
      },
      mark,
      el(
        "span",
        { className: "problem-body" },
        el("span", { className: "problem-message truncate" }, message),
        el(
          "span",
          { className: "problem-place" },
          el("span", { className: "truncate cut-start" }, el("bdi", { dir: "ltr" }, path)),
          el("span", {}, at),
          el("span", { className: "truncate" }, `\u00a0· ${source}`),
        ),
      ),
    );
    return el("li", {}, button);
  }

  const openProblem = ({ projectId, relativePath, item }: ProblemRow) =>
    attempt(async () => {
      // The path comes from a server or a task and might lead out of the project, and the project
      // may have gone since the row was drawn.
      if (!hooks.projectKnown(projectId) || !isProblemPath(relativePath)) {
        parts.error.textContent = "This file is not available.";
        return;
      }
      await hooks.openDiagnostic(projectId, relativePath, item.line, item.character);
    });

  function storeDiagnostics(event: LspDiagnosticsEvent) {
    const { rootId: projectId, relativePath } = event;
    const diagnostics = hooks.projectKnown(projectId) ? event.diagnostics : [];
    const file = `${projectId}\n${relativePath}`;
    // An empty list means that the file has no problems left. The list of an unknown project was
    // emptied above, so its entry goes too.
    if (diagnostics.length === 0) fromServers.delete(file);
    else {
      const rows = diagnostics.map((item) => ({
        projectId,
        relativePath,
        origin: "lsp" as const,
        item,
      }));
      fromServers.set(file, rows);
    }
    refresh();
    hooks.onEditorDiagnostics({ ...event, diagnostics });
  }

  function showServerStatus({ state, message = "" }: LspStatusEvent) {
    parts.serverStatus.textContent =
      state === "error"
        ? settingsError(message, "Language server failed")
        : `Language server ${state}`;
  }

  vantor.lsp.onDiagnostics(storeDiagnostics);
  vantor.lsp.onStatus(showServerStatus);
  paint();

  return {
    /** Forgets what is about projects that are gone. */
    refresh,
    setTaskDiagnostics(diagnostics: readonly TaskDiagnostic[]) {
      // Replaces all earlier task rows and leaves those of the servers. Project and path move to
      // the row, and what remains becomes its item.
      fromTask = diagnostics.map(({ projectId, relativePath, ...item }) => ({
        projectId,
        relativePath,
        origin: "task",
        item,
      }));
      // At once: an empty list could not take the keyboard from the panel of the tasks.
      paint();
    },
  };
}
