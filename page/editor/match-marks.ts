import { getSearchQuery } from "@codemirror/search";
import { type Extension, RangeSetBuilder } from "@codemirror/state";
import { Decoration, type DecorationSet, type EditorView, ViewPlugin } from "@codemirror/view";

/** Matches may begin or end just outside of what is seen. */
const MARGIN = 250;

const match = Decoration.mark({ class: "cm-searchMatch" });
const selectedMatch = Decoration.mark({ class: "cm-searchMatch cm-searchMatch-selected" });

/** Marks what the find bar looks for. `isShown` is asked whenever the view changes. */
export function matchMarks(isShown: () => boolean): Extension {
  const marksIn = (view: EditorView) => (isShown() ? matchesIn(view) : Decoration.none);
  return ViewPlugin.define(
    (view) => {
      const plugin = {
        marks: marksIn(view),
        update() {
          plugin.marks = marksIn(view);
        },
      };
      return plugin;
    },
    { decorations: ({ marks }) => marks },
  );
}

function matchesIn({ state, visibleRanges }: EditorView): DecorationSet {
  const query = getSearchQuery(state);
  // A text that can't be searched has no query, and gives its selection for one.
  if (state.readOnly || !query.valid) return Decoration.none;
  const { main } = state.selection;
  const marks = new RangeSetBuilder<Decoration>();
  let marked = 0;
  for (const range of visibleRanges) {
    const from = Math.max(marked, range.from - MARGIN);
    const to = Math.min(state.doc.length, range.to + MARGIN);
    const cursor = query.getCursor(state, from, to);
    for (let next = cursor.next(); !next.done; next = cursor.next()) {
      const { from: start, to: end } = next.value;
      if (start === end) continue;
      marks.add(start, end, main.from === start && main.to === end ? selectedMatch : match);
      marked = end;
    }
  }
  return marks.finish();
}
