/*
 * Shows the memory settings and sends each change to the main API as soon as it is made. Changes
 * go through run(), which lets one through at a time and paints the settings that come back;
 * refresh() reads them afresh on mounting, on window focus and after a sign-in. Both end in
 * paint(), which also remembers the view so that a failed change can be undone on screen. Signing
 * in runs beside this, outside the busy lock, and tells its owner when it has ended.
 */
import { isSignedIn } from "../../common/account";
import type { MemorySettingsAnswer, MemorySettingsView } from "../../common/memory-settings";
import { elements } from "../shell/elements";
import { settingsError } from "../shell/error-texts";
import { createLatestRequest } from "../shell/latest-request";

const SAVE_FAILED = "Could not save.";
const SIGN_IN_FAILED =
  "Vantor account authentication was not completed. Local Memory is still available.";

interface MemorySettingsHooks {
  /** A sign-in that began here has ended, however it did. */
  onSignInEnded(): void;
}

/** The user's choices about memory. Each is saved at once, one at a time. */
export function mountMemorySettings({ onSignInEnded }: MemorySettingsHooks) {
  const parts = elements({
    enabled: "input#memory-enabled",
    enabledState: "#memory-enabled-state",
    agents: "input#memory-agent-context",
    agentsState: "#memory-agent-state",
    connection: "#memory-connection-status",
    detail: "#memory-connection-detail",
    reconnect: "button#memory-reconnect",
    status: "#memory-card-status",
    local: "input#memory-mode-local",
    team: "input#memory-mode-team",
    endpoint: "input#memory-api-preview",
    item: "input#memory-item-preview",
    save: "button#memory-save-binding",
    test: "button#memory-test-connection",
    bindingStatus: "#memory-binding-status",
  });
  const { enabled, agents, local, team, endpoint, item, status, bindingStatus } = parts;
  const controls = [enabled, agents, parts.reconnect, local, team, endpoint, item];
  const latestSignIn = createLatestRequest();
  // The last view painted, and what the controls return to when a change fails. Undefined until a
  // first answer has come, and then there is nothing to return to.
  let shown: MemorySettingsView | undefined;
  let isBusy = false;
  /** Changes that were begun. */
  let changes = 0;

  function paint(view: MemorySettingsView) {
    shown = view;
    // This is the one place here that sets disabled, so controls that start out disabled stay so
    // until a first view arrives.
    for (const control of [...controls, parts.save, parts.test]) control.disabled = false;
    enabled.checked = view.enabled;
    parts.enabledState.textContent = view.enabled ? "On" : "Off";
    agents.checked = view.memoryAgentContext;
    parts.agentsState.textContent = view.memoryAgentContext ? "On" : "Off";
    parts.connection.textContent = view.connectionStatus;
    parts.detail.textContent = view.connectionDetail;
    team.checked = view.mode === "team";
    // Follows from the team switch, so exactly one is checked: a mode other than "team" shows as
    // local.
    local.checked = !team.checked;
    // What is being typed stays.
    if (document.activeElement !== endpoint) endpoint.value = view.apiEndpoint;
    if (document.activeElement !== item) item.value = view.memoryItem;
  }

  // The operation is called before the first await, so it reads the controls as the user has just
  // left them. Its message goes to the given line, and the fallback stands in if the call throws.
  async function run(
    operation: () => Promise<MemorySettingsAnswer>,
    line = status,
    fallback = SAVE_FAILED,
  ) {
    if (isBusy) {
      // Nothing came of the click, so the switch goes back.
      if (shown) paint(shown);
      return;
    }
    isBusy = true;
    changes += 1;
    try {
      const { settings, message } = await operation();
      // Painted whatever the message says, so the controls show the settings in the answer and not
      // what was clicked.
      paint(settings);
      line.textContent = settingsError(message, fallback);
    } catch {
      if (shown) paint(shown);
      line.textContent = fallback;
    } finally {
      // Must happen after failures too, or later changes would be turned away and refresh() would
      // do nothing.
      isBusy = false;
    }
  }

  /** What comes of a change is newer than what was asked for before it. */
  async function refresh(): Promise<void> {
    if (isBusy) return;
    const before = changes;
    try {
      const view = await vantor.memory.get();
      // If changes was 3 when the read began and a switch is flipped meanwhile, it is now 4 and
      // the older view is dropped. Painting it could put the switch back to its former place.
      if (changes === before) paint(view);
    } catch {
      status.textContent = SAVE_FAILED;
    }
  }

  /** Whoever has closed the browser clicks again: the sign-in that this ends has no say any more. */
  async function authenticate() {
    status.textContent = "Waiting for a fresh browser sign-in…";
    // A rejected sign-in becomes undefined, so it takes the same path as one that ended without an
    // account: the status line tells of it and the owner still hears that it ended.
    const signIn = vantor.account.reauthenticate().catch(() => undefined);
    await latestSignIn(signIn, (account) => {
      const isDone = account && isSignedIn(account);
      status.textContent = isDone ? "Vantor account authentication restored." : SIGN_IN_FAILED;
      void refresh();
      onSignInEnded();
    });
  }

  enabled.addEventListener("change", () =>
    run(() => vantor.memory.setEnabled({ enabled: enabled.checked })),
  );
  agents.addEventListener("change", () =>
    run(
      () => vantor.memory.setAgentContext({ enabled: agents.checked }),
      status,
      "Could not save agent context preference.",
    ),
  );
  local.addEventListener("change", () => run(() => vantor.memory.setMode({ mode: "local" })));
  team.addEventListener("change", () => run(() => vantor.memory.setMode({ mode: "team" })));
  parts.save.addEventListener("click", () =>
    run(
      () => vantor.memory.saveBinding({ apiEndpoint: endpoint.value, memoryItem: item.value }),
      bindingStatus,
    ),
  );
  parts.test.addEventListener("click", () => run(vantor.memory.testConnection, bindingStatus));
  parts.reconnect.addEventListener("click", () => void authenticate());
  // The user may have signed in, or chosen something else, in another window.
  window.addEventListener("focus", () => {
    // A hidden card asks for nothing when the window gains focus.
    if (enabled.checkVisibility()) void refresh();
  });

  void refresh();
  return { refresh };
}
