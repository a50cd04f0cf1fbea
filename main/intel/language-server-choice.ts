import { scrubbedEnvironment } from "../../base/executables";
import type { LanguageSlotId } from "../../common/language-slots";
import type { LanguageRoot } from "./language-locations";
import type { LanguageOverrideStore } from "./language-overrides";
import type { ProjectServer, ServerConsent } from "./language-server-consent";
import {
  type DiscoveryInput,
  discoverLanguageServices,
  type LanguageOverrides,
  languageServerArguments,
  thisMachine,
} from "./language-server-discovery";
import type { SlotStart } from "./language-servers";
import type { ServerCommand } from "./lsp-connection";

interface ServerChoiceInput {
  overrides: Pick<LanguageOverrideStore, "load">;
  consent: ServerConsent;
  machine?: (projectRoot?: string) => DiscoveryInput;
}

/** Chooses the program that a slot starts: the user's own, one on the machine, or a project's. */
export function createServerChoice({
  overrides,
  consent,
  machine = thisMachine,
}: ServerChoiceInput) {
  function look(slot: LanguageSlotId, chosen: LanguageOverrides, projectRoot?: string) {
    const { slots } = discoverLanguageServices(machine(projectRoot), chosen);
    return slots.find(({ id }) => id === slot);
  }

  /** One that may run is taken before the user is asked about another. */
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
    const allowed = found.find((server) => answers[server.projectId]);
    if (allowed) return allowed.path;
    const server = found.find((each) => each.projectId === projectId) ?? found[0];
    // After a "no" only the user himself can bring the question up again.
    if (!server || (answers[server.projectId] === false && !manual)) return undefined;
    return (await consent.ask(server)) ? server.path : undefined;
  }

  return async function findServer(
    start: SlotStart,
    roots: readonly LanguageRoot[],
  ): Promise<Omit<ServerCommand, "cwd">> {
    const chosen = await overrides.load();
    const found = look(start.slot, chosen);
    const file = found?.state === "missing" ? await fromProject(start, roots, chosen) : found?.path;
    if (!file) throw new Error("Language server is unavailable");
    return { file, args: languageServerArguments(file), env: scrubbedEnvironment() };
  };
}
