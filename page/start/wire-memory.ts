import { mountQuorle } from "../memory/engine-card";
import { mountGraphPanel } from "../memory/graph-panel";
import { mountMemoryChrome } from "../memory/memory-chrome";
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
      void panels.account?.refresh();
      // It also has the hosted service asked anew.
      await vantor.quorle.status().catch(() => undefined);
      await Promise.all([panels.memoryPage?.refresh(), panels.memoryChrome?.refresh()]);
    },
  });
  const graph = mountGraphPanel({
    onOpen: (object) => void panels.memoryPage?.openDocument(object),
  });
  panels.memoryChrome = mountMemoryChrome({
    onGraph: graph.toggle,
    onPoll: () => void panels.memoryPage?.follow(),
    onIndexed() {
      graph.forget();
      void panels.memoryPage?.refresh();
    },
    onRest: graph.close,
  });
  panels.memorySettings = mountMemorySettings({
    onSignInEnded: () => void panels.account?.refresh(),
  });
  mountQuorle((text) => {
    engineStatus = text;
    void panels.memoryPage?.refresh();
  });
}
