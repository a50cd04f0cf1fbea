import { readFileSync } from "node:fs";
import { SourceMap } from "node:module";
import { fileURLToPath } from "node:url";

const PLACE = /(file:\/\/\S+):(\d+):(\d+)/;

/**
 * From here on the stacks of errors name the lines of the sources, not those of the build. Node can do
 * so itself, but reads every map at each start; here one is read when the first stack needs it.
 */
export function nameSourceLines(): void {
  const maps = new Map<string, SourceMap | undefined>();

  function sourceOf(place: string, program: string, line: string, column: string): string {
    if (!maps.has(program)) maps.set(program, readMap(program));
    // Maps count from zero.
    const found = maps.get(program)?.findEntry(Number(line) - 1, Number(column) - 1);
    if (!found || !("originalSource" in found)) return place;
    const source = fileURLToPath(new URL(found.originalSource, program));
    return `${source}:${found.originalLine + 1}:${found.originalColumn + 1}`;
  }

  Error.prepareStackTrace = (error, calls) =>
    [error, ...calls.map((call) => `    at ${String(call).replace(PLACE, sourceOf)}`)].join("\n");
}

function readMap(program: string) {
  try {
    return new SourceMap(JSON.parse(readFileSync(new URL(`${program}.map`), "utf8")));
  } catch {
    // The programs of others have none.
    return undefined;
  }
}
