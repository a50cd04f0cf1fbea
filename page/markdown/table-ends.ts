const FENCE = /^\s{0,3}(`{3,}|~{3,})/;
const DELIMITER = /^\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?$/;

/**
 * A table goes on until a blank line, and agents often write on right under one. A blank line before
 * the first line without a pipe keeps that line out of the table.
 */
export function endTablesAtPipelessLines(text: string): string {
  if (!text.includes("|")) return text;
  let fence = "";
  let isInTable = false;
  const lines = text.split("\n");
  return lines
    .flatMap((line, index) => {
      const [, run = ""] = FENCE.exec(line) ?? [];
      if (fence !== "") {
        if (run.startsWith(fence)) fence = "";
        return line;
      }
      if (run !== "") {
        fence = run;
        isInTable = false;
        return line;
      }
      if (isInTable) {
        isInTable = line.includes("|");
        return isInTable || line.trim() === "" ? line : ["", line];
      }
      const previous = lines[index - 1] ?? "";
      isInTable = line.includes("|") && previous.includes("|") && DELIMITER.test(line.trim());
      return line;
    })
    .join("\n");
}
