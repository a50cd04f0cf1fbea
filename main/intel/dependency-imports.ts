/*
 * Picks import specifiers out of source text with regular expressions, line by line and without
 * parsing. The file's extension chooses the patterns, and the returned reader tries each of them
 * on each line.
 */
import { extname } from "node:path";
import type { ImportLine } from "../../common/dependencies";

const MAX_LINES = 4000;

/** A line may hold one import of each form. */
const SCRIPT_IMPORTS = [
  /from\s+["']([^"']+)["']/,
  /require\s*\(\s*["']([^"']+)["']\s*\)/,
  /import\s*\(\s*["']([^"']+)["']\s*\)/,
];
const PYTHON_IMPORTS = [/^\s*(?:from\s+([\w.]+)\s+import|import\s+([\w.]+))/];
const CSHARP_IMPORTS = [/^\s*using\s+([\w.]+)\s*;/];

const FORMS = new Map<string, readonly RegExp[]>([
  [".ts", SCRIPT_IMPORTS],
  [".tsx", SCRIPT_IMPORTS],
  [".js", SCRIPT_IMPORTS],
  [".jsx", SCRIPT_IMPORTS],
  [".mjs", SCRIPT_IMPORTS],
  [".cjs", SCRIPT_IMPORTS],
  [".py", PYTHON_IMPORTS],
  [".cs", CSHARP_IMPORTS],
]);

/** Nothing for a file in another language. */
export function importReader(fileName: string): ((text: string) => ImportLine[]) | undefined {
  const forms = FORMS.get(extname(fileName).toLowerCase());
  return forms && ((text) => readImports(text, forms));
}

function readImports(text: string, forms: readonly RegExp[]): ImportLine[] {
  // Lines after the first 4000 are dropped, not joined to the last one.
  return text.split("\n", MAX_LINES).flatMap((line, index) =>
    forms.flatMap((form) => {
      // The Python pattern has two groups of which one is filled, so the first non-empty one is
      // taken.
      const specifier = form.exec(line)?.slice(1).find(Boolean);
      return specifier === undefined ? [] : [{ specifier, line: index + 1 }];
    }),
  );
}
