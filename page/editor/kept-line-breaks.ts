import { invertedEffects } from "@codemirror/commands";
import {
  type EditorState,
  type Extension,
  type Range,
  RangeSet,
  RangeValue,
  StateEffect,
  StateField,
} from "@codemirror/state";

/**
 * The editor knows one kind of line break. A file with several kinds gets back its own ones: each
 * that is no plain LF is marked at its place and moves with the text. New lines end in LF.
 */
class LineBreak extends RangeValue {
  // Text typed at either end is no part of the break.
  override startSide = 1;
  override endSide = -1;

  constructor(readonly characters: string) {
    super();
  }
}

type LineBreaks = RangeSet<LineBreak>;

const CR_LF = new LineBreak("\r\n");
const CR = new LineBreak("\r");

const putBack = StateEffect.define<readonly Range<LineBreak>[]>({
  map: (breaks, changes) => {
    const moved: Range<LineBreak>[] = [];
    collect(RangeSet.of(breaks).map(changes), 0, changes.newLength, moved);
    return moved;
  },
});

const lineBreaks = StateField.define<LineBreaks>({
  create: () => RangeSet.empty,
  update(breaks, { changes, effects }) {
    let next = breaks;
    changes.iterChangedRanges((filterFrom, filterTo) => {
      const filter = (from: number, to: number) => from < filterFrom || to > filterTo;
      next = next.update({ filter, filterFrom, filterTo });
    });
    next = next.map(changes);
    for (const effect of effects) {
      if (effect.is(putBack)) next = next.update({ add: effect.value });
    }
    return next;
  },
});

/** Undoing the deletion of a line break brings the same one back. */
const remembered = invertedEffects.of(({ changes, startState }) => {
  const deleted: Range<LineBreak>[] = [];
  const breaks = startState.field(lineBreaks);
  changes.iterChangedRanges((from, to) => collect(breaks, from, to, deleted));
  return deleted.length > 0 ? [putBack.of(deleted)] : [];
});

function collect(breaks: LineBreaks, from: number, to: number, found: Range<LineBreak>[]) {
  breaks.between(from, to, (start, end, value) => {
    if (start >= from && end <= to) found.push(value.range(start, end));
  });
}

/** For the state that is made from this text. */
export function keepLineBreaks(text: string): Extension {
  const breaks: Range<LineBreak>[] = [];
  // Here a CR LF counts as two characters, in the state as one.
  let shorterBy = 0;
  for (const { 0: characters, index } of text.matchAll(/\r\n?/g)) {
    const at = index - shorterBy;
    breaks.push((characters === CR.characters ? CR : CR_LF).range(at, at + 1));
    shorterBy += characters.length - 1;
  }
  return [lineBreaks.init(() => RangeSet.of(breaks)), remembered];
}

/** The text with the line breaks that were kept for it. */
export function textWithLineBreaks(state: EditorState): string {
  const pieces: string[] = [];
  let at = 0;
  const addTextUpTo = (end: number) => {
    const text = state.doc.sliceString(at, end);
    // Behind a lone CR the LF of a new line would be read as the second half of that one break.
    if (pieces.at(-1) === CR.characters && text.startsWith("\n")) pieces.push(CR.characters);
    pieces.push(text);
  };
  for (const cursor = state.field(lineBreaks).iter(); cursor.value; cursor.next()) {
    addTextUpTo(cursor.from);
    pieces.push(cursor.value.characters);
    at = cursor.to;
  }
  addTextUpTo(state.doc.length);
  return pieces.join("");
}

/** True also for states that keep none. */
export function hasSameLineBreaks(one: EditorState, other: EditorState): boolean {
  const [own, others] = [one, other].map((state) => state.field(lineBreaks, false));
  return own === others || RangeSet.eq(own ? [own] : [], others ? [others] : []);
}
