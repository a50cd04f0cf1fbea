/*
 * Puts the terminal panel together: it makes the one state object and hands it to the commands,
 * the session list, the two menus and the settings page. Actions from those parts mostly go
 * through run, which shows failures, and then to the commands or a dialog. The commands change the
 * state and call paint to show it. Loading starts once everything is bound, and is tried again on
 * demand if it failed.
 */
import type { TerminalReviewDraft } from "../../common/terminal";
import { elements } from "../shell/elements";
import { userText } from "../shell/user-text";
import { bindActionsMenu } from "./actions-menu";
import { emptyState, selectedIn } from "./panel-state";
import { createProfileMenu } from "./profile-menu";
import { createSessionCommands } from "./session-commands";
import { createSessionList } from "./session-list";
import { bindSessionWidth } from "./session-width";
import { terminalStatusCopy } from "./status-texts";
import * as dialogs from "./terminal-dialogs";
import { bindTerminalMenus } from "./terminal-menus";
import { mountTerminalSettings } from "./terminal-settings-page";

interface TerminalPanelHooks {
  /** New terminals start there. */
  chosenProjectId(): Promise<string | null>;
  /** Puts it into the chat's composer; false when that can't take it now. */
  reviewDraft(draft: TerminalReviewDraft): Promise<boolean>;
  hidePane(): void;
}

/** The terminals of the bottom panel, and their settings, which share what is known of them. */
export function mountTerminal({ chosenProjectId, reviewDraft, hidePane }: TerminalPanelHooks) {
  const parts = elements({
    note: "#terminal-note",
    status: "#terminal-status",
    panel: "#bottom-panel",
    workspace: "#terminal-workspace",
    host: "#terminal-host",
    empty: "#terminal-empty",
    emptyNew: "button#terminal-empty-new",
    open: "button#terminal-open",
    closePane: "button#terminal-close-pane",
    profileMenu: "details#terminal-profile-menu",
    actionsMenu: "details#terminal-actions-menu",
    list: "#terminal-session-list",
    resizer: "#terminal-session-resizer",
  });
  // The parts below keep this very object, so its fields are changed in place; a new object would
  // leave them with the old one.
  const state = emptyState();
  // The load that is under way or done; undefined before the first one and after a failure.
  let loading: Promise<void> | undefined;

  parts.note.textContent =
    "Runs as you. A new terminal starts in the focused project, or in your home folder when none is focused.";

  const commands = createSessionCommands(state, {
    paint,
    ready,
    reviewDraft,
    chosenProjectId,
    focusNew: () => parts.open.focus(),
  });
  const { focusActive, follow, publishSize } = commands;

  /** What goes wrong is told here and on the settings page, wherever the user is. */
  async function run(task: () => unknown) {
    try {
      await task();
    } catch (failure) {
      parts.status.textContent = terminalStatusCopy(userText(failure));
      settings.showFailure(userText(failure));
    }
  }

  const settings = mountTerminalSettings(state, {
    run,
    onPreferences() {
      for (const { view } of state.shown.values()) view.applyPreferences();
      // Every open view first takes the preferences; redrawing and publishing the size wait for
      // the next frame.
      requestAnimationFrame(() => {
        for (const { view } of state.shown.values()) view.redraw();
        publishSize();
      });
    },
    onCatalog() {
      paintProfiles();
      actions.paint();
    },
  });
  const paintList = createSessionList(state, {
    select: commands.select,
    rename,
    close: (id) => run(() => commands.close(id)),
  });
  const paintProfiles = createProfileMenu(state, {
    open: (profileId) => run(() => commands.open(profileId)),
    setDefault: (profileId) =>
      run(async () => {
        // The menu closes only when the request has succeeded. After a failure run takes over and
        // the menu stays open.
        settings.setCatalog(await vantor.terminal.setDefault({ profileId }));
        parts.profileMenu.open = false;
      }),
  });
  const forDialogs = {
    focusActive,
    setStatus: (text: string) => {
      parts.status.textContent = text;
    },
  };
  const openTranscript = (sessionId: string) =>
    run(async () =>
      dialogs.showTranscript(await vantor.terminal.transcript({ sessionId }), focusActive),
    );
  // It takes no argument itself, so the click event of the buttons below can't reach commands.open
  // as a profile's id.
  const openNew = () => run(commands.open);
  const actions = bindActionsMenu(state, {
    session: {
      rename,
      openTranscript,
      restart: (id) => run(() => commands.restart(id)),
      duplicate: (id) => run(() => commands.duplicate(id)),
      clearVisible: commands.clearVisible,
      copyTranscript: (id) => run(() => commands.copyTranscript(id)),
      review: (id) => run(() => commands.review(id)),
      clearTranscript: (id) => dialogs.confirmTranscriptClear(id, forDialogs),
      deleteHistory: (id) => dialogs.confirmHistoryDelete(id, forDialogs),
      details: (sessionId) =>
        run(async () =>
          dialogs.showDetails(await vantor.terminal.details({ sessionId }), focusActive),
        ),
      close: (id) => run(() => commands.close(id)),
    },
    openNew,
    showHistory: () =>
      run(async () =>
        dialogs.showHistory(await vantor.terminal.transcriptHistory(), {
          open: openTranscript,
          remove: (id) => dialogs.confirmHistoryDelete(id, forDialogs),
          // The history is opened from this menu, so the focus returns to its head and not to the
          // terminal.
          restoreFocus: () => parts.actionsMenu.querySelector("summary")?.focus(),
        }),
      ),
    onColor() {
      paint();
      focusActive();
    },
  });

  function rename() {
    // With no session selected nothing happens, so callers need not check.
    const selected = selectedIn(state);
    if (selected) dialogs.renameSession(selected.session, commands.update, focusActive);
  }

  function paint() {
    const { opening, selectedId, shown } = state;
    const isEmpty = shown.size === 0;
    // The hint gives way to the host as soon as a terminal is being opened: with no sessions and
    // opening at 1 the host is shown, while the list stays hidden.
    parts.empty.hidden = !isEmpty || opening > 0;
    parts.host.hidden = !parts.empty.hidden;
    parts.list.hidden = isEmpty;
    parts.resizer.hidden = isEmpty;
    // The views of the other sessions are hidden and not removed, so selecting one only has to
    // show it again.
    for (const [id, { view }] of shown) view.element.hidden = id !== selectedId;
    paintList();
    actions.paint();
  }

  /** On the tabs of the problems and the tasks the terminals go on behind them. */
  function nameClosePane() {
    // The same test decides what a click on the button does, so its label tells what will happen.
    const closesAll = parts.workspace.checkVisibility();
    const [label, title] = closesAll
      ? ["Close all terminals and hide the terminal pane", "Close all terminals and hide the pane"]
      : ["Hide the bottom panel", "Hide the panel"];
    Object.assign(parts.closePane, { ariaLabel: label, title });
  }

  // The order matters: paintControls reads both the preferences and the catalog, and the running
  // sessions are shown when both are in the state.
  async function load() {
    state.preferences = await vantor.terminal.preferences();
    try {
      settings.setCatalog(await vantor.terminal.profiles());
    } catch (failure) {
      // Marks the catalog as failed and shows that in the profile menu, then throws on so that
      // ready forgets this load and run tells the user.
      state.catalogState = "error";
      paintProfiles();
      throw failure;
    }
    settings.paintControls();
    await commands.showRunning();
  }

  /** What could not be read at the start is read again when a terminal is wanted. */
  function ready(): Promise<void> {
    // Calls that come during a load share its promise, and calls after a good one get it already
    // resolved. Only a failure clears it, so the next call starts afresh.
    loading ??= load().catch((failure) => {
      loading = undefined;
      throw failure;
    });
    return loading;
  }

  bindTerminalMenus([parts.profileMenu, parts.actionsMenu], parts.panel, actions.foldColors);
  bindSessionWidth();
  // Bound before the load at the end asks for the running sessions, so that events coming
  // meanwhile already reach follow.
  vantor.terminal.onEvent(follow);
  // The size changes with the panel, the window and the list.
  new ResizeObserver(publishSize).observe(parts.host);
  // An element that gets hidden or shown changes its size too, so the label is also renewed when
  // the user changes tabs.
  new ResizeObserver(nameClosePane).observe(parts.workspace);
  for (const button of [parts.open, parts.emptyNew]) button.addEventListener("click", openNew);
  // Without a terminal the keyboard is here. Of a command typed at once, none of the words may go
  // missing: its first letter opens the terminal that gets it.
  parts.open.addEventListener("keydown", ({ key, ctrlKey, altKey, metaKey }) => {
    // Named keys such as "Enter" have more than one character and fall out here. The space is left
    // out because it presses the button. Spreading counts a character outside the basic plane as
    // one.
    const isLetter = [...key].length === 1 && key !== " " && !ctrlKey && !altKey && !metaKey;
    if (isLetter && state.shown.size === 0) void openNew();
  });
  parts.closePane.addEventListener("click", () => {
    parts.profileMenu.open = false;
    parts.actionsMenu.open = false;
    void run(async () => {
      // With the terminals in view the pane hides only if closeAll says so; on another tab it
      // hides at once and no terminal is closed.
      if (!parts.workspace.checkVisibility() || (await commands.closeAll())) hidePane();
    });
  });
  parts.host.addEventListener("focus", focusActive);
  // On the host the listener captures, so F2 comes here before it reaches the terminal inside. On
  // the list it bubbles, so a row can take the key first and select itself.
  for (const place of [parts.host, parts.list, parts.actionsMenu]) {
    place.addEventListener(
      "keydown",
      (event) => {
        if (event.key !== "F2" || event.defaultPrevented || state.selectedId === null) return;
        event.preventDefault();
        event.stopPropagation();
        parts.actionsMenu.open = false;
        rename();
      },
      { capture: place === parts.host },
    );
  }
  // Shows the empty state at once, without waiting for the load.
  paint();
  paintProfiles();
  void run(ready);
}
