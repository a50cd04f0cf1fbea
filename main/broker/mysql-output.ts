export type Row = (string | null)[];

const ESCAPES: Record<string, string> = { t: "\t", n: "\n", r: "\r", 0: "\0", "\\": "\\" };

/**
 * The rows that the MySQL client prints in batch mode without column names: a line each, with tabs
 * between the fields. It writes NULL as that word, so a text of these four letters looks the same.
 */
export function parseMysqlBatchOutput(output: string, lineEnd = "\n"): Row[] {
  // Empty lines are rows too: only what follows the last line end is none.
  const lines = output.split(lineEnd).slice(0, -1);
  return lines.map((line) => line.split("\t").map(fieldOf));
}

function fieldOf(text: string): string | null {
  if (text === "NULL" || text === "\\N") return null;
  return text.replace(/\\([tnr0\\])/g, (_escaped, letter) => ESCAPES[letter] ?? letter);
}
