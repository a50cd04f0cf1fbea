import { isSignedIn } from "../../common/account";
import {
  type MemoryBrowsePage,
  type MemoryBrowseRequest,
  type MemoryObject,
  memoryTerms,
} from "../../common/memory-documents";
import { elements } from "../shell/elements";
import { settingsError } from "../shell/error-texts";
import { createLatestRequest } from "../shell/latest-request";
import { createDocumentActions } from "./document-actions";
import { caption, createPieceView, piecesOf } from "./document-cards";
import { mountDocumentView } from "./document-view";
import { presentMemoryPage, type RecoveryAction } from "./recovery-card";

const SIGN_IN_FAILED = "The sign-in was not completed.";

interface MemoryPageHooks {
  openMemorySettings(): void;
  showEstate(): void;
  /** The account, the engine and the page look again at how things stand. */
  refreshMemoryLink(): Promise<void>;
  /** What there is to say of the engine's own page; empty for nothing. */
  engineStatus(): string;
}

export type MemoryPage = ReturnType<typeof mountMemoryPage>;

/** Lists, searches and shows the documents of all projects. It rests while nobody sees it. */
export function mountMemoryPage(hooks: MemoryPageHooks) {
  const parts = elements({
    region: "#memory-region",
    state: "#memory-page-state",
    recovery: "#memory-recovery",
    title: "#memory-recovery-title",
    explanation: "#memory-recovery-body",
    configure: "button#memory-configure",
    ready: "#memory-ready",
    browser: "#memory-browser",
    search: "form#memory-search",
    home: "button#memory-home",
    query: "input#memory-query",
    note: "#memory-note",
    list: "#memory-browser-body",
  });
  const { region, query, list, note } = parts;
  const latest = createLatestRequest();
  const document = mountDocumentView((...action) => void runAction(...action));
  const runAction = createDocumentActions({
    setNote,
    reload: load,
    closeDocument: document.close,
  });
  const draw = createPieceView(list, {
    onOpen: (object) => void document.open(object),
    onAction: (...action) => void runAction(...action),
    onProject(project) {
      // The row is about to go, and the keyboard with it.
      query.focus();
      void searchFor(project, project);
    },
    onSettings: hooks.openMemorySettings,
  });
  /** What the user has asked for. What stands in the field may be half typed. */
  let wanted: MemoryBrowseRequest = { query: "" };
  /** The last answer, and what it belongs to. */
  let shown: { page: MemoryBrowsePage; request: MemoryBrowseRequest } | undefined;
  let action: RecoveryAction = "configure_memory";
  let isRecovering = false;
  /** Sign-ins that wait for the browser. A new one ends the one before. */
  let signIns = 0;
  /** Why the last one came to nothing; empty when it did not. */
  let failure = "";

  parts.search.addEventListener("submit", (event) => {
    event.preventDefault();
    void searchFor(query.value);
  });
  parts.home.addEventListener("click", () => {
    void openHome();
    query.focus();
  });
  parts.configure.addEventListener("click", () => void recover());

  /** Where the user looks: above an open document nothing of the page can be read. */
  function setNote(text: string) {
    if (document.isOpen()) return document.setNote(text);
    note.textContent = text;
    note.hidden = text === "";
  }

  async function refreshState() {
    const surface = await vantor.memory.context().catch(() => undefined);
    if (!surface) return;
    const { caption, showBrowser, card } = presentMemoryPage(surface);
    parts.state.textContent = caption;
    parts.state.hidden = caption === "";
    parts.state.dataset.state = surface.remoteOnline ? "online" : "offline";
    const hadKeyboard = parts.browser.matches(":focus-within");
    parts.browser.hidden = !showBrowser;
    parts.recovery.hidden = !card;
    parts.title.textContent = card?.title ?? "";
    if (card?.action !== "reauthenticate") failure = "";
    parts.explanation.textContent = [failure, card?.explanation].filter(Boolean).join(" ");
    parts.configure.textContent = card?.actionLabel ?? "";
    action = card?.action ?? "configure_memory";
    const ready = card ? "" : hooks.engineStatus().trim();
    parts.ready.textContent = ready;
    parts.ready.hidden = ready === "";
    if (!showBrowser) document.close();
    if (!showBrowser && hadKeyboard) parts.configure.focus();
  }

  /** What is shown stays until the answer is there. */
  async function load(): Promise<void> {
    const request = wanted;
    const isSearch = request.project !== undefined || memoryTerms(request.query).length > 0;
    parts.home.hidden = !isSearch;
    if (shown?.request !== request) {
      shown = undefined;
      draw(caption(isSearch ? "Searching…" : "Reading local handoffs…"));
    }
    try {
      await latest(vantor.memory.browse(request), (page) => show(page, request));
    } catch {
      if (shown) return;
      draw(caption("Memory could not be read."));
    }
  }

  function show(page: MemoryBrowsePage, request: MemoryBrowseRequest) {
    if (shown && shown.page.projectName !== page.projectName) document.close();
    shown = { page, request };
    if (page.note !== "") setNote(page.note);
    draw(piecesOf(page));
  }

  async function refresh(): Promise<void> {
    if (region.hidden) return;
    await Promise.all([load(), refreshState()]);
  }

  /** Sees whether the hosted memory has come or gone since, or the engine is there now. */
  async function follow(): Promise<void> {
    if (region.hidden || isRecovering || signIns > 0) return;
    const { state } = parts.state.dataset;
    await refreshState();
    if (shown?.page.isPartial || parts.state.dataset.state !== state) await load();
  }

  /** As if the user had typed it, or chosen a project. */
  async function searchFor(text: string, project?: string): Promise<void> {
    query.value = text;
    // The same search again keeps what is shown until there is an answer.
    if (wanted.query !== text || wanted.project !== project) {
      wanted = { query: text, ...(project !== undefined && { project }) };
    }
    document.close();
    setNote("");
    await refresh();
  }

  const openHome = () => searchFor("");

  async function recover() {
    if (action === "manage_scope") return hooks.showEstate();
    if (action === "configure_memory") return hooks.openMemorySettings();
    if (isRecovering) return;
    if (action === "reauthenticate") {
      parts.explanation.textContent = "Waiting for a fresh browser sign-in…";
      signIns += 1;
      const account = await vantor.account.reauthenticate().catch(() => undefined);
      signIns -= 1;
      if (signIns > 0) return;
      const isDone = account && isSignedIn(account);
      failure = isDone ? "" : settingsError(account?.message ?? "", SIGN_IN_FAILED);
    }
    isRecovering = true;
    parts.explanation.textContent = "Trying again…";
    await hooks.refreshMemoryLink();
    isRecovering = false;
  }

  return {
    refresh,
    follow,
    openHome,
    searchFor,
    openDocument: (object: MemoryObject) => document.open(object),
  };
}
