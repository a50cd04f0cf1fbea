import { existsSync, realpathSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

/** Where the language server looks in a project, and in every folder above it. */
const PROJECT_PLACES = ["node_modules", ".yarn/sdks", ".vscode/pnpify"];
const COMPILER = "typescript/lib/tsserver.js";

/** The TypeScript that is installed with a language server; nothing when it has none. */
export function typeScriptBeside(server: string): string | undefined {
  try {
    return createRequire(realpathSync(server)).resolve(COMPILER);
  } catch {
    return undefined;
  }
}

export function typeScriptOfProject(folder: string): string | undefined {
  const own = PROJECT_PLACES.map((place) => join(folder, place, COMPILER)).find(existsSync);
  const above = dirname(folder);
  return own ?? (above === folder ? undefined : typeScriptOfProject(above));
}
