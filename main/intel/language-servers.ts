import { createSerialQueue } from "../../base/serial-queue";
import type { LspStatusEvent } from "../../common/language-services";
import { LANGUAGE_SLOTS, type LanguageSlotId } from "../../common/language-slots";
import type { LanguageRoot } from "./language-locations";
import { createServerSlot, type ServerSlotInput, type SlotStart } from "./server-slot";

export type LanguageServers = ReturnType<typeof createLanguageServers>;

/** At most one server for each slot. One that fails costs its own slot and nothing else. */
export function createLanguageServers(input: ServerSlotInput) {
  const { loadRoots, projectInUse } = input;
  const syncInTurn = createSerialQueue();
  const slots = LANGUAGE_SLOTS.map(({ id }) => createServerSlot(id, { ...input, onStatus }));

  function find(id: LanguageSlotId) {
    const found = slots.find(({ slot }) => slot === id);
    if (!found) throw new Error("Unknown language");
    return found;
  }

  /** The page has one line for all servers: it says "running" while any does. */
  function onStatus(event: LspStatusEvent) {
    const isRunning = event.state === "stopped" && slots.some((slot) => slot.ready());
    input.onStatus(isRunning ? { ...event, state: "running" } : event);
  }

  /** A server knows the projects that it was started with: others need a new one. */
  async function followProjects() {
    const roots = await loadRoots();
    const key = rootsKey(roots);
    const stale = slots.filter((slot) => {
      const known = slot.knownRoots();
      return known && rootsKey(known) !== key;
    });
    for (const slot of stale) await slot.stop();
    for (const { slot, start } of stale) {
      const projectId = projectInUse(slot, roots);
      // Its failure is told by its status.
      if (projectId) await start({ projectId, manual: true }).catch(() => undefined);
    }
  }

  return {
    start: ({ slot, ...request }: SlotStart) => find(slot).start(request),
    stop: (slot: LanguageSlotId) => find(slot).stop(),
    restart: (slot: LanguageSlotId) => find(slot).restart(),
    async stopAll() {
      for (const slot of slots) if (slot.isInUse()) await slot.stop();
    },
    ready: (slot: LanguageSlotId) => find(slot).ready(),
    state: (slot: LanguageSlotId) => find(slot).state(),
    followProjects: () => syncInTurn(followProjects),
    /** At quit: nobody is waited for. */
    killAll() {
      for (const slot of slots) slot.close();
      input.onStatus({ state: "stopped" });
    },
  };
}

const rootsKey = (roots: readonly LanguageRoot[]) =>
  roots.map(({ id, path }) => `${id}\0${path}`).join("\n");
