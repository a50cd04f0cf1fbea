type FindingSeverity = "CRITICAL" | "REVIEW" | "INFO";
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

interface ScopeScanReport {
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

type Rule = Pick<SafeguardFinding, "rule_name" | "severity" | "explanation">;

const CLOUD_KEY = "This value matches the structure expected for a cloud access key.";

const RULES: Record<string, Rule> = {
  "content.provider_credential": critical(
    "Possible API credential",
    "This value matches the shape of a provider API credential.",
  ),
  "content.private_key_pem": critical(
    "Possible private key",
    "This file contains a private key header.",
  ),
  "content.cloud_access_key": critical("Possible cloud access key", CLOUD_KEY),
  "content.aws_secret_access_key": critical("Possible cloud secret key", CLOUD_KEY),
  "content.aws_session_token": critical("Possible cloud session token", CLOUD_KEY),
  "content.connection_string": critical(
    "Possible connection string",
    "This value is a connection string that includes a credential.",
  ),
  "content.named_secret": review(
    "Possible secret assignment",
    "A secret-shaped assignment uses a live-looking value.",
  ),
  "content.hardcoded_credential": critical(
    "Hardcoded credential",
    "A plaintext credential value is embedded directly in the file.",
  ),
  "content.hardcoded_credential_fallback": critical(
    "Hardcoded credential fallback",
    "A plaintext fallback credential is embedded directly in the file.",
  ),
  "content.jwt": review("Possible token", "This value resembles a signed token."),
  "content.high_entropy": review(
    "Possible high-entropy token",
    "This value is a high-entropy token that may be a credential.",
  ),
};

const PROTECTED_PATH = critical(
  "Protected credential file",
  "This filename is treated as credential material. Its contents stay unavailable until you review it.",
);

const OTHER = review(
  "Possible credential",
  "A deterministic local detector matched possible secret content.",
);

function critical(rule_name: string, explanation: string): Rule {
  return { rule_name, severity: "CRITICAL", explanation };
}

function review(rule_name: string, explanation: string): Rule {
  return { rule_name, severity: "REVIEW", explanation };
}

/** How a rule is told to the user. */
export function safeguardRule(ruleId: string): Rule {
  if (Object.hasOwn(RULES, ruleId)) return RULES[ruleId] ?? OTHER;
  return ruleId.startsWith("path.") ? PROTECTED_PATH : OTHER;
}

/** Equal for the same secret in the same file, whenever and on whichever line it is found. */
export function fingerprintFor(ruleId: string, path: string, contentHash: string): string {
  return [ruleId.toLowerCase(), path.toLowerCase(), contentHash].join("\n");
}

export function openScopeFindings(findings: readonly SafeguardFinding[]): SafeguardFinding[] {
  return findings.filter(({ status }) => status === "OPEN");
}

export function openFileCount(findings: readonly SafeguardFinding[]): number {
  const paths = openScopeFindings(findings).map(({ path }) => path.trim().toLowerCase());
  return new Set(paths.filter(Boolean)).size;
}

/** The report of a scan that ran, or of one that failed with an error. */
export function scopeScanReport(
  findings: readonly SafeguardFinding[],
  error = "",
): ScopeScanReport {
  const count = (severity: FindingSeverity) =>
    findings.filter((finding) => finding.severity === severity).length;
  const remaining = openScopeFindings(findings).filter(({ severity }) => severity !== "INFO");
  const admission = remaining.length > 0 ? "PARTIALLY_ADMITTED" : "ADMITTED";
  return {
    ok: error === "",
    admission: error === "" ? admission : "SCAN_ERROR",
    error,
    critical: count("CRITICAL"),
    review: count("REVIEW"),
    info: count("INFO"),
    remaining: remaining.length,
    findings: [...findings],
  };
}
