import { lstat, readdir, readFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { READ_PLAIN_FILE } from "../../base/pinned-folder";
import {
  type FindingStatus,
  fingerprintFor,
  type SafeguardFinding,
  safeguardRule,
} from "../../common/safeguard-findings";
import { classifyFileFindings, type DetectorFinding } from "../../common/secrets/secret-detectors";

/** What is kept of a folder between scans. */
export interface ScopeFolderState {
  findings: SafeguardFinding[];
  /** Paths or file names whose findings are "EXCLUDED". */
  exclusions: string[];
  /** Fingerprints whose findings are "EXCEPTED". */
  exceptions: string[];
  /** Fingerprints whose findings are "ALLOW_ONCE". */
  allow_once: string[];
  /** By path. A file that still looks the same is not read again. */
  cache: Record<string, ScopeCacheEntry>;
}

export interface ScopeCacheEntry {
  size: number;
  /** Milliseconds since the epoch, with fractions. */
  modified: number;
  policy_key: string;
  findings: SafeguardFinding[];
}

export interface FolderScanRequest {
  folder: string;
  previous: ScopeFolderState;
  policyKey: string;
  /** Folders that lie on disks which don't answer. */
  silentFolders: ReadonlySet<string>;
}

export type FolderScanOutcome = { state: ScopeFolderState } | { error: string };

const MAX_FILES = 2000;
const MAX_FILE_BYTES = 256 * 1024;
/** A folder may be made to hold hundreds of thousands: past these, each file shows its first. */
const MAX_FULL_FINDINGS = 5000;
const SKIPPED_FOLDERS = [
  ".git",
  "node_modules",
  "bin",
  "obj",
  "dist",
  "build",
  ".vs",
  ".next",
  "__pycache__",
];

/** Looks through a folder for credentials. Links are not followed. */
export async function scanFolder(request: FolderScanRequest): Promise<FolderScanOutcome> {
  const { folder, previous, silentFolders } = request;
  const findings: SafeguardFinding[] = [];
  const cache: [path: string, scan: ScopeCacheEntry][] = [];
  let scanned = 0;
  const folders = [folder];
  for (let next = folders.pop(); next !== undefined && scanned < MAX_FILES; next = folders.pop()) {
    const entries = await readdir(next, { withFileTypes: true }).catch(() => undefined);
    if (!entries) {
      if (next === folder) return { error: "Dozo Zodod could not read this folder." };
      continue;
    }
    for (const entry of entries) {
      if (scanned === MAX_FILES) break;
      const path = join(next, entry.name);
      if (entry.isDirectory()) {
        const isSkipped = SKIPPED_FOLDERS.includes(entry.name.toLowerCase());
        if (!isSkipped && !silentFolders.has(path)) folders.push(path);
      } else if (entry.isFile()) {
        const stats = await lstat(path).catch(() => undefined);
        if (!stats?.isFile() || stats.size > MAX_FILE_BYTES) continue;
        scanned += 1;
        const key = relative(folder, path).split(sep).join("/");
        const scan = await scanFile(request, path, key, stats.size, stats.mtimeMs);
        if (!scan) continue;
        if (scan.findings.length <= Math.max(0, MAX_FULL_FINDINGS - findings.length)) {
          findings.push(...scan.findings);
          cache.push([key, scan]);
        } else {
          // Out of the cache: the file is read again, and shows everything once there is room.
          findings.push(...scan.findings.filter(({ status }) => status === "OPEN").slice(0, 1));
        }
      }
    }
  }
  return { state: { ...previous, findings, cache: Object.fromEntries(cache) } };
}

async function scanFile(
  { previous, policyKey }: FolderScanRequest,
  path: string,
  key: string,
  size: number,
  modified: number,
): Promise<ScopeCacheEntry | undefined> {
  const known = Object.hasOwn(previous.cache, key) ? previous.cache[key] : undefined;
  if (known?.size === size && known.modified === modified && known.policy_key === policyKey) {
    const findings = known.findings.map((finding) => withStatus(finding, previous));
    return { ...known, findings };
  }
  const text = await readFile(path, { encoding: "utf8", ...READ_PLAIN_FILE }).catch(
    () => undefined,
  );
  if (text === undefined || text.includes("\0")) return undefined;
  const findings = classifyFileFindings(text).map((finding) =>
    withStatus(toSafeguardFinding(key, finding), previous),
  );
  return { size, modified, policy_key: policyKey, findings };
}

/** A detector's hit as the user sees it. */
export function toSafeguardFinding(path: string, finding: DetectorFinding): SafeguardFinding {
  const { detector_id, redacted_preview, content_hash, line } = finding;
  return {
    path,
    rule_id: detector_id,
    ...safeguardRule(detector_id),
    redacted_preview,
    fingerprint: fingerprintFor(detector_id, path, content_hash),
    status: "OPEN",
    line,
  };
}

function withStatus(finding: SafeguardFinding, state: ScopeFolderState): SafeguardFinding {
  return { ...finding, status: statusOf(finding, state) };
}

function statusOf(
  { path, fingerprint }: SafeguardFinding,
  { exclusions, exceptions, allow_once }: ScopeFolderState,
): FindingStatus {
  const isExcluded = exclusions.some((excluded) =>
    `/${path.toLowerCase()}`.endsWith(`/${excluded.toLowerCase()}`),
  );
  if (isExcluded) return "EXCLUDED";
  if (exceptions.includes(fingerprint)) return "EXCEPTED";
  return allow_once.includes(fingerprint) ? "ALLOW_ONCE" : "OPEN";
}
