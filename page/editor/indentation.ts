import { indentLess, indentMore } from "@codemirror/commands";
import { indentUnit } from "@codemirror/language";
import { countColumn, EditorSelection, type StateCommand, type Text } from "@codemirror/state";
import type { KeyBinding } from "@codemirror/view";

const LINES_LOOKED_AT = 1000;
const DEFAULT_UNIT = "  ";

/** One step of indentation for what is typed. */
export const indentUnitOf = (doc: Text): string => ownIndentUnit(doc) ?? DEFAULT_UNIT;

/** As the file has it: a tab, or the step that its lines take most often. None in a flat text. */
export function ownIndentUnit(doc: Text): string | undefined {
  const steps = new Map<string, number>();
  let before = 0;
  for (let number = 1; number <= Math.min(doc.lines, LINES_LOOKED_AT); number += 1) {
    const [, indent = "", letter = ""] = /^(\t+| *)(\S?)/.exec(doc.line(number).text) ?? [];
    // Lines of a comment block stand one space to the right.
    if (letter === "" || letter === "*") continue;
    const step = indent.startsWith("\t") ? "\t" : " ".repeat(Math.max(0, indent.length - before));
    before = indent.startsWith("\t") ? 0 : indent.length;
    if (step === "\t" || (step.length > 1 && step.length <= 8)) {
      steps.set(step, (steps.get(step) ?? 0) + 1);
    }
  }
  const [most] = [...steps].sort(([, one], [, other]) => other - one);
  return most?.[0];
}

/** Fills up to the next step; selected text is moved as a whole. */
const indentAtCaret: StateCommand = ({ state, dispatch }) => {
  if (state.readOnly) return false;
  if (state.selection.ranges.some(({ empty }) => !empty)) return indentMore({ state, dispatch });
  const unit = state.facet(indentUnit);
  const change = state.changeByRange((range) => {
    const line = state.doc.lineAt(range.from);
    const column = countColumn(line.text, state.tabSize, range.from - line.from);
    const insert = unit === "\t" ? unit : " ".repeat(unit.length - (column % unit.length));
    return {
      changes: { from: range.from, insert },
      range: EditorSelection.cursor(range.from + insert.length),
    };
  });
  dispatch(state.update(change, { scrollIntoView: true, userEvent: "input.indent" }));
  return true;
};

/** Escape and then Tab leaves the editor. */
export const tabKey: KeyBinding = { key: "Tab", run: indentAtCaret, shift: indentLess };
