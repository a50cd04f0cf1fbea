/*
 * Leads an update from check over download to install and keeps one current status that listeners
 * follow. A check asks the driver for a release, sifts its files and puts the outcome in
 * `pending`; a download hands the file from there to the driver; an install is accepted only once
 * the state is `downloaded`. Calls that overlap share the running promise or get the present
 * status. Errors of the driver go to the log and become a status, so callers have to look at
 * `state` and not wait for a throw.
 */
import type { UpdateState, UpdateStatus } from "../../common/updates";
import {
  isInstallable,
  isNewerRelease,
  isTrustedUpdateUrl,
  isVersion,
  type Release,
  type ReleaseFile,
  type ReleaseRules,
  usableFiles,
} from "./release";

/** Of a build that is no release: it never looks for another one. */
const DEVELOPMENT_VERSION = "0.0.0";

const UPDATE_MESSAGES = {
  notConfigured: "Updates are not configured.",
  unavailable: "The update service is unavailable.",
  checkFailed: "Could not check for updates.",
  checking: "Checking for updates.",
  upToDate: "Vantor is up to date.",
  available: "An update is available.",
  manualOnly: "This install is updated by hand. Download the new version from the website.",
  downloading: "Downloading the update.",
  downloaded: "The update is ready to install.",
  jobsRunning: "Finish or cancel the running agent jobs, then restart to update.",
  error: "The update could not be completed.",
  diskFull: "The disk is full.",
  refused: "The update is not ready to install.",
} as const;

/** What finds, fetches and installs releases. */
export interface UpdateDriver {
  /**
   * Null when the feed has no release list, which the service reports as a failed check.
   */
  check(): Promise<Release | null>;
  /** Exactly this file, which the check has accepted. */
  download(file: ReleaseFile, onProgress: (percent: number) => void): Promise<void>;
  /** False when a window wants to stay open. A failure leaves Vantor as it was, and running. */
  quitAndInstall(): Promise<boolean>;
}

export interface UpdateInputs extends ReleaseRules {
  /** The one that runs. */
  version: string;
  packaged: boolean;
  driver: UpdateDriver;
  /** Whether this installation can replace itself. */
  canInstallInPlace(): Promise<boolean>;
  /** Whether an agent still works on something. */
  jobsRunning(): Promise<boolean>;
  openDownloadsPage(): Promise<void>;
  log(text: string): void;
}

export interface CheckOptions {
  /** The user asks for it. */
  manual?: boolean;
  /** The first one after a start. */
  startup?: boolean;
}

interface PendingRelease {
  version: string;
  /** Missing when the user has to update by hand. */
  file: ReleaseFile | undefined;
}

export type UpdateService = ReturnType<typeof createUpdateService>;

/** Keeps Vantor up to date, one step at a time. No step fails: each ends in a status. */
export function createUpdateService(input: UpdateInputs) {
  const { version, packaged, driver, platform } = input;
  // Settled once. If false, no check reaches the driver, `pending` stays empty, and download and
  // install are refused.
  const configured = version !== DEVELOPMENT_VERSION && isTrustedUpdateUrl(input.feedUrl, input);
  const listeners = new Set<(status: UpdateStatus) => void>();
  // What the last good check found. It outlives a failed download, so that one can be tried again;
  // `clear` drops it.
  let pending: PendingRelease | undefined;
  // `statusOf` reads `pending`, so this has to stand below its declaration.
  let status = statusOf(
    "unavailable",
    configured ? UPDATE_MESSAGES.unavailable : UPDATE_MESSAGES.notConfigured,
  );
  let checking: Promise<UpdateStatus> | undefined;
  let downloading: Promise<UpdateStatus> | undefined;
  let isInstalling = false;
  /** Somebody waits for the running check. */
  let isAskedFor = false;

  function statusOf(
    state: UpdateState,
    message: string,
    { availableVersion = null, progress = null, isDiskFull }: Partial<UpdateStatus> = {},
  ): UpdateStatus {
    // Taken from `pending` and not from the caller: whoever changes `pending` has to do so before
    // publishing.
    const installable = pending?.file !== undefined;
    const next = { configured, state, version, availableVersion, message, installable, progress };
    return isDiskFull ? { ...next, isDiskFull } : next;
  }

  // After the first status, this is the one way to change it. Each call makes a new object, and a
  // listener that throws is logged without keeping the status from the others.
  function publish(...next: Parameters<typeof statusOf>): UpdateStatus {
    status = statusOf(...next);
    for (const listener of listeners) {
      try {
        listener(status);
      } catch (error) {
        log(`a listener failed: ${describe(error)}`);
      }
    }
    return status;
  }

  function clear(state: UpdateState, message: string): UpdateStatus {
    pending = undefined;
    return publish(state, message);
  }

  const log = (text: string) => input.log(`[updates] ${text}`);

  async function check({ manual, startup }: CheckOptions = {}): Promise<UpdateStatus> {
    if (!configured) return clear("unavailable", UPDATE_MESSAGES.notConfigured);
    if (startup && !packaged) return status;
    // An update that is loading, ready or being installed must not be replaced by a new look. A
    // check that already runs is joined below instead.
    if (!checking && (isInstalling || ["downloading", "downloaded"].includes(status.state))) {
      return status;
    }
    // A user can join a check that began in the background: from then on its failure is told as an
    // error. A later background call doesn't take that back.
    isAskedFor ||= manual === true;
    // Both are reset only after the result is there, as `checkFailed` still reads `isAskedFor`.
    checking ??= lookForRelease().finally(() => {
      checking = undefined;
      isAskedFor = false;
    });
    return checking;
  }

  async function lookForRelease(): Promise<UpdateStatus> {
    publish("checking", UPDATE_MESSAGES.checking);
    let release: Release | null;
    try {
      release = await driver.check();
    } catch (error) {
      return checkFailed(describe(error));
    }
    if (!release || !isVersion(release.version) || release.files.length === 0) {
      return checkFailed("the feed returned no usable release");
    }
    // A text instead of a list is the reason why the release is turned down. This comes before the
    // versions are compared, so even an old release with a bad file counts as a failed check.
    const files = usableFiles(release, input);
    if (typeof files === "string") return checkFailed(files);
    if (!isNewerRelease(release.version, version)) {
      return clear("up-to-date", UPDATE_MESSAGES.upToDate);
    }
    // Without a file that this platform can install, or without a yes from the installation, the
    // version is still offered, but with no file: the user then updates by hand.
    const file = files.find((each) => isInstallable(each, platform));
    const isOurs = file !== undefined && (await canInstallInPlace());
    pending = { version: release.version, file: isOurs ? file : undefined };
    return offer(pending);
  }

  // Either way `clear` also drops an offer from an earlier check.
  function checkFailed(reason: string): UpdateStatus {
    log(`check failed: ${reason}`);
    return isAskedFor
      ? clear("error", UPDATE_MESSAGES.checkFailed)
      : clear("unavailable", UPDATE_MESSAGES.unavailable);
  }

  async function canInstallInPlace(): Promise<boolean> {
    try {
      return await input.canInstallInPlace();
    } catch (error) {
      const reason = describe(error);
      log(
        `could not tell whether this install can update itself (${reason}); offering the manual download`,
      );
      return false;
    }
  }

  const offer = ({ version: availableVersion, file }: PendingRelease) =>
    publish("available", file ? UPDATE_MESSAGES.available : UPDATE_MESSAGES.manualOnly, {
      availableVersion,
    });

  async function download(): Promise<UpdateStatus> {
    if (downloading) return downloading;
    // `error` is accepted as well, so a failed download can be repeated without a new check, as
    // long as `pending` is there.
    if (!pending || !["available", "error"].includes(status.state)) return refuse();
    if (!pending.file) return offer(pending);
    downloading = load(pending.file, pending.version).finally(() => {
      downloading = undefined;
    });
    return downloading;
  }

  async function load(file: ReleaseFile, availableVersion: string): Promise<UpdateStatus> {
    const tell = (progress: number) =>
      publish("downloading", UPDATE_MESSAGES.downloading, { availableVersion, progress });
    // Told before the driver begins, because the reports below count only while the state is
    // `downloading`.
    tell(0);
    try {
      await driver.download(file, (percent) => {
        // 33.4 becomes 33, 150 becomes 100, and what is no finite number becomes 0.
        const progress = Number.isFinite(percent) ? clamp(Math.round(percent)) : 0;
        // Drops repeats of the same whole percent, and reports that come after the state has moved
        // on.
        if (status.state === "downloading" && progress !== status.progress) tell(progress);
      });
    } catch (error) {
      log(`download failed: ${describe(error)}`);
      return isDiskFull(error)
        ? publish("error", UPDATE_MESSAGES.diskFull, { availableVersion, isDiskFull: true })
        : publish("error", UPDATE_MESSAGES.error, { availableVersion });
    }
    return ready(UPDATE_MESSAGES.downloaded, availableVersion);
  }

  const ready = (message: string, availableVersion: string | null) =>
    publish("downloaded", message, { availableVersion, progress: 100 });

  // Leaves `pending` alone and keeps the version in view, so a refused install can be followed by
  // a download.
  const refuse = () =>
    publish("error", UPDATE_MESSAGES.refused, { availableVersion: status.availableVersion });

  async function install(): Promise<UpdateStatus> {
    if (isInstalling) return status;
    if (status.state !== "downloaded") return refuse();
    const { availableVersion } = status;
    // Set before the first await, so a second call in the meantime returns at once.
    isInstalling = true;
    let isEnding = false;
    try {
      // If the question fails, the answer counts as yes: Vantor doesn't end while jobs may be
      // running.
      if (await input.jobsRunning().catch(() => true)) {
        return ready(UPDATE_MESSAGES.jobsRunning, availableVersion);
      }
      isEnding = await driver.quitAndInstall();
      return isEnding ? status : ready(UPDATE_MESSAGES.downloaded, availableVersion);
    } catch (error) {
      log(`install failed: ${describe(error)}`);
      return publish("error", UPDATE_MESSAGES.error, { availableVersion });
    } finally {
      // Stays true only when Vantor is ending, which keeps later checks and installs from
      // beginning. After any other outcome the user can try again.
      isInstalling = isEnding;
    }
  }

  return {
    status: () => status,
    check,
    download,
    install,
    openDownloads: input.openDownloadsPage,
    /** Answers the way to stop listening. */
    onChange(listener: (status: UpdateStatus) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

const clamp = (percent: number) => Math.min(Math.max(percent, 0), 100);

/**
 * ENOSPC is a full disk, EDQUOT a used-up quota: for the user both mean that there is no room.
 */
function isDiskFull(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "ENOSPC" || code === "EDQUOT";
}

/** One line for the log. */
function describe(error: unknown): string {
  const text = error instanceof Error ? `${error.name}: ${error.message}` : "unknown error";
  // An error text may have several lines: "cut", a line break and "off" become "cut off". Anything
  // past 300 characters is dropped.
  return text.replace(/\s+/g, " ").slice(0, 300);
}
