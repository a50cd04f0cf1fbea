export type FindingSeverity = "CRITICAL" | "REVIEW" | "INFO";
export type FindingStatus = "OPEN" | "EXCLUDED" | "EXCEPTED" | "ALLOW_ONCE";

/** Credential-like material in a file, as it is stored and shown: never with the value itself. */
export interface SafeguardFinding {
  /** Relative to the scanned folder, with "/" between the pieces. */
  path: string;
  rule_id: string;
  rule_name: string;
  severity: FindingSeverity;
  explanation: string;
  redacted_preview: string;
  fingerprint: string;
  status: FindingStatus;
  /** Counts from 1; 0 when the line is not known. */
  line: number;
}

export interface ScopeScanReport {
  ok: boolean;
  admission: "ADMITTED" | "PARTIALLY_ADMITTED" | "SCAN_ERROR";
  /** Empty when the scan ran. */
  error: string;
  critical: number;
  review: number;
  info: number;
  /** Open findings that the user should look at. */
  remaining: number;
  findings: SafeguardFinding[];
}

export interface ScopeFolderReport {
  root: string;
  scan: ScopeScanReport;
}

export interface SafeguardNotice {
  folderCount: number;
  fileCount: number;
  visible: boolean;
}

export interface SafeguardScopeEvent {
  notice: SafeguardNotice;
  reports: ScopeFolderReport[];
}

export interface FindingReference {
  root: string;
  path: string;
  /** 0 for none. */
  line: number;
}

export type FindingLocation =
  { rootId: string; relativePath: string; line: number } | { error: string };
