/*
 * Shows the state of the account, runs sign-in, sign-out and team refresh, and searches the hosted
 * memory. The main process holds the account, and each answer from it ends in paint, which sets
 * the labels, buttons and search controls from one status. Sign-in, sign-out and team refresh go
 * through act, which lets one run at a time and marks it with an object of its own. Answers are
 * applied through one shared latest-request helper, so that an older status does not paint over a
 * newer one. A search runs beside an action and leaves the painting to it.
 */
import { type AccountState, type AccountStatus, isSignedIn } from "../../common/account";
import { looksLikeSecret } from "../../common/secrets/looks-like-secret";
import { askConfirm } from "../shell/dialogs";
import { elements } from "../shell/elements";
import { createLatestRequest } from "../shell/latest-request";

const STATE_LABELS: Record<AccountState, string> = {
  "signed-out": "Signed out",
  authenticating: "Signing in",
  authenticated: "Signed in",
  offline: "Signed in, offline",
  expired: "Session expired",
  error: "Account unavailable",
};

const SIGN_IN_NEEDED = "Sign in is required for Team Memory.";
const NOT_CONFIGURED = "Team Memory is not configured.";
const NOT_CHECKED = "Team Memory readiness has not been checked. It does not sync conversations.";
const TEAM_MEMORY_LINES: Record<AccountState, string> = {
  "signed-out": SIGN_IN_NEEDED,
  expired: SIGN_IN_NEEDED,
  authenticating: NOT_CONFIGURED,
  error: NOT_CONFIGURED,
  authenticated: NOT_CHECKED,
  offline: NOT_CHECKED,
};

/**
 * Both constants can be built here because accountIn is a function declaration and is hoisted.
 */
const SIGNING_IN = accountIn("authenticating");
const UNAVAILABLE = accountIn("error");

function accountIn(state: AccountState): AccountStatus {
  return { state, displayName: null, organizationName: null, message: null };
}

/** The account's settings page, and the search in hosted memory on memory's. It keeps nothing. */
export function mountAccount({ onAccountChanged }: { onAccountChanged(): void }) {
  const { account } = vantor;
  const parts = elements({
    page: "#settings-account",
    state: "#account-status",
    organizationRow: "#account-organization-row",
    organization: "#account-organization",
    feedback: "#account-feedback",
    signIn: "button#account-sign-in",
    cancel: "button#account-cancel",
    signOut: "button#account-sign-out",
    manage: "button#account-manage",
    refreshTeam: "button#account-refresh-team",
    memoryLine: "#team-memory-status",
    query: "input#account-query",
    search: "button#account-memory",
    result: "#team-memory-result",
  });
  const latest = createLatestRequest();
  /** What the user has asked for and waits for. */
  let action: object | undefined;
  let isSearching = false;
  // Kept because paintSearch also runs when a search starts or ends, without a new status at hand.
  let status = UNAVAILABLE;

  parts.signIn.addEventListener("click", signIn);
  parts.cancel.addEventListener("click", cancel);
  parts.signOut.addEventListener("click", signOut);
  parts.manage.addEventListener("click", manage);
  parts.refreshTeam.addEventListener("click", refreshTeam);
  parts.search.addEventListener("click", search);
  parts.query.addEventListener("keydown", ({ key }) => {
    if (key === "Enter") void search();
  });

  // Draws the whole page from one status. It also replaces the feedback line, so a message that is
  // to stay must be part of the status or be said afterwards.
  function paint(next: AccountStatus) {
    status = next;
    const { state, organizationName, isLocked } = next;
    const isSigningIn = state === "authenticating";
    const focused = document.activeElement;
    parts.state.textContent = isLocked ? "Keyring locked" : STATE_LABELS[state];
    parts.organization.textContent = organizationName;
    // A name of nothing but spaces hides the row, as a missing one does.
    parts.organizationRow.hidden = !organizationName?.trim();
    say(next.message ?? "");
    parts.signIn.disabled = isSigningIn || isSignedIn(next);
    parts.cancel.disabled = !isSigningIn;
    parts.cancel.hidden = !isSigningIn;
    parts.signOut.disabled = isSigningIn;
    parts.manage.hidden = state === "signed-out" || isSigningIn;
    // With a locked keyring the refresh button stays visible even in states that hide the manage
    // button.
    parts.refreshTeam.hidden = parts.manage.hidden && !isLocked;
    for (const button of [parts.manage, parts.refreshTeam]) button.disabled = isSigningIn;
    parts.memoryLine.textContent = TEAM_MEMORY_LINES[state];
    paintSearch();
    // A button that has just been disabled or hidden cannot keep the focus. After a click on
    // sign-in the focus goes to cancel, the first in this list that can take it then.
    if (focused && parts.page.contains(focused) && !canHaveFocus(focused)) {
      [parts.cancel, parts.signIn, parts.signOut].find(canHaveFocus)?.focus();
    }
  }

  function paintSearch() {
    const isReady = isSignedIn(status) && !isSearching;
    for (const control of [parts.query, parts.search]) control.disabled = !isReady;
  }

  // Messages that come with an answer are shown through here, and one that looks like a secret is
  // replaced by an empty line.
  function say(text: string, place = parts.feedback) {
    place.textContent = looksLikeSecret(text) ? "" : text;
  }

  /** One at a time. Only cancelling comes between, and then the cancelled one has no say any more. */
  async function act(request: () => Promise<AccountStatus>, failure: string): Promise<void> {
    // The fresh object is an identity and nothing more. Once finish has cleared the action, or
    // another has begun, the comparison with mine fails and the late answer is not painted.
    if (action) return;
    const mine = {};
    action = mine;
    // An empty request becomes the latest one, so a status query still under way cannot paint over
    // this action.
    void latest(Promise.resolve(), () => undefined);
    try {
      const answer = await request();
      if (action === mine) await finish(answer);
      // It was cancelled too late.
      else if (answer.state !== "error") await refresh();
    } catch {
      // A cancelled request that fails says nothing, because the answer to the cancelling has been
      // handled already.
      if (action !== mine) return;
      action = undefined;
      say(failure);
    }
  }

  async function finish(answer: AccountStatus) {
    // Cleared before any painting and waiting, so the next action can start while the status is
    // still being fetched.
    action = undefined;
    // An error tells how an action ended, not how the account stands.
    if (answer.state === "error") {
      // Said at once, since the status query may take a while. The paint that follows carries the
      // same message, as it would otherwise blank the line. If that query fails too, the error
      // answer itself is painted.
      say(answer.message ?? "");
      await latest(
        account.status().catch(() => answer),
        (now) => paint({ ...now, message: answer.message }),
      );
    } else {
      await latest(Promise.resolve(answer), paint);
    }
    onAccountChanged();
  }

  function signIn() {
    return act(async () => {
      paint(SIGNING_IN);
      parts.state.textContent = "Waiting for browser sign-in…";
      try {
        return await account.signIn();
      } catch (failure) {
        paint(UNAVAILABLE);
        throw failure;
      }
    }, "Sign-in could not be completed.");
  }

  async function cancel() {
    // Remembers which action is being cancelled. If the sign-in ends by itself before the answer
    // to the cancelling arrives, action has changed and that answer is dropped. A failed cancel
    // leaves the sign-in running.
    const canceled = action;
    const answer = await account.cancelSignIn().catch(() => undefined);
    if (answer && action === canceled) await finish(answer);
  }

  async function signOut() {
    // Spares the user a question that could lead to nothing. act checks again, because another
    // action may have begun while the dialog was open.
    if (action) return;
    const isSure = await askConfirm("Sign out of this account on this computer?", "Sign out");
    if (!isSure) return;
    await act(() => {
      // The result line tells of a search made with the account that is being left.
      parts.result.textContent = "";
      say("");
      return account.signOut();
    }, "Sign-out could not be completed.");
  }

  async function manage() {
    try {
      const { ok, message } = await account.openManage();
      if (!ok) say(message);
    } catch {
      say("Could not open Manage Account in the browser.");
    }
  }

  function refreshTeam() {
    return act(async () => {
      say("Refreshing team state…");
      const answer = await account.refresh();
      // Only a signed-in answer without a message of its own is reported as refreshed. An offline
      // one, for example, is painted as it came.
      const isDone = answer.state === "authenticated" && !answer.message;
      return isDone ? { ...answer, message: "Team state refreshed." } : answer;
    }, "Refresh could not be completed.");
  }

  async function search() {
    // The Enter key calls this without the button, so the button's disabled state has to be
    // checked here.
    if (isSearching || parts.search.disabled) return;
    const focused = document.activeElement;
    isSearching = true;
    paintSearch();
    parts.result.textContent = "Searching…";
    try {
      const answer = await account.memorySearch({ query: parts.query.value });
      const { results } = answer;
      // An empty list still counts as an answer and gives "0 Team Memory results". Without a list,
      // the account's message is shown in its place.
      const found = results && `${results.length} Team Memory results`;
      say(found ?? answer.account.message ?? "", parts.result);
      // Must come before finish, whose paint reads it. Otherwise the search controls would stay
      // disabled until finish is done, which may include another status query.
      isSearching = false;
      // An action under way paints what comes of it.
      if (!action) await finish(answer.account);
    } catch {
      isSearching = false;
      parts.result.textContent = "Team Memory search could not be completed.";
    }
    paintSearch();
    // Disabling the field or button in use can drop the focus to the body. It is given back only
    // if it is still there, so a user who has moved on is not pulled back.
    if (document.activeElement === document.body && canHaveFocus(focused)) focused.focus();
  }

  /** Nothing while an action runs: that one paints what comes of it. */
  async function refresh(): Promise<void> {
    if (action) return;
    await latest(
      account.status().catch(() => UNAVAILABLE),
      (now) => {
        // Checked again on arrival, since an action may have begun while the status was on its
        // way.
        if (!action) paint(now);
      },
    );
  }

  void refresh();
  return { refresh };
}

function canHaveFocus(element: Element | null): element is HTMLElement {
  return (
    element instanceof HTMLElement && element.checkVisibility() && !element.matches(":disabled")
  );
}
