import type {
  LanguageOverrideRequest,
  LanguageServicesSnapshot,
  LanguageSlotStatus,
} from "../../common/language-services";
import { realFolder } from "../projects/root-jail";
import type { LanguageRoot } from "./language-locations";
import type { LanguageOverrideStore } from "./language-overrides";
import { discoverLanguageServices, storedOverride, thisMachine } from "./language-server-discovery";
import type { LanguageServers } from "./language-servers";
import type { SlotRuntime } from "./server-slot";

interface LanguageSlotsInput {
  overrides: LanguageOverrideStore;
  servers: Pick<LanguageServers, "state" | "stop">;
  loadProjects(): Promise<readonly LanguageRoot[]>;
}

export type LanguageSlots = ReturnType<typeof createLanguageSlots>;

/** What the user sees of each slot, and the program that he chose for it. */
export function createLanguageSlots({ overrides, servers, loadProjects }: LanguageSlotsInput) {
  async function discover(projectId: string | null) {
    const project =
      projectId === null ? undefined : (await loadProjects()).find(({ id }) => id === projectId);
    // One on a dead disk would hold up everything.
    const folder = project && (await realFolder(project.path).catch(() => undefined));
    return discoverLanguageServices(thisMachine(folder), await overrides.load());
  }

  function withRuntime({ acquisition, slots }: LanguageServicesSnapshot): LanguageServicesSnapshot {
    return { acquisition, slots: slots.map((slot) => overlaid(slot, servers.state(slot.id))) };
  }

  return {
    status: async (projectId: string | null) => withRuntime(await discover(projectId)),
    /** A server that runs by another program is stopped, and waits to be started again. */
    async saveOverride({ projectId, slot, override }: LanguageOverrideRequest) {
      const pathOf = ({ slots }: LanguageServicesSnapshot) =>
        slots.find(({ id }) => id === slot)?.path;
      const before = await discover(projectId);
      await overrides.set(slot, storedOverride(override, thisMachine()));
      const after = await discover(projectId);
      const isRunning = "executable" in servers.state(slot);
      if (isRunning && pathOf(before) !== pathOf(after)) await servers.stop(slot);
      return withRuntime(after);
    },
  };
}

function overlaid(slot: LanguageSlotStatus, runtime: SlotRuntime): LanguageSlotStatus {
  const { state } = runtime;
  if (slot.state === "invalid" || state === "stopped") return slot;
  if (state === "error")
    return slot.state === "missing" ? slot : { ...slot, state, detail: runtime.error };
  // It may have been found in another project than the one that is looked at.
  const path = slot.path || runtime.executable;
  return { ...slot, state, path, detail: state === "starting" ? "Starting…" : path };
}
