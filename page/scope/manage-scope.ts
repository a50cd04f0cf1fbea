/*
 * Runs the dialog in which the workspace and knowledge folders are edited as a draft. Opening
 * begins a draft, each action sends a request whose answer replaces the whole view, and saving
 * applies it, while the other ways out cancel it. The current session object holds everything that
 * draw needs. Each request remembers the session it started in, so a late answer can't alter a
 * dialog that was closed or opened again.
 */
import { SCOPE_TABS, type ScopeDraftView, type ScopeRow, type ScopeTab } from "../../common/scope";
import { elements } from "../shell/elements";
import { safeProductMessage } from "../shell/error-texts";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { openPopupMenu } from "../shell/popup-menu";
import { userText } from "../shell/user-text";
import { type CandidateFilter, type ScopeActions, scopeSection } from "./scope-section";
import { scopeSummary } from "./scope-texts";

/**
 * Shared by both tabs as a start. That works because the filter action replaces a tab's filter
 * object and doesn't change it in place.
 */
const NO_FILTER: CandidateFilter = { recent: false, search: "" };
const MENU_WIDTH = 250;

/** One opening of the dialog. Answers that arrive after it was closed find another one here. */
function createSession(tab: ScopeTab) {
  return {
    tab,
    view: undefined as ScopeDraftView | undefined,
    error: "",
    busy: true,
    filters: { workspace: NO_FILTER, knowledge: NO_FILTER },
  };
}

/** Chooses the folders that agents may work in and refer to. Nothing is stored before it is saved. */
export function mountManageScope(onApplied: () => void) {
  requireRegion(SINGLE_REGIONS.manageScope);
  const { dialog, content, error, summary, ...parts } = elements({
    dialog: "dialog#manage-scope",
    close: "button#manage-scope-close",
    content: "#manage-scope-content",
    error: "#manage-scope-error",
    summary: "#manage-scope-summary",
    cancel: "button#manage-scope-cancel",
    save: "button#manage-scope-save",
  });
  const tabs = elements({
    workspace: "button#manage-scope-tab-workspace",
    knowledge: "button#manage-scope-tab-knowledge",
  });
  const { scope } = vantor;
  // Replaced at each opening and closing, so comparing it with a remembered session tells whether
  // that opening is still current.
  let session = createSession("workspace");

  const actions: ScopeActions = {
    addFolders: () => change((draft) => scope.addFolders(draft)),
    addCandidate: (token) => change((draft) => scope.addCandidate({ ...draft, token })),
    remove: (token) => change((draft) => scope.remove({ ...draft, token })),
    setPrimary: (token) => change((draft) => scope.setPrimary({ ...draft, token })),
    changeRoot: () => change((draft) => scope.changeRoot(draft)),
    openRowMenu,
    filter(changes) {
      const { filters, tab } = session;
      filters[tab] = { ...filters[tab], ...changes };
      draw();
    },
  };

  async function open(tab: ScopeTab) {
    // A second call while the dialog is open would drop the running session and its draft.
    if (dialog.open) return;
    session = createSession(tab);
    const own = session;
    draw();
    dialog.showModal();
    tabs[tab].focus();
    await settle(async () => {
      const view = await scope.begin();
      // If the dialog was closed before the draft arrived, discard had no view to cancel. The late
      // draft is therefore cancelled here, or it would stay open unused.
      if (own === session) own.view = view;
      else cancelDraft(view);
    });
  }

  /** One request at a time, each answered by the draft as it then is. */
  async function change(
    request: (draft: { draftId: string; tab: ScopeTab }) => Promise<ScopeDraftView>,
  ) {
    const { view, tab, busy } = session;
    // Without a draft there is nothing to change, and a request made while another runs is
    // dropped, not queued.
    if (!view || busy) return;
    // The answer goes to this session. If the dialog has been closed meanwhile, it lands in an
    // object that is no longer drawn.
    const own = session;
    await settle(async () => {
      own.view = await request({ draftId: view.draftId, tab });
    });
  }

  async function save() {
    const { view, busy } = session;
    if (!view || busy) return;
    const own = session;
    await settle(async () => {
      const { applied, draft, error } = await scope.apply({ draftId: view.draftId });
      // If applying answers without a draft, the former view stays, so the dialog still has
      // something to show beside the error.
      own.view = draft ?? view;
      own.error = error ?? "";
      if (!applied) return;
      // Closes only its own opening. The callback below runs even if the user has left the dialog,
      // because the scope was applied all the same.
      if (own === session) close();
      onApplied();
    });
    // A disabled button loses the keyboard.
    if (dialog.open && document.activeElement === document.body) parts.save.focus();
  }

  async function settle(action: () => Promise<void>) {
    const own = session;
    // Clears the error of the previous request. An action may set a new one, as save does, and it
    // stays because nothing clears it afterwards.
    Object.assign(own, { busy: true, error: "" });
    draw();
    try {
      await action();
    } catch (failure) {
      own.error = safeProductMessage(userText(failure));
    }
    // Also reached after a failure, since the catch doesn't rethrow. Otherwise the session would
    // stay busy and refuse every change.
    own.busy = false;
    draw();
  }

  function close() {
    // The fresh session has no view and keeps the tab. It is set before the dialog closes, so
    // answers still under way find that theirs is over.
    session = createSession(session.tab);
    dialog.close();
  }

  function discard() {
    // Read before closing, because close puts a session without a view in its place.
    const { view } = session;
    close();
    if (view) cancelDraft(view);
  }

  function cancelDraft({ draftId }: ScopeDraftView) {
    scope.cancel({ draftId }).catch(() => undefined);
  }

  function openRowMenu({ token, primary }: ScopeRow, opener: HTMLElement) {
    const { left, bottom } = opener.getBoundingClientRect();
    // A primary folder isn't offered to be made primary again, so its menu has only the removal.
    openPopupMenu({
      label: opener.ariaLabel ?? "",
      entries: [
        ...(primary ? [] : [{ label: "Set as Primary", run: () => actions.setPrimary(token) }]),
        { label: "Remove from Workspace Scope", run: () => actions.remove(token) },
      ],
      x: left,
      y: bottom,
      width: MENU_WIDTH,
      attempt: async (action) => {
        await action();
      },
      opener,
      returnFocus: () => opener.focus(),
    });
  }

  function draw() {
    const { view, tab, busy, filters } = session;
    for (const name of SCOPE_TABS) {
      tabs[name].ariaSelected = String(name === tab);
      // Only the selected tab can be reached with the Tab key; the arrow keys move to the other
      // one.
      tabs[name].tabIndex = name === tab ? 0 : -1;
    }
    // The content is rebuilt below, so the focused element is remembered by its data-key. If the
    // focus is outside the content, it is left alone.
    const focusedKey = content.contains(document.activeElement)
      ? (document.activeElement as HTMLElement).dataset.key
      : undefined;
    content.replaceChildren(...(view ? scopeSection(view, tab, filters[tab], actions) : []));
    if (focusedKey) focusAgain(focusedKey);
    content.ariaBusy = String(busy);
    summary.textContent = view ? scopeSummary(view, tab) : "";
    // An error of the request itself goes before one that the draft reports.
    error.textContent = session.error || view?.error || "";
    error.hidden = error.textContent === "";
    parts.save.disabled = busy || !view;
  }

  /** What had the keyboard may be gone, such as a candidate that was just added. */
  function focusAgain(key: string) {
    // The key is escaped because it may hold characters with a meaning in a selector. If the
    // element is gone or disabled, the first enabled button takes the focus.
    const element = content.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]:enabled`);
    (element ?? content.querySelector<HTMLElement>("button:enabled"))?.focus();
  }

  function showTab(tab: ScopeTab) {
    session.tab = tab;
    draw();
    content.scrollTop = 0;
    tabs[tab].focus();
  }

  for (const tab of SCOPE_TABS) {
    const other = tab === "workspace" ? "knowledge" : "workspace";
    tabs[tab].addEventListener("click", () => showTab(tab));
    tabs[tab].addEventListener("keydown", ({ key }) => {
      // With two tabs both arrows lead to the same place, so the direction needn't be told apart.
      if (key === "ArrowLeft" || key === "ArrowRight") showTab(other);
    });
  }
  parts.save.addEventListener("click", save);
  parts.cancel.addEventListener("click", discard);
  parts.close.addEventListener("click", discard);
  dialog.addEventListener("cancel", (event) => {
    // Escape would close the dialog without touching the draft. Through discard the session is
    // renewed and the draft cancelled, as with the buttons.
    event.preventDefault();
    discard();
  });

  return { open };
}
