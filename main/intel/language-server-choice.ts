import { scrubbedEnvironment } from "../../base/executables";
import type { LanguageSlotId } from "../../common/language-slots";
import type { LanguageRoot } from "./language-locations";
import type { LanguageOverrideStore } from "./language-overrides";
import type { ProjectServer, ServerConsent } from "./language-server-consent";
import {
  discoverLanguageServices,
  type LanguageOverrides,
  languageServerArguments,
  thisMachine,
} from "./language-server-discovery";
import type { FoundServer, SlotStart } from "./server-slot";
import { typeScriptBeside, typeScriptOfProject } from "./typescript-place";

interface ServerChoiceInput {
  overrides: Pick<LanguageOverrideStore, "load">;
  consent: ServerConsent;
}

/** Chooses the program that a slot starts: the user's own, one on the machine, or a project's. */
export function createServerChoice({ overrides, consent }: ServerChoiceInput) {
  function look(slot: LanguageSlotId, chosen: LanguageOverrides, projectRoot?: string) {
    const { slots } = discoverLanguageServices(thisMachine(projectRoot), chosen);
    return slots.find(({ id }) => id === slot);
  }

  /** A server that may run is taken before the user is asked about another. */
  async function fromProject(
    { slot, projectId, manual }: SlotStart,
    roots: readonly LanguageRoot[],
    chosen: LanguageOverrides,
  ) {
    const found = roots.flatMap((root): ProjectServer[] => {
      const path = look(slot, chosen, root.path)?.path;
      return path ? [{ projectId: root.id, slot, path }] : [];
    });
    const answers = await consent.answers();
    const server =
      found.find((each) => answers[each.projectId]) ??
      found.find((each) => each.projectId === projectId) ??
      found[0];
    return server && (await mayRun(server, manual)) ? server.path : undefined;
  }

  async function mayRun(server: ProjectServer, manual: boolean): Promise<boolean> {
    const answer = (await consent.answers())[server.projectId];
    // After a "no" only the user himself can bring the question up again.
    return answer || (answer === false && !manual) ? answer : consent.ask(server);
  }

  /**
   * TypeScript's server runs the compiler that it finds in the project, unless it is told of another
   * one. Without one of its own the user is asked, as about any program that a project brings along.
   */
  async function typeScriptOptions(
    { slot, projectId, manual }: SlotStart,
    roots: readonly LanguageRoot[],
    server: string,
  ) {
    const compiler = typeScriptBeside(server);
    if (compiler !== undefined) return { tsserver: { path: compiler } };
    const root = roots.find(({ id }) => id === projectId);
    const path = root && typeScriptOfProject(root.path);
    if (path && !(await mayRun({ projectId: root.id, slot, path }, manual))) throw unavailable();
    return undefined;
  }

  return async function findServer(
    start: SlotStart,
    roots: readonly LanguageRoot[],
  ): Promise<FoundServer> {
    const chosen = await overrides.load();
    const found = look(start.slot, chosen);
    const file = found?.state === "missing" ? await fromProject(start, roots, chosen) : found?.path;
    if (!file) throw unavailable();
    const options =
      start.slot === "typescript" ? await typeScriptOptions(start, roots, file) : undefined;
    return { file, args: languageServerArguments(file), env: scrubbedEnvironment(), options };
  };
}

const unavailable = () => new Error("Language server is unavailable");
