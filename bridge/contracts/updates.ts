import type { UpdateStatus } from "../../common/updates";

export interface UpdateRequests {
  "vantor:updates:status": () => UpdateStatus;
  "vantor:updates:check": () => UpdateStatus;
  "vantor:updates:download": () => UpdateStatus;
  /** Quits into the new version, or tells why not. */
  "vantor:updates:install": () => UpdateStatus;
  "vantor:updates:openDownloads": () => void;
}

export interface UpdateEvents {
  "vantor:updates:event": UpdateStatus;
}
