import type { createBrowserTabs } from "./browser-tabs";
import type { DocumentIdentity } from "./document-session";
import type { EditorArea } from "./editor-area";
import type { OpenCommands } from "./open-commands";
import { type EditorTab, tabKindOf } from "./tab-list";

/** In the page's own storage, which the next version has too. */
const STORED = "tabs-before-update";
/** Exchanging a version takes a moment. What is older was left by an update that did not begin. */
const LIMIT_MS = 600_000;

interface KeptTab {
  file?: DocumentIdentity;
  webPage?: string;
  isActive: boolean;
}

interface KeptTabs {
  keptAt: number;
  tabs: KeptTab[];
}

/** Brings back what was open when the user restarts to update. Every other start begins empty. */
export function createKeptTabs(
  { tabs, select }: EditorArea,
  { openLoaded }: OpenCommands,
  { openBrowser }: ReturnType<typeof createBrowserTabs>,
) {
  function keep(tab: EditorTab): KeptTab[] {
    const isActive = tab === tabs.active;
    if (tab.browser) return tab.browser.url ? [{ webPage: tab.browser.url, isActive }] : [];
    return tabKindOf(tab) === "file" ? [{ file: tab.session.identity, isActive }] : [];
  }

  async function reopen({ file, webPage }: KeptTab) {
    if (webPage) openBrowser(webPage);
    if (!file) return;
    const { rootId, relativePath } = file;
    openLoaded(file, await vantor.documents.open({ rootId, relativePath }), false);
  }

  return {
    keepTabs() {
      const kept: KeptTabs = { keptAt: Date.now(), tabs: tabs.all.flatMap(keep) };
      localStorage.setItem(STORED, JSON.stringify(kept));
    },
    async reopenKeptTabs() {
      const stored = localStorage.getItem(STORED);
      if (stored === null) return;
      localStorage.removeItem(STORED);
      const kept: KeptTabs = JSON.parse(stored);
      if (Date.now() - kept.keptAt > LIMIT_MS) return;
      let active: EditorTab | undefined;
      for (const tab of kept.tabs) {
        // A file may be gone meanwhile.
        await reopen(tab).catch(() => undefined);
        if (tab.isActive) active = tabs.all.at(-1);
      }
      if (active) select(active);
    },
  };
}
