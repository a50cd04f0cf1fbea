/*
 * Lets the user pick a symbol, a package or a dependent line from a dialog and opens the file at
 * that place. Each command fetches its list, tells the status line when there is nothing to choose
 * from, and otherwise passes the choice on to openLine. Dependents of a package and of the active
 * file share chooseDependent. The commands run inside the area's run.
 */
import type { DependentLine } from "../../common/dependencies";
import type { SymbolHit } from "../../common/workspace-symbols";
import { askChoice } from "../shell/dialogs";
import { fileNameOf } from "./document-session";
import type { EditorArea } from "./editor-area";
import type { OpenCommands } from "./open-commands";

/** Ways through the project that need no language server. */
export function createSymbolCommands(
  { tabs, status, run }: EditorArea,
  { openGrantedFile }: OpenCommands,
  /** Both count from 0. */
  revealPosition: (line: number, character: number) => void,
) {
  async function openLine(rootId: string, path: string, line: number) {
    const isShown = await openGrantedFile(rootId, path, fileNameOf(path));
    if (isShown) revealPosition(line - 1, 0);
  }

  /** Opens the one that the user chooses, and says how many there are. */
  async function chooseDependent(
    title: string,
    rootId: string,
    dependents: readonly DependentLine[],
    summary: string,
  ) {
    const options = dependents.map(({ path, line, specifier }, index) => ({
      id: String(index),
      label: `${path}:${line} · ${specifier}`,
    }));
    // The id is the index in the list. When the dialog gives undefined, Number makes it NaN, which
    // finds no entry, so nothing is opened.
    const chosen = dependents[Number(await askChoice(title, options))];
    if (chosen) await openLine(rootId, chosen.path, chosen.line);
    // Told whether or not a line was chosen.
    status.setFeedback(summary);
  }

  return {
    goToSymbol: () =>
      run(async () => {
        // The empty query fills the list that the dialog starts with; typed text is searched for
        // by the callback below.
        const { projectId, symbols } = await vantor.languageServices.querySymbols({ query: "" });
        if (projectId === null || symbols.length === 0) {
          return status.setFeedback("No symbols found.");
        }
        const chosen = await askChoice("Go to Symbol", symbols.map(symbolOption), async (query) => {
          const found = await vantor.languageServices.querySymbols({ query });
          return found.symbols.map(symbolOption);
        });
        if (chosen === undefined) return;
        // The id was written by symbolOption as a pair of path and line, and the project id serves
        // as the root to open it under.
        const [path, line] = JSON.parse(chosen) as [string, number];
        await openLine(projectId, path, line);
      }),

    showDependencies: () =>
      run(async () => {
        const { projectId, packages } = await vantor.dependencies.inventory();
        if (projectId === null) return status.setFeedback("No project roots");
        if (packages.length === 0) return status.setFeedback("No dependencies found.");
        const options = packages.map(({ name, version, manager }, index) => ({
          id: String(index),
          label: `${[name, version].filter(Boolean).join(" ")} (${manager})`,
        }));
        const chosen = packages[Number(await askChoice("Dependencies", options))];
        if (!chosen) return;
        // Asked by name alone, so two entries that differ in version or manager send the same
        // query.
        const dependents = await vantor.dependencies.dependents({ query: chosen.name });
        if (dependents.length === 0) return status.setFeedback("No dependents.");
        await chooseDependent(
          "Dependents",
          projectId,
          dependents,
          `${dependents.length} dependent(s)`,
        );
      }),

    /** Of the file in sight. */
    showImpact: () =>
      run(async () => {
        const { active } = tabs;
        // Read-only tabs are left out without a message.
        if (!active || active.readOnly) return;
        const { rootId, relativePath } = active.session.identity;
        const { imports, dependents } = await vantor.dependencies.impact({ relativePath });
        const summary = `${imports.length} import(s) · ${dependents.length} dependent(s)`;
        // With no dependents there is nothing to choose, so the counts are told without a dialog.
        if (dependents.length === 0) status.setFeedback(summary);
        else await chooseDependent("Impact", rootId, dependents, summary);
      }),
  };
}

function symbolOption({ path, name, kind, line }: SymbolHit) {
  const label = [name, kind, `${path}:${line}`].filter(Boolean).join(" · ");
  // The id carries the place itself instead of an index, because hits from a later query are not
  // in the first list. JSON keeps path and line apart whatever characters the path has.
  return { id: JSON.stringify([path, line]), label };
}
