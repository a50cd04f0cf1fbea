import { mountQuorle } from "../memory/engine-card";
import { mountMemoryPage } from "../memory/memory-page";
import { mountMemorySettings } from "../memory/settings-card";
import type { Panels } from "./panels";

export function wireMemory(panels: Panels): void {
  let engineStatus = "";
  panels.memoryPage = mountMemoryPage({
    engineStatus: () => engineStatus,
    openMemorySettings: () => panels.shell?.openSettings("memory"),
    showEstate: () => panels.shell?.dispatchCorvendexCommand("estate"),
    async refreshMemoryLink() {
      await vantor.account.refresh().catch(() => undefined);
      // It also has the hosted service asked anew.
      await vantor.quorle.status().catch(() => undefined);
      await Promise.all([panels.memoryPage?.refresh(), panels.memoryChrome?.refresh()]);
    },
  });
  panels.memorySettings = mountMemorySettings();
  mountQuorle((text) => {
    engineStatus = text;
    void panels.memoryPage?.refresh();
  });
}
