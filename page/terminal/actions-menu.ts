/*
 * Wires the terminal actions menu: clicks go to the hooks, and the state decides which items are
 * hidden or disabled. The listeners are bound once and look up the selection at the click, so it
 * may change freely in between. Nothing here watches the state, so the caller has to run the
 * returned paint after a change of selection, colour or catalog.
 */
import { elements } from "../shell/elements";
import { type PanelState, SESSION_COLORS, selectedIn } from "./panel-state";
import { REVIEW_DISABLED } from "./status-texts";
import { bindSubmenu } from "./terminal-menus";

/** Items that are about the selected session. */
const SESSION_ITEMS = {
  rename: "button#terminal-rename",
  restart: "button#terminal-restart",
  duplicate: "button#terminal-duplicate",
  clearVisible: "button#terminal-clear-visible",
  openTranscript: "button#terminal-open-transcript",
  copyTranscript: "button#terminal-copy-transcript",
  review: "button#terminal-review-agent",
  clearTranscript: "button#terminal-clear-transcript",
  details: "button#terminal-details",
  deleteHistory: "button#terminal-delete-history",
  close: "button#terminal-close",
} as const;

type SessionAction = keyof typeof SESSION_ITEMS;

interface ActionsMenuHooks {
  session: Record<SessionAction, (id: string) => unknown>;
  openNew(): void;
  showHistory(): void;
  onColor(): void;
}

export function bindActionsMenu(
  state: PanelState,
  { session, openNew, showHistory, onColor }: ActionsMenuHooks,
) {
  const items = elements(SESSION_ITEMS);
  const { menu, ...others } = elements({
    menu: "details#terminal-actions-menu",
    openNew: "button#terminal-action-new",
    history: "button#terminal-history",
    colorTrigger: "button#terminal-color-trigger",
    colors: "#terminal-color-options",
    separator: "#terminal-actions-separator",
  });
  const colors = bindSubmenu(others.colorTrigger, others.colors);
  const choices = [...others.colors.querySelectorAll("button")];

  // The menu folds before the action runs, so it is shut even when the action throws or takes
  // long.
  function onChoose(item: HTMLElement, run: () => unknown) {
    item.addEventListener("click", () => {
      menu.open = false;
      run();
    });
  }
  onChoose(others.openNew, openNew);
  onChoose(others.history, showHistory);
  for (const name of Object.keys(items) as SessionAction[]) {
    // With nothing selected the && stops here and no hook is called, so hooks get a real id and
    // need no null check.
    onChoose(items[name], () => state.selectedId !== null && session[name](state.selectedId));
  }
  for (const choice of choices) {
    onChoose(choice, () => {
      const selected = selectedIn(state);
      // The attribute is a plain string. Finding it in the list narrows it to a known colour; one
      // that isn't listed gives undefined, and the session keeps its colour.
      const color = SESSION_COLORS.find((each) => each === choice.dataset.terminalColor);
      if (!selected || !color) return;
      selected.color = color;
      onColor();
    });
  }

  function paint() {
    const selected = selectedIn(state);
    for (const item of [...Object.values(items), others.colorTrigger, others.separator]) {
      item.hidden = !selected;
    }
    others.openNew.hidden = selected !== undefined;
    // Without a selection, or when the session's profile is no longer in the catalog, this finds
    // nothing, and review is disabled just as under the "block" policy.
    const profile = state.catalog.profiles.find(({ id }) => id === selected?.session.profileId);
    const mayReview = profile !== undefined && profile.agentPolicy !== "block";
    items.review.disabled = !mayReview;
    items.review.title = mayReview ? "" : REVIEW_DISABLED;
    for (const choice of choices) {
      choice.ariaChecked = String(choice.dataset.terminalColor === (selected?.color ?? "default"));
    }
  }

  return {
    paint,
    foldColors: colors.fold,
  };
}
