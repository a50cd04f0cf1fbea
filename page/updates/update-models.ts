/*
 * Turns one update status into the words and buttons of three places: the Help menu, the floating
 * notice and the About dialog. These are pure functions that keep no state; the caller passes in
 * the version that was put off. The About model is put together from the other two, so a new state
 * must be handled in both of them. Texts from the status pass through shortLine before they are
 * shown.
 */
import type { UpdateStatus } from "../../common/updates";

export type UpdateAction =
  "check" | "download" | "install" | "open-downloads" | "later" | "dismiss";

interface UpdateUiModel {
  status: string;
  /** Of the item in the Help menu, which does nothing without an action. */
  label: string;
  tooltip: string;
  action?: UpdateAction;
}

export interface UpdateButton {
  label: string;
  action: UpdateAction;
  disabled?: boolean;
}

interface UpdateNoticeModel {
  title: string;
  detail: string;
  progress?: number;
  buttons: UpdateButton[];
}

interface UpdateAboutModel {
  status: string;
  progress?: number;
  buttons: UpdateButton[];
}

const MAX_TEXT_LENGTH = 160;

/** One short line; the fallback for anything else. */
export function shortLine(value: unknown, fallback: string): string {
  // The limit is inclusive: 160 UTF-16 units pass, 161 give the fallback. An empty string passes
  // as it is.
  const isSafe =
    typeof value === "string" && value.length <= MAX_TEXT_LENGTH && !/[\r\n\0]/.test(value);
  return isSafe ? value : fallback;
}

/** The next step, as the Help menu offers it. */
export function updateUiModel(status: UpdateStatus): UpdateUiModel {
  const { configured, state, installable, progress } = status;
  const tooltip = shortLine(
    status.message,
    configured ? "Update status unavailable." : "Updates are not configured.",
  );
  // Null becomes "" here, just as an unfit version does, and the label then names no version.
  const version = shortLine(status.availableVersion, "");
  // Compared with null, so that a progress of 0 still reads " 0%".
  const percent = progress === null ? "" : ` ${progress}%`;
  const load = installable ? "download" : "open-downloads";
  const shown = { status: tooltip, tooltip };
  // Comes before the switch, so that no state can give an action to a Vantor without configured
  // updates.
  if (!configured) return { tooltip, status: "Not configured", label: "Update Vantor…" };
  switch (state) {
    case "checking":
      return { ...shown, label: "Checking for Updates…" };
    case "downloading":
      return { tooltip, status: tooltip + percent, label: `Downloading Update…${percent}` };
    case "available": {
      const named = installable ? `Vantor ${version}` : `Vantor ${version} from Website`;
      const unnamed = installable ? "Update" : "from Website";
      return { ...shown, label: `Download ${version ? named : unnamed}…`, action: load };
    }
    case "downloaded":
      return { ...shown, label: "Restart to Update…", action: "install" };
    case "error":
      // Looks at the raw value: with no version known it is the check that is repeated. A version
      // that is unfit to show, such as "\n", still means a download.
      return status.availableVersion === null
        ? { ...shown, label: "Retry Update Check…", action: "check" }
        : { ...shown, label: "Retry Download…", action: load };
    case "unavailable":
      return { tooltip, status: "", label: "Check for Updates…", action: "check" };
    default:
      return { ...shown, label: "Check for Updates…", action: "check" };
  }
}

/** What floats over the window; nothing while there is nothing to say or to do. */
export function updateNoticeModel(
  status: UpdateStatus,
  deferredVersion: string | null,
): UpdateNoticeModel | undefined {
  const { configured, state, installable, progress } = status;
  const next = shortLine(status.availableVersion, "");
  if (!configured || next === "") return undefined;
  // Stands before the test for a version put off, so a running download shows even after "Later".
  if (state === "downloading") {
    return {
      title: `Downloading Vantor ${next}…`,
      detail: progress === null ? "" : `${progress}%`,
      progress: progress ?? 0,
      buttons: [],
    };
  }
  // A version that isn't empty here came through shortLine unchanged, so it can be compared with
  // the raw one that the caller remembered.
  if (deferredVersion === next) return undefined;
  const load = installable ? "download" : "open-downloads";
  const later: UpdateButton = { label: "Later", action: "later" };
  const message = shortLine(status.message, "");
  switch (state) {
    case "available":
      return {
        title: `Vantor ${next} is available`,
        detail: installable ? `You have ${shortLine(status.version, "")}.` : message,
        buttons: [{ label: installable ? "Update" : "Download", action: load }, later],
      };
    case "downloaded":
      return {
        title: `Vantor ${next} is ready`,
        detail: message,
        buttons: [{ label: "Restart to Update", action: "install" }, later],
      };
    case "error":
      return {
        title: "The update could not be downloaded",
        detail: `${status.isDiskFull ? `${message} ` : ""}The installed Vantor is unchanged.`,
        buttons: [
          { label: "Retry", action: load },
          { label: "Dismiss", action: "dismiss" },
        ],
      };
    default:
      return undefined;
  }
}

/** What the About dialog says of updates. It always has a button. */
export function updateAboutModel(status: UpdateStatus): UpdateAboutModel {
  const { status: text, action } = updateUiModel(status);
  // Null means that nothing was put off: the About dialog offers the step even after the notice
  // was sent away.
  const { progress, buttons = [] } = updateNoticeModel(status, null) ?? {};
  const steps = buttons.filter(({ action }) => action !== "later" && action !== "dismiss");
  // Stands in when the notice gives no step. It is disabled while the menu offers no check, as in
  // "checking" or "downloading".
  const check: UpdateButton = {
    label: "Check for Updates",
    action: "check",
    disabled: action !== "check",
  };
  return {
    status: text,
    ...(progress !== undefined && { progress }),
    buttons: steps.length > 0 ? steps : [check],
  };
}
