export type Row = (string | null)[];

const ESCAPES: Record<string, string> = { t: "\t", n: "\n", r: "\r", 0: "\0", "\\": "\\" };

/**
 * The rows that the MySQL client prints in batch mode: a line each, the column names first, fields
 * between tabs. It writes NULL as that word, so a text of these four letters can't be told from it.
 */
export function parseMysqlBatchOutput(output: string): Row[] {
  const isCrLf = /^[^\n]*\r\n/.test(output);
  // Empty lines are rows too: only what follows the last line feed is none.
  const [header, ...lines] = output.split(isCrLf ? "\r\n" : "\n").slice(0, -1);
  const columns = header?.split("\t").length ?? 0;
  return lines.map((line) => {
    const fields = line.split("\t").map(fieldOf);
    while (fields.length < columns) fields.push("");
    return fields;
  });
}

function fieldOf(text: string): string | null {
  if (text === "NULL" || text === "\\N") return null;
  return text.replace(/\\([tnr0\\])/g, (_escaped, letter) => ESCAPES[letter] ?? letter);
}
