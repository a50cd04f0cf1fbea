import { mountMemoryPage } from "../memory/memory-page";
import { requireElement } from "../shell/page-regions";
import type { Panels } from "./panels";

export function wireMemory(panels: Panels): void {
  const engineStatus = requireElement("#quorle-status");
  panels.memoryPage = mountMemoryPage({
    engineStatus: () => engineStatus.textContent ?? "",
    openMemorySettings: () => panels.shell?.openSettings("memory"),
    showEstate: () => panels.shell?.dispatchCorvendexCommand("estate"),
    async refreshMemoryLink() {
      await vantor.account.refresh().catch(() => undefined);
      // It also has the hosted service asked anew.
      await vantor.quorle.status().catch(() => undefined);
      await Promise.all([panels.memoryPage?.refresh(), panels.memoryChrome?.refresh()]);
    },
  });
}
