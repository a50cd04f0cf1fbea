/*
 * Opens web pages as read-only editor tabs and ties each to a browser host by a session id. Events
 * from `vantor.browser` are matched to their tab by that id and end as a new page state, a status
 * text or a further tab. Keys pressed in the active page's view go to its host.
 */
import type { BrowserEvent } from "../../common/views";
import { createBrowserHost } from "./browser-toolbar";
import { sessionFromOpen } from "./document-session";
import type { EditorArea } from "./editor-area";
import { NO_REVISION } from "./read-only-tabs";
import type { EditorTab } from "./tab-list";

/** Web pages beside the documents. */
export function createBrowserTabs(area: EditorArea) {
  const { tabs, status } = area;

  const tabOf = (sessionId: string) =>
    tabs.all.find(({ browser }) => browser?.sessionId === sessionId);

  function take(event: BrowserEvent) {
    const tab = tabOf(event.sessionId);
    if (!tab) return;
    if (event.kind === "state") tab.browser?.applyState(event);
    else if (event.kind !== "openTab") tab.browser?.showStatus(event.message);
    else if (tab === tabs.active) {
      // Looked up before the new tab is added, since showing that tab may move the focus out of
      // the old page.
      const hadKeyboard = isInView(document.activeElement, event.sessionId);
      area.add(makeTab(event.url));
      if (hadKeyboard) area.focus();
    } else {
      // An agent works there: the user goes on here.
      tabs.add(makeTab(event.url));
      area.render();
    }
  }

  function tell(tab: EditorTab, message: string) {
    // What a background tab has to say is dropped, not kept until it is shown.
    if (tab !== tabs.active) return;
    if (message === "") status.clearFeedback();
    else status.setFeedback(message, "error");
  }

  function makeTab(initialUrl?: string): EditorTab {
    // The random id is also the relative path, so two tabs with the same URL still have different
    // identities.
    const sessionId = crypto.randomUUID();
    const identity = { rootId: "browser", relativePath: sessionId, name: "Browser" };
    const blank = { text: "", revision: NO_REVISION, newline: "lf", bom: false } as const;
    const tab = area.makeTab(sessionFromOpen(identity, blank), { readOnly: true });
    const host = createBrowserHost({
      sessionId,
      initialUrl,
      // `host` is used here inside its own initializer. That works because `createBrowserHost`
      // calls `onState` from `applyState` alone, not while it builds.
      onState() {
        tab.session = { ...tab.session, identity: { ...identity, name: host.title } };
        area.render();
      },
      onStatus: (message) => tell(tab, message),
    });
    tab.browser = host;
    return tab;
  }

  vantor.browser.onEvent(take);
  // The window's own chords come first here too.
  document.addEventListener("keydown", (event) => {
    const { browser } = tabs.active ?? {};
    if (browser && isInView(event.target, browser.sessionId)) browser.takeKey(event);
  });

  return {
    openBrowser(url?: string): void {
      const tab = makeTab(url);
      area.add(tab);
      area.focus();
      // Without a URL the user has to type one, so the keyboard goes on to the address.
      if (!url) tab.browser?.focusAddress();
    },
  };
}

/** The view lies over its place, beside the page's own elements. */
function isInView(target: EventTarget | null, sessionId: string) {
  return target instanceof Element && target.closest(`[data-view-over="${sessionId}"]`) !== null;
}
