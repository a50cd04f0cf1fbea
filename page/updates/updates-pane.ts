/*
 * Draws the update status in the menu item, the settings, the About dialog and the notice, and
 * carries out what their buttons ask for. A status arrives by a change event, by a refresh or as
 * the answer to an action, and paint puts it everywhere at once. The latest status and the version
 * put off are shared by all inner functions. A click goes through run, whose result is painted in
 * turn.
 */
import type { UpdateStatus } from "../../common/updates";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper, leaveFocus } from "../shell/keep-focus";
import { mountRestartDialog, type UnsavedGuard } from "./restart-dialog";
import {
  shortLine,
  type UpdateAction,
  type UpdateButton,
  updateAboutModel,
  updateNoticeModel,
  updateUiModel,
} from "./update-models";

/**
 * Shown when the status can't be read: without configuration the menu item is disabled and no
 * notice appears.
 */
const NO_STATUS: UpdateStatus = {
  configured: false,
  state: "unavailable",
  version: "",
  availableVersion: null,
  message: "Updates are not configured.",
  installable: false,
  progress: null,
};

interface UpdateHooks extends UnsavedGuard {
  /** For the window that the next version opens. */
  keepTabs(): void;
}

/** The state of updates wherever the window shows it, and the steps that the user can take. */
export function mountUpdates({ keepTabs, ...guard }: UpdateHooks) {
  const { updates } = vantor;
  const parts = elements({
    item: "button#update-vantor",
    settingsVersion: "#update-version",
    about: "dialog#about-vantor",
    aboutVersion: "#about-version",
    aboutStatus: "#about-update-status",
    aboutProgress: "progress#about-update-progress",
    aboutActions: "#about-update-actions",
    aboutClose: "button#about-close",
    notice: "#update-notice",
    title: "#update-notice-title",
    detail: "#update-notice-detail",
    progress: "progress#update-notice-progress",
    actions: "#update-notice-actions",
  });
  const agreeToRestart = mountRestartDialog(guard);
  const keepFocus = createFocusKeeper([parts.aboutActions], parts.aboutClose);
  // Undefined until the first paint; clicks before that do nothing.
  let status: UpdateStatus | undefined;
  // Kept in memory only, so a newly loaded page shows the notice again.
  let deferredVersion: string | null = null;

  parts.item.addEventListener("click", () => {
    const action = status && updateUiModel(status).action;
    // Nowhere else would the answer be seen.
    if (action === "check") parts.about.showModal();
    if (action) void run(action);
  });

  function paint(next: UpdateStatus) {
    // Must come first, since paintNotice reads the shared status and not an argument.
    status = next;
    const version = shortLine(next.version, "");
    parts.settingsVersion.textContent = version;
    parts.aboutVersion.textContent = version;
    paintItem(next);
    const about = updateAboutModel(next);
    parts.aboutStatus.textContent = about.status;
    parts.aboutStatus.hidden = about.status === "";
    showProgress(parts.aboutProgress, about.progress);
    showButtons(parts.aboutActions, about.buttons);
    keepFocus();
    paintNotice();
  }

  function paintItem(next: UpdateStatus) {
    const { label, tooltip, action } = updateUiModel(next);
    const { item } = parts;
    item.querySelector(".menu-label")?.replaceChildren(label);
    item.disabled = action === undefined;
    item.title = tooltip;
    item.ariaDescription = tooltip;
    // A disabled item has its reason read out as part of its name.
    item.ariaLabel = action ? label : `${label}. ${tooltip}`;
  }

  function paintNotice() {
    const notice = status && updateNoticeModel(status, deferredVersion);
    parts.notice.hidden = !notice;
    if (!notice) return;
    parts.title.textContent = notice.title;
    parts.detail.textContent = notice.detail;
    // Nobody wants every percent read out.
    parts.detail.ariaLive = notice.progress === undefined ? null : "off";
    showProgress(parts.progress, notice.progress);
    showButtons(parts.actions, notice.buttons);
  }

  /** Buttons that stay the same keep the keyboard. */
  function showButtons(place: HTMLElement, buttons: readonly UpdateButton[]) {
    // The models build new arrays each time, so the buttons are compared by content. At 45% and
    // then 46% the list is the same, and nothing is touched.
    const content = JSON.stringify(buttons);
    if (place.dataset.buttons === content) return;
    place.dataset.buttons = content;
    const known = [...place.querySelectorAll("button")];
    const shown = buttons.map(({ label, action, disabled = false }, index) => {
      const isStep = !["later", "dismiss", "check"].includes(action);
      // Elements are reused by position. Assigning onclick replaces the former handler, where an
      // added listener would run beside it.
      return Object.assign(known[index] ?? el("button", { type: "button" }), {
        textContent: label,
        className: isStep ? "primary" : "",
        disabled,
        onclick: () => run(action),
        onmousedown: leaveFocus,
      });
    });
    // Drops surplus buttons. It also takes reused ones out of the page for a moment, which costs
    // them the focus; hence the early return above.
    place.replaceChildren(...shown);
  }

  async function run(action: UpdateAction) {
    if (!status) return;
    if (action === "later" || action === "dismiss") {
      // "Later" and "Dismiss" do the same: they silence this version, and a different one shows
      // again.
      deferredVersion = status.availableVersion;
      return paintNotice();
    }
    try {
      if (action === "open-downloads") await updates.openDownloads();
      else if (action === "install") await restart();
      else {
        // Whoever asks for a check or a download wants to see its outcome, even for a version put
        // off before.
        deferredVersion = null;
        paint(await updates[action]());
      }
    } catch {
      // A failed call brings no status, so the present one is fetched and painted.
      await refresh();
    }
  }

  async function restart() {
    if (!(await agreeToRestart())) return;
    // Before install, which may end this window, and after the consent, so that a refusal leaves
    // nothing behind.
    keepTabs();
    const answer = await updates.install();
    // Something holds it back, and the notice says what.
    if (answer.state === "downloaded") deferredVersion = null;
    paint(answer);
  }

  async function refresh() {
    paint(await updates.status().catch(() => NO_STATUS));
  }

  // Listening begins before the first reading, so that a change in between isn't missed.
  updates.onChange(paint);
  void refresh();
  return { refresh };
}

function showProgress(bar: HTMLProgressElement, progress: number | undefined) {
  // Undefined hides the bar; 0 shows it empty.
  bar.hidden = progress === undefined;
  bar.value = progress ?? 0;
}
