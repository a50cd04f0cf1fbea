import { type Diagnostic, setDiagnostics } from "@codemirror/lint";
import type { EditorState, StateEffect, Text } from "@codemirror/state";
import type { LspDiagnostic } from "../../common/language-diagnostics";
import { fileKey, type ProjectFileRef } from "../../common/projects";

const SEVERITIES: Partial<Record<number, Diagnostic["severity"]>> = {
  1: "error",
  2: "warning",
  4: "hint",
};

/** The marks of a text. The server may have seen an older one, so each is brought within it. */
export function lintMarks(doc: Text, items: readonly LspDiagnostic[]): Diagnostic[] {
  return items.flatMap(({ line, character, endLine, endCharacter, ...item }) => {
    if (line === null) return [];
    const from = offsetWithin(doc, line, character ?? 0);
    const end = endLine === null ? from : offsetWithin(doc, endLine, endCharacter ?? 0);
    // An empty place could not be seen.
    const to = end > from ? end : Math.min(from + 1, doc.lineAt(from).to);
    const source = [item.source, item.code].filter(Boolean).join(" ");
    const severity = SEVERITIES[item.severity ?? 0] ?? "info";
    return [{ from, to, severity, message: item.message, ...(source && { source }) }];
  });
}

function offsetWithin(doc: Text, line: number, character: number): number {
  const { from, to } = doc.line(Math.min(line, doc.lines - 1) + 1);
  return Math.min(from + character, to);
}

/** What language servers said about files, also about those that no tab shows yet. */
export function createLintMarks() {
  const files = new Map<string, readonly LspDiagnostic[]>();

  return {
    keep(file: ProjectFileRef, items: readonly LspDiagnostic[]): void {
      if (items.length > 0) files.set(fileKey(file), items);
      else files.delete(fileKey(file));
    },
    /** Puts the marks of a file in place of those that a state has. */
    effects(state: EditorState, file: ProjectFileRef): readonly StateEffect<unknown>[] {
      const marks = lintMarks(state.doc, files.get(fileKey(file)) ?? []);
      return [setDiagnostics(state, marks).effects ?? []].flat();
    },
  };
}
