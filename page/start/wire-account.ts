import { mountAccount } from "../account/account-pane";
import type { Panels } from "./panels";

/** What memory shows depends on who is signed in. */
export function wireAccount(panels: Panels): void {
  panels.account = mountAccount({
    onAccountChanged() {
      panels.memorySettings?.refresh();
      panels.memoryChrome?.refresh();
      panels.memoryPage?.refresh();
    },
  });
}
