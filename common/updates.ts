const UPDATE_STATES = [
  "unavailable",
  "checking",
  "up-to-date",
  "available",
  "downloading",
  "downloaded",
  "error",
] as const;
export type UpdateState = (typeof UPDATE_STATES)[number];

/** How far Vantor is with its own next version. */
export interface UpdateStatus {
  /** Updates can work in this build. */
  configured: boolean;
  state: UpdateState;
  /** The one that runs. */
  version: string;
  availableVersion: string | null;
  message: string;
  /** What was found can take the place of this installation. */
  installable: boolean;
  /** Why the update could not be completed. */
  isDiskFull?: boolean;
  /** Of the download, in whole percent. */
  progress: number | null;
}
