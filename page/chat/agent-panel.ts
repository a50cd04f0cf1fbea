/*
 * Mounts the agent chat by wiring its regions, the course of turns and the stored history around
 * one shared object, `panel`. Callbacks from these parts change `panel` and call `redraw`, which
 * books a frame in which `draw` hands the state on. Reports about a turn go through `follow`, and
 * a change of the shown chat goes through `show`. The parts refer to one another through closures,
 * so the order of the `const` lines matters: what is read at once must stand above its reader.
 * Loading starts at the end of the mount, when all parts exist, and the returned object is the
 * page's handle on the chat.
 */
import { AGENT_MODES } from "../../common/agent-status";
import type { KnowledgeSummary } from "../../common/knowledge";
import type { ProjectFileRef, ProjectSummary } from "../../common/projects";
import { absoluteFileMention, composerFileMention } from "../../common/user-display";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";
import { userText } from "../shell/user-text";
import { createActivityView } from "./activity-view";
import { createAgentAnswers } from "./agent-answers";
import { mountApprovals } from "./approval-cards";
import { mountAttachments } from "./attachments";
import { mountChatList } from "./chat-list";
import { mountChatProjects } from "./chat-projects";
import { createChatRail } from "./chat-rail";
import { type ChatState, chatFor, emptyPanel } from "./chat-state";
import { createChatSwitching } from "./chat-switching";
import { wakeTurns } from "./chat-turns";
import { mountComposer } from "./composer";
import { fillComposer } from "./composer-draft";
import { createHistorySync } from "./conversation-history";
import type { FilePathActions } from "./file-path-actions";
import { createFrames } from "./frames";
import { createHeldTurns } from "./held-turn";
import { createModeHint } from "./mode-hint";
import { createModelPicker } from "./model-picker";
import { createPanelHead } from "./panel-head";
import { mountPlanBar } from "./plan-bar";
import { createProjectFilter } from "./project-filter";
import { agentProviderName } from "./status-texts";
import { type TerminalReview, terminalReviewComposerValue } from "./terminal-review";
import { createTranscript } from "./transcript";
import { followTurn, runs, type TurnReport } from "./turn-course";
import { createTurnLife } from "./turn-life";
import { createTurnSubmission } from "./turn-submission";
import { createUnsavedAnswers } from "./unsaved-answers";
import { createWorkspaceContext } from "./workspace-context";

/**
 * The wait before `begin` runs again after the stored chats could not be read. It stays the same
 * for each try, and the number of tries has no limit.
 */
const HISTORY_RETRY_MS = 5000;

/**
 * What the surrounding page supplies. Without `filePaths` the transcript and the activity view are
 * created with `undefined` in its place.
 */
interface AgentPanelHooks {
  filePaths?: FilePathActions;
  projectName(rootId: string): string;
  showPlanDocument(name: string, markdown: string): unknown;
  onModel(id: string): void;
  onEffort(id: string): void;
  /** The half-typed message may be another one. */
  onUnsavedChange(): void;
  /** An agent may have changed files. */
  onTurnSettled(): void;
  openSettings(section: "mcp" | "security" | "account"): void;
  /** Brings the composer on screen. */
  revealComposer(): void;
}

/**
 * Taken from what `mountAgent` returns, so a method added there belongs to the type with no second
 * declaration.
 */
export type AgentPanel = ReturnType<typeof mountAgent>;

/**
 * The chat with the agents. `panel` holds all that is known; every change asks for a drawing, and at
 * the next frame each region draws what has changed.
 */
export function mountAgent(hooks: AgentPanelHooks) {
  const parts = elements({
    column: "#agent-column",
    chats: "#chats-column",
    prompt: "textarea#agent-prompt",
    focus: "#agent-focus",
    safeguard: "#agent-safeguard",
    safeguardCancel: "button#agent-safeguard-cancel",
    safeguardContinue: "button#agent-safeguard-continue",
    newChat: "button#chats-new",
  });
  const panel = emptyPanel();
  const rail = createChatRail();
  const filter = createProjectFilter();
  // `draw` is a hoisted function, but `transcript` and `keepFocus` are constants declared further
  // down. The arrow functions put off reading them, so no frame may run before the mount is
  // through.
  const drawSoon = createFrames({
    draw,
    step: () => transcript.step(),
    settle() {
      transcript.follow();
      keepFocus();
    },
  });

  /** Each chat goes on as it was led. */
  function followMode() {
    // With no chat shown, the mode of the panel itself stands.
    const mode = panel.current?.mode ?? panel.mode;
    // Leaving here when nothing changed keeps the hint. `showHint` sets a text and then calls
    // `redraw`, which comes through here and would otherwise wipe that text at once.
    if (mode === panel.mode) return;
    panel.mode = mode;
    hint.setText("");
  }

  function redraw() {
    // This books a frame and draws nothing yet, so the mode that `followMode` sets next is already
    // in place when `draw` reads it.
    drawSoon();
    followMode();
    // A key that comes before the next frame must not find a text that has gone out, nor replace one
    // that has come back.
    composer.showDraft();
    hooks.onUnsavedChange();
    // Out of sight nothing is drawn, but agents get their answers all the same.
    queueMicrotask(() => answers.check());
  }

  /** The one place where the course of a chat's turn changes. */
  function follow(chat: ChatState, report: TurnReport) {
    const before = chat.course;
    chat.course = followTurn(before, report, Date.now());
    // Compared by identity: when `followTurn` hands back the same object, the report changed
    // nothing and no drawing is asked for.
    if (chat.course === before) return;
    // This happens on the step from running to not running, and not on later reports about a
    // finished turn. The new course is stored before the call, since `endTurn` paints the
    // approvals and these ask `isRunning`, which reads `chat.course`.
    if (runs(before) && !runs(chat.course)) approvals.endTurn(chat.id);
    redraw();
  }

  const keepFocus = createFocusKeeper([parts.column, parts.chats], parts.prompt);
  const heldTurns = createHeldTurns(panel, redraw);
  const workspace = createWorkspaceContext(panel, follow);
  const history = createHistorySync(panel, { follow, redraw, show, primeRail: rail.prime });
  const turnLife = createTurnLife(panel, {
    follow,
    redraw,
    show,
    refreshWorkspace: () => void workspace.refresh(),
    reconcileHistory: history.reconcileHistory,
    nameTurn: history.nameTurn,
    onNotice: (id, notice) => approvals.addNotice(id, notice),
    onTurnSettled: hooks.onTurnSettled,
  });
  // `attachments` is mounted further down, while `submission` and `chats` take this function now.
  // Passing `attachments.refresh` itself would read the constant before it is set and throw.
  const refreshAttachments = () => attachments.refresh();
  const submission = createTurnSubmission(panel, {
    turnLife,
    history,
    heldTurns,
    follow,
    redraw,
    show,
    refreshAttachments,
    onSubmit: ({ id }) => approvals.clearNotices(id),
  });
  // It has to stand above `transcript`, which reads `answers.sendAnswer` while it is being
  // created.
  const answers = createAgentAnswers(panel, submission);
  const chats = createChatSwitching(panel, {
    turnLife,
    history,
    filter,
    redraw,
    show,
    refreshAttachments,
  });

  const { filePaths } = hooks;
  const head = createPanelHead(panel);
  const transcript = createTranscript({ filePaths, sendAnswer: answers.sendAnswer });
  const activity = createActivityView(filePaths);
  const approvals = mountApprovals({
    // An empty string matches no chat's cards. A card that has an empty conversation id itself is
    // shown whichever chat is open.
    shownConversation: () => panel.current?.id ?? "",
    // A chat that isn't in `panel.chats` counts as not running, so no receipt is kept for it.
    isRunning: (id) => panel.chats.some((chat) => chat.id === id && runs(chat.course)),
    onWaiting(ids) {
      // The result is dropped: the call counts for what it does to `panel`, and it comes before
      // the loop that goes through `panel.chats`. An empty id names no chat and is skipped.
      for (const id of ids) if (id !== "") chatFor(panel, id);
      // `ids` is the whole set after a change, so this takes the mark away as well as setting it.
      // With chats a and b and the set {a}, a gets true and b false.
      for (const chat of panel.chats) chat.needsApproval = ids.has(chat.id);
      redraw();
    },
    openSettings: hooks.openSettings,
    focusComposer: () => composer.focus(),
  });
  const composer = mountComposer(panel, {
    submit: submission.submit,
    stop: turnLife.stop,
    // A held turn waits for the safeguard buttons, so an edit must reach `heldTurns` before the
    // next drawing decides whether these still show.
    onChange() {
      heldTurns.dropIfChanged();
      redraw();
    },
    onModeChange() {
      hint.setText("");
      heldTurns.dropIfChanged();
      workspace.noteExecuteFocus();
      redraw();
    },
  });
  const attachments = mountAttachments(panel, redraw);
  const hint = createModeHint(composer.setMode);
  const planBar = mountPlanBar({
    projectName: hooks.projectName,
    showPlanDocument: hooks.showPlanDocument,
    applyStatus: turnLife.applyStatus,
    // The plan goes to the chat that is shown at the time of the call. With none shown, the
    // promise gives null and nothing is submitted.
    execute: async () => panel.current && submission.carryOutPlan(panel.current),
    showHint(text) {
      hint.setText(text);
      redraw();
    },
  });
  const picker = createModelPicker({
    onModel: hooks.onModel,
    onEffort: hooks.onEffort,
    onModelLabel(label) {
      panel.modelLabel = label;
      redraw();
    },
  });
  const list = mountChatList(panel, {
    filter,
    rail,
    // The composer is revealed first because a hidden field can't take the keyboard, and focused
    // last, when the switch is done. `newChat` keeps the same order.
    async open(chat) {
      hooks.revealComposer();
      await chats.open(chat);
      composer.focus();
    },
    remove: chats.remove,
  });
  // The filter object is the one that the chat list and the switching also hold, so a choice made
  // here counts for them too.
  const projects = mountChatProjects(filter, redraw);
  const unsaved = createUnsavedAnswers();

  function show(chat: ChatState) {
    // Showing the same chat again must not drop its held turn.
    if (chat === panel.current) return;
    // Set before the calls below: `approvals.refresh` asks `shownConversation`, which reads
    // `panel.current`, and would otherwise paint the cards of the chat that is being left.
    panel.current = chat;
    wakeTurns(chat);
    // `held` belongs to the panel and not to a chat, so without this the safeguard would stay up
    // over another conversation.
    heldTurns.drop();
    rail.acknowledge(chat.id);
    approvals.refresh();
    void attachments.refresh();
    redraw();
  }

  async function newChat() {
    hooks.revealComposer();
    await chats.createNew();
    composer.focus();
  }

  function draw() {
    // Stays ahead of the destructuring, so that a draft or mode it changes is seen by this same
    // drawing.
    fillComposer(panel);
    const { current, planCta, mode, draft, held } = panel;
    head.draw();
    transcript.draw(current ?? undefined);
    activity.show(current ? { ...current.course, projectId: current.projectId } : undefined);
    attachments.draw();
    composer.draw();
    const isRunning = current !== null && runs(current.course);
    picker.setRunning(isRunning);
    // The safeguard is on screen exactly while a turn is held.
    parts.safeguard.hidden = held === null;
    // The flag is also true with no chat, since `execute` then has nothing to carry the plan out
    // in.
    planBar.show(planCta, isRunning || current === null);
    hint.follow(mode, draft);
    list.draw();
  }

  parts.safeguardCancel.addEventListener("click", heldTurns.drop);
  parts.safeguardContinue.addEventListener("click", submission.continueHeld);
  parts.newChat.addEventListener("click", newChat);

  window.addEventListener("focus", () => void chats.resume());

  // Serves as the handler for a failed status read in `begin` and `refreshProvider`. It turns the
  // failure into state, so the promise chain goes on instead of rejecting.
  function loseProvider() {
    panel.provider = "unavailable";
    redraw();
  }

  async function readProviderName() {
    // Settings that can't be read are treated like settings without a default provider:
    // `agentProviderName` gets null.
    const settings = await vantor.settings.get().catch(() => undefined);
    panel.providerName = agentProviderName(settings?.defaultProvider ?? null);
    redraw();
  }

  /** Until the stored chats can be read, they are not taken for none. */
  async function begin() {
    try {
      await history.reconcileHistory();
    } catch (failure) {
      // The failure is kept for the panel and another try is booked, but this run goes on to the
      // status below, so the provider's state doesn't wait for the history.
      panel.historyProblem = userText(failure);
      setTimeout(begin, HISTORY_RETRY_MS);
    }
    await turnLife.refreshStatus().catch(loseProvider);
    redraw();
  }

  /** The chat's agent looks for a relative path in its own project. */
  async function mentionOf({ rootId, relativePath }: ProjectFileRef): Promise<string> {
    // A relative path is enough when the file lies in the project of the current workspace;
    // otherwise the main process is asked for the full path.
    if (rootId === panel.workspace?.rootId) return composerFileMention(relativePath);
    const request = { paths: [relativePath], preferRootId: rootId };
    // A failed request gives an empty list, so `found` is undefined and the relative mention is
    // used.
    const [found] = await vantor.files.resolveReported(request).catch(() => []);
    // `preferRootId` is a wish, so the root of the answer is compared. For src/x.ts of project b,
    // a hit in b gives the absolute path, while a hit in a gives the relative mention.
    return found?.status === "file" && found.rootId === rootId
      ? absoluteFileMention(found.absolutePath)
      : composerFileMention(relativePath);
  }

  // Kept for `bringBackMessage`, which waits for it. It settles with the first try, and tries
  // booked by the timer are not waited for. `begin` runs at once up to its first `await`, so it
  // must stay below the constants it uses.
  const begun = begin();
  void workspace.refresh();
  void readProviderName();
  redraw();

  return {
    newChat,
    setFocusedProject(projectId: string | null) {
      // Null is written as an empty text, and before the refresh starts.
      parts.focus.textContent = projectId ?? "";
      void workspace.refresh();
    },
    refreshWorkspace: () => void workspace.refresh(),
    setProjects(list: readonly ProjectSummary[]) {
      // The project region is drawn when the filter reports a change, the rest of the panel in
      // either case.
      if (filter.setProjects(list.filter(({ visible }) => visible))) projects.draw();
      redraw();
    },
    setKnowledge(folders: readonly KnowledgeSummary[]) {
      const names = folders.filter(({ agentVisible }) => agentVisible).map(({ name }) => name);
      head.showKnowledge(names);
    },
    /** A provider can take turns now. */
    async refreshProvider() {
      // The three reads run side by side. A failed status is handled here and doesn't make
      // `Promise.all` reject.
      const status = turnLife.refreshStatus().catch(loseProvider);
      await Promise.all([status, workspace.refresh(), readProviderName()]);
    },
    showUnsaved: unsaved.show,
    /** Before the window closes. */
    confirmLeaving: unsaved.confirmLeaving,
    // Spaces alone don't count as a message here, though `unsentMessage` keeps them. Returned
    // messages count in whichever chat they wait.
    hasUnsentMessage: () =>
      panel.draft.trim() !== "" ||
      panel.attachments.length > 0 ||
      panel.chats.some(({ returned }) => returned.length > 0),
    /** What a crash of the page would take away: the message, the mode chosen for it, and its chat. */
    unsentMessage: () => ({
      ...(panel.current && { chat: panel.current.id }),
      ...(panel.draft !== "" && { message: panel.draft, mode: panel.mode }),
    }),
    // The text comes back at once, while mode and chat wait for the first read of the history. A
    // saved "Fix " and a typed "it" become "Fix it".
    async bringBackMessage({ message = "", mode, chat }: Readonly<Record<string, string>>) {
      // The user may have gone on typing.
      panel.draft = message + panel.draft;
      redraw();
      // The saved mode is a plain string, so it is looked up among the known ones. An unknown one
      // gives undefined, and the chat's own mode stays.
      const chosen = AGENT_MODES.find((each) => each === mode);
      // The chat comes with the mode of its last message.
      await begun;
      // The one that was opened last may be that of another window.
      if (chat) await chats.ensureShown(chat);
      if (!chosen || !panel.current) return;
      // It is enough to set the chat's mode: `followMode`, called by `redraw`, copies it to
      // `panel.mode`.
      panel.current.mode = chosen;
      redraw();
    },
    setModels: picker.setModels,
    setEfforts: picker.setEfforts,
    async insertFileMention(file: ProjectFileRef) {
      hooks.revealComposer();
      composer.insertMention(await mentionOf(file));
    },
    /** False when the review's chat can't take it now. */
    async insertTerminalReview(review: TerminalReview): Promise<boolean> {
      hooks.revealComposer();
      if (!(await chats.ensureShown(review.conversationId))) return false;
      // Read after `ensureShown`, since the value depends on `panel`, which must by then hold the
      // review's chat. Undefined means refusal and leaves the draft alone; an empty text would
      // still be set and count as taken.
      const text = terminalReviewComposerValue(panel, review);
      if (text !== undefined) composer.setDraft(text);
      return text !== undefined;
    },
  };
}
