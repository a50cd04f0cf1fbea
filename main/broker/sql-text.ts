/**
 * Reads SQL as MySQL and MariaDB do in their default mode, without knowing the whole language: where
 * strings, quoted names and comments begin and end, and where one statement ends. Whatever the
 * servers could read differently counts as unclear.
 */
interface SqlText {
  /**
   * In capitals, with a blank for each character of strings and comments. Quoted names are in lower
   * case: they are no words of the language, but may call a function.
   */
  code: string;
  statements: number;
  /** The text itself, with blanks in place of the semicolons that end statements. */
  withoutEnds: string;
  isUnclear: boolean;
}

/** Conditional comments are code to some servers. */
const CONDITIONAL = /^\/\*M?!/;
/** Two dashes need something blank behind them, or `1--1` would be cut. */
const LINE_COMMENT = /^(?:#|--(?:[ \t\r\n]|$))/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const CONTROL = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/;

export function readSql(sql: string): SqlText {
  let code = "";
  let statements = 0;
  let withoutEnds = "";
  let copied = 0;
  let isUnclear = CONTROL.test(sql);
  let hasTokens = false;
  let at = 0;

  function skipTo(end: number) {
    code += " ".repeat(end - at);
    at = end;
  }
  function nameTo(end: number) {
    code += sql
      .slice(at, end)
      .toLowerCase()
      .replace(/[^a-z0-9_]/g, " ");
    at = end;
  }
  function endStatement() {
    if (hasTokens) statements += 1;
    hasTokens = false;
  }

  while (at < sql.length) {
    const character = sql.charAt(at);
    // Long enough for the longest mark of a comment.
    const ahead = sql.slice(at, at + 4);
    if (LINE_COMMENT.test(ahead)) {
      skipTo(after(sql, "\n", at));
    } else if (ahead.startsWith("/*")) {
      if (CONDITIONAL.test(ahead)) isUnclear = true;
      skipTo(after(sql, "*/", at + 2));
    } else if (character === "`") {
      nameTo(endOfQuoted(sql, at));
    } else if (character === "'" || character === '"') {
      skipTo(endOfQuoted(sql, at));
    } else if (character === ";") {
      endStatement();
      withoutEnds += `${sql.slice(copied, at)} `;
      copied = at + 1;
      skipTo(copied);
    } else {
      if (character === "\\") isUnclear = true;
      if (character.trim() !== "") hasTokens = true;
      code += character.toUpperCase();
      at += 1;
    }
  }
  endStatement();
  return { code, statements, withoutEnds: withoutEnds + sql.slice(copied), isUnclear };
}

/** Where the text goes on after the next such mark; its end when there is none. */
function after(sql: string, mark: string, from: number): number {
  const found = sql.indexOf(mark, from);
  return found < 0 ? sql.length : found + mark.length;
}

/** A doubled quote ends the text and begins it anew, which comes to the same. */
function endOfQuoted(sql: string, start: number): number {
  const quote = sql.charAt(start);
  for (let at = start + 1; at < sql.length; at += 1) {
    const character = sql.charAt(at);
    if (character === quote) return at + 1;
    if (character === "\\" && quote !== "`") at += 1;
  }
  return sql.length;
}
