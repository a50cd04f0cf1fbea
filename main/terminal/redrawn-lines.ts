/** Character sets, which `tput sgr0` chooses whenever it resets colours. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const CHARACTER_SET = /\x1b[(-/][0-~]/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const MOVES_BACK = /\x08|\x1b\[\d*[AD]/;
/** Text, sequences with a final letter, titles and other texts for the terminal, and the rest. */
const TOKENS = new RegExp(
  [
    "[^\\x00-\\x1f]+",
    "\\x1b\\[([0-?]*)[ -/]*([@-~])",
    "\\x1b[\\]PX^_][^\\x07\\x1b]*(?:\\x07|\\x1b\\\\)?",
    "\\x1b[^\\x1b]",
    "[^]",
  ].join("|"),
  "g",
);

interface Row {
  /** All that was written while the cursor was here. */
  raw: string;
  /** What was to be seen in the end. */
  shown: string;
  isRedrawn: boolean;
  /** It goes on with the line above, which was too long for the terminal. */
  isContinued: boolean;
}

/**
 * Shells draw a command again and again while it is typed. So its letters stand in the output in
 * pieces, in which nobody finds a password. Here such lines are as they were in the end; all others
 * stay as they came.
 */
export function settleRedrawnLines(output: string, cols: number): string {
  const text = output.replace(CHARACTER_SET, "");
  return MOVES_BACK.test(text) ? settled(text, cols) : text;
}

function settled(text: string, cols: number): string {
  const rows: Row[] = [];
  /** Programs that fill the screen go where they like: what was above them stays untouched. */
  let top = 0;
  let at = 0;
  let column = 0;
  let row = rowAt(0);

  function rowAt(index: number): Row {
    rows[index] ??= { raw: "", shown: "", isRedrawn: false, isContinued: false };
    return rows[index];
  }

  function goTo(index: number) {
    at = index;
    row = rowAt(at);
  }

  function write(characters: string) {
    for (let rest = characters; rest !== ""; ) {
      if (column >= cols) {
        goTo(at + 1);
        row.isContinued = true;
        column = 0;
      }
      const piece = rest.slice(0, cols - column);
      rest = rest.slice(piece.length);
      row.raw += piece;
      const end = column + piece.length;
      if (column === row.shown.length) row.shown += piece;
      else row.shown = row.shown.slice(0, column).padEnd(column) + piece + row.shown.slice(end);
      column = end;
    }
  }

  function move(command: string, given: string) {
    const count = Math.min(Number.parseInt(given, 10) || 1, cols);
    // After the last column the cursor waits there for the next character.
    column = Math.min(column, cols - 1);
    const [before, after] = [row.shown.slice(0, column), row.shown.slice(column)];
    if (command === "A") goTo(Math.max(top, at - count));
    else if (command === "B") goTo(Math.min(rows.length - 1, at + count));
    else if (command === "C") column = Math.min(cols - 1, column + count);
    else if (command === "D") column = Math.max(0, column - count);
    else if (command === "G") column = count - 1;
    else if (command === "P") row.shown = before + after.slice(count);
    else if (command === "@") row.shown = (before + " ".repeat(count) + after).slice(0, cols);
    else if (command === "K" && given === "2") row.shown = "";
    else if ((command === "K" || command === "J") && !Number(given)) row.shown = before;
    else if (/[Hfdr]/.test(command)) top = at;
    if (command === "J" && !Number(given)) rows.length = at + 1;
    if (/[ABDP@]/.test(command)) row.isRedrawn = true;
  }

  for (const [token, given = "", command] of text.matchAll(TOKENS)) {
    if (token === "\n") {
      goTo(at + 1);
      row.isRedrawn ||= row.raw !== "";
    } else if (token >= " ") write(token);
    else {
      row.raw += token;
      if (token === "\r") column = 0;
      else if (token === "\b") move("D", "");
      else if (command && command !== "m") move(command, given);
    }
  }
  return linesOf(rows);
}

function linesOf(rows: readonly Row[]): string {
  const lines: Row[][] = [];
  for (const row of rows) {
    if (row.isContinued) lines.at(-1)?.push(row);
    else lines.push([row]);
  }
  return lines
    .map((line) =>
      line.some(({ isRedrawn }) => isRedrawn)
        ? line
            .map(({ shown }) => shown)
            .join("")
            .trimEnd()
        : line.map(({ raw }) => raw).join(""),
    )
    .join("\n");
}
