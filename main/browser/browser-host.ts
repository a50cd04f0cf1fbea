import type { BrowserEvent, BrowserGrants, BrowserTabState } from "../../common/views";
import { BLANK_PAGE, normalizeBrowserUrl, withoutPassword } from "../../common/web-address";
import type { DesktopWindow, Sender } from "../../desktop/desktop";
import {
  type EmbeddedView,
  type EmbeddedViews,
  NO_PAGE,
  type ViewEvent,
} from "../../desktop/embedded-views";
import { type AgentSites, createAgentSites, siteOf } from "./agent-sites";
import { createPageDialogs, type PageDialogs } from "./page-dialogs";
import { createPlacedViews } from "./placed-views";

/** A web page that the user has opened, as agents reach it too. */
export interface BrowserTab {
  readonly id: string;
  readonly window: DesktopWindow;
  readonly view: EmbeddedView;
  readonly dialogs: PageDialogs;
  page: Pick<BrowserTabState, "url" | "title" | "canGoBack" | "canGoForward">;
  /** The address that the user has given, until it leads somewhere. Each time it is another record. */
  awaited: { url: string } | undefined;
  answers: number;
  grants: BrowserGrants;
  /** Counts while the user lets agents operate the tab. */
  readonly sites: AgentSites;
  /** Until the next document begins to load. */
  hasCrashed: boolean;
  /** Called when the user takes something back, also by closing the tab, and when the page crashes. */
  readonly onLoss: Set<() => void>;
  /** Names the document: what an agent knows of it is void in the next, and in any other tab. */
  generation: number;
  /** The document's frames in snapshots, by their ids: element references name them by their place. */
  frameOrder: string[];
  /** An agent has clicked there, and the page may open one window for it, as it may for the user. */
  mayOpenWindow: boolean;
}

interface BrowserHostInput {
  views: EmbeddedViews;
  hasDevTools?: boolean;
  emit(window: DesktopWindow, event: BrowserEvent): void;
  onTabClosed(id: string): void;
}

const DOWNLOAD_BLOCKED =
  "Downloads are disabled in Vantor Browser. Open the page externally to download.";
const NAVIGATION_BLOCKED = "Navigation blocked: unsupported URL scheme.";

export type BrowserHost = ReturnType<typeof createBrowserHost>;

/** The browser tabs of all windows. Each tells its own window what becomes of it. */
export function createBrowserHost(input: BrowserHostInput) {
  const { views, hasDevTools = false, emit } = input;
  const tabs = new Map<string, BrowserTab>();
  /** Agents get the tab that was shown last when they name none. */
  let activeId: string | undefined;
  /** Counts the documents of all tabs: the user may turn to another one between two calls. */
  let documents = 0;

  const placed = createPlacedViews(views, (id) => {
    const closed = tabs.get(id);
    tabs.delete(id);
    if (closed) narrow(closed, { shared: false, control: false });
    input.onTabClosed(id);
  });

  function nextGeneration(): number {
    documents += 1;
    return documents - 1;
  }

  function tellLoss({ onLoss }: BrowserTab) {
    for (const tell of [...onLoss]) tell();
  }

  function narrow(tab: BrowserTab, grants: BrowserGrants) {
    tab.grants = grants;
    tellLoss(tab);
  }

  function tell(tab: BrowserTab, event: BrowserEvent) {
    if (tabs.get(tab.id) === tab) emit(tab.window, event);
  }

  function tellState(tab: BrowserTab) {
    const { id: sessionId, page, answers, grants } = tab;
    tell(tab, { kind: "state", sessionId, ...page, answers, ...grants, hasDevTools });
  }

  /** The tab of this id, made when there is none yet. Nothing when it is closed meanwhile. */
  async function open(sender: Sender, id: string): Promise<BrowserTab | undefined> {
    const view = await placed.open(sender, { kind: "tab", id, hasDevTools });
    const known = tabs.get(id);
    if (known || !placed.has(sender, id) || !sender.window) return known;
    const tab = createTab(id, sender.window, view, nextGeneration());
    tabs.set(id, tab);
    view.on((event) => {
      if (event.kind === "navigating") {
        tab.sites.depart();
        tab.generation = nextGeneration();
        tab.frameOrder = [];
        tab.hasCrashed = false;
      } else if (event.kind === "arrived") {
        // The page that is left may load itself once more meanwhile.
        const isAwaited = event.from === tab.awaited?.url;
        tab.sites.arrive(event.url, isAwaited);
        if (isAwaited) {
          tab.awaited = undefined;
          tab.answers += 1;
        }
        // Its state is told a little later.
        if (event.url !== "") tab.page = { ...tab.page, url: event.url, title: "" };
      } else if (event.kind === "crashed") {
        tab.hasCrashed = true;
        tellLoss(tab);
      } else if (event.kind === "state") {
        const { kind: _state, ...page } = event;
        tab.page = page;
        tellState(tab);
      } else {
        const refused = refusalOf(tab, event);
        if (refused) tell(tab, refused);
      }
    });
    return tab;
  }

  /** Whatever is asked of an unknown tab is done: it is closed. */
  async function withTab(sender: Sender, id: string, run: (tab: BrowserTab) => void) {
    const tab = placed.has(sender, id) ? await open(sender, id) : undefined;
    if (tab) run(tab);
  }

  return {
    /** A second time it changes nothing, but tells the page how the tab stands. */
    async create(sender: Sender, id: string, url?: string): Promise<void> {
      if (placed.has(sender, id)) return withTab(sender, id, tellState);
      const tab = await open(sender, id);
      const address = normalizeBrowserUrl(url ?? "");
      if (!tab) return;
      if (address === undefined) load(tab, BLANK_PAGE);
      else void loadForUser(tab, address);
    },
    destroy: placed.end,
    async navigate(sender: Sender, id: string, url: string): Promise<void> {
      const tab = await open(sender, id);
      if (!tab) return;
      void loadForUser(tab, url).then((hasFailed) => {
        if (!hasFailed) return;
        // The page that is there is the answer.
        tab.answers += 1;
        tellState(tab);
      });
    },
    goBack: (sender: Sender, id: string) => withTab(sender, id, ({ view }) => view.goBack()),
    goForward: (sender: Sender, id: string) => withTab(sender, id, ({ view }) => view.goForward()),
    reload: (sender: Sender, id: string) => withTab(sender, id, ({ view }) => view.reload()),
    openDevTools: (sender: Sender, id: string) =>
      withTab(sender, id, ({ view }) => view.openDevTools()),
    attach(sender: Sender, id: string): void {
      if (placed.attach(sender, id)) activeId = id;
    },
    detach: placed.detach,
    detachAll: placed.detachAll,
    setBounds: placed.setBounds,
    setGrant: (sender: Sender, id: string, { shared, control }: BrowserGrants) =>
      withTab(sender, id, (tab) => {
        if (control && !tab.grants.control) tab.sites.begin(tab.awaited?.url ?? "");
        narrow(tab, { shared, control: shared && control });
        tellState(tab);
      }),

    /** For agents. */
    tabs: (): BrowserTab[] => [...tabs.values()],
    activeTab: (): BrowserTab | undefined => tabs.get(activeId ?? ""),
    load,
  };
}

function createTab(
  id: string,
  window: DesktopWindow,
  view: EmbeddedView,
  generation: number,
): BrowserTab {
  return {
    id,
    window,
    view,
    dialogs: createPageDialogs(view),
    page: { url: "", title: "", canGoBack: false, canGoForward: false },
    awaited: undefined,
    answers: 0,
    grants: { shared: false, control: false },
    sites: createAgentSites(),
    hasCrashed: false,
    onLoss: new Set(),
    generation,
    frameOrder: [],
    mayOpenWindow: false,
  };
}

/** What becomes of the things that a web page can't do in its tab. */
function refusalOf(tab: BrowserTab, event: ViewEvent): BrowserEvent | undefined {
  const { id: sessionId } = tab;
  if (event.kind === "newWindow") {
    // Left to itself, a page would open hundreds of tabs.
    if (event.isUnasked && !tab.mayOpenWindow) return undefined;
    tab.mayOpenWindow = false;
    const url = normalizeBrowserUrl(event.url);
    return url === undefined ? undefined : { kind: "openTab", sessionId, url };
  }
  if (event.kind === "download") {
    return { kind: "downloadBlocked", sessionId, message: DOWNLOAD_BLOCKED };
  }
  return event.kind === "blocked"
    ? { kind: "blocked", sessionId, message: NAVIGATION_BLOCKED }
    : undefined;
}

/** True when the address has led nowhere, and the user has given no other one since. */
async function loadForUser(tab: BrowserTab, url: string): Promise<boolean> {
  const awaited = { url: withoutPassword(url) };
  tab.awaited = awaited;
  tab.sites.allow(siteOf(url));
  tab.sites.depart();
  try {
    await tab.view.load(url);
    return false;
  } catch (error) {
    if (tab.awaited !== awaited || (error as Error).message !== NO_PAGE) return false;
    tab.awaited = undefined;
    return true;
  }
}

/** Nobody waits for the page: the tab shows what becomes of it. */
function load({ view, sites }: BrowserTab, url: string): void {
  sites.depart();
  view.load(url).catch(() => undefined);
}
