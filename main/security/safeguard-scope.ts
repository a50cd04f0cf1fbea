import { realpath, stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { silentFoldersBelow } from "../../base/folder-probe";
import { hasTraversal } from "../../base/path-containment";
import { isPlainObject } from "../../common/checks";
import {
  type FindingLocation,
  type FindingReference,
  openFileCount,
  type SafeguardScopeEvent,
  type ScopeFolderReport,
  scopeScanReport,
} from "../../common/safeguard-findings";
import { stableHash } from "../../common/secrets/stable-hash";
import type { ProjectRoot } from "../projects/project-roots";
import { existingFolder, isInside, pathKey } from "../projects/root-jail";
import type { FolderScanOutcome, FolderScanRequest, ScopeFolderState } from "./folder-scan";
import { createSafeguardStore, EMPTY_FOLDER, type SafeguardScopeStore } from "./safeguard-store";

interface SafeguardScanPolicy {
  enabled: boolean;
  patterns: readonly string[];
}

interface SafeguardScopeInput {
  userDataRoot: string;
  /** Asked before every folder. */
  policy(): Promise<SafeguardScanPolicy>;
  /** The folders that agents may be given. */
  grantedRoots(): Promise<readonly string[]>;
  loadProjects(): Promise<readonly ProjectRoot[]>;
  scanFolder(request: FolderScanRequest): Promise<FolderScanOutcome>;
  onChange(event: SafeguardScopeEvent): void;
}

export type SafeguardScopeHost = ReturnType<typeof createSafeguardScopeHost>;

/** Another text makes every file be read again: change it with the detectors. */
const DETECTOR_VERSION = "3";

/** Scans the granted folders in the background, one at a time, and keeps what is open in them. */
export function createSafeguardScopeHost(input: SafeguardScopeInput) {
  const store = createSafeguardStore(input.userDataRoot);
  /** Folders with open findings, by key. */
  const reports = new Map<string, ScopeFolderReport>();
  /** In the order in which they wait. */
  const waiting = new Map<string, string>();
  let isRunning = false;

  function state(): SafeguardScopeEvent {
    const rows = [...reports.values()];
    const fileCount = rows.reduce((sum, { scan }) => sum + openFileCount(scan.findings), 0);
    const notice = { folderCount: rows.length, fileCount, visible: fileCount > 0 };
    return { notice, reports: rows };
  }

  const publish = () => input.onChange(state());

  function queue(folder: string) {
    const key = folderKey(folder);
    if (!waiting.has(key)) waiting.set(key, folder);
    void run();
  }

  async function run() {
    if (isRunning) return;
    isRunning = true;
    for (const [key, folder] of waiting) {
      // Out of the list first: a request during the scan queues the folder again.
      waiting.delete(key);
      try {
        await scan(key, folder);
      } catch (error) {
        console.warn(`${folder} could not be scanned for credentials:`, error);
      }
    }
    isRunning = false;
  }

  async function scan(key: string, root: string) {
    const policy = await input.policy();
    const previous = previousState((await store.load()).folders, key);
    const outcome = policy.enabled
      ? await input.scanFolder({
          folder: root,
          previous,
          policyKey: policyKey(policy),
          silentFolders: await silentFoldersBelow(root),
        })
      : { state: { ...previous, findings: [], cache: {} } };
    if ("state" in outcome) {
      await store.update((current) => ({
        ...current,
        folders: { ...current.folders, [key]: outcome.state },
      }));
    }
    // It may have been taken back during the scan.
    const isGranted = (await grantedFolders()).has(key);
    const findings = "state" in outcome && isGranted ? outcome.state.findings : [];
    if (openFileCount(findings) > 0) reports.set(key, { root, scan: scopeScanReport(findings) });
    else reports.delete(key);
    publish();
  }

  /** The granted folders that are there, by key. */
  async function grantedFolders(): Promise<Map<string, string>> {
    const roots = await Promise.all((await input.grantedRoots()).map(existingFolder));
    return new Map(
      roots.filter((root) => root !== undefined).map((root) => [folderKey(root), root]),
    );
  }

  async function rescanAll(): Promise<void> {
    const granted = await grantedFolders();
    for (const key of reports.keys()) if (!granted.has(key)) reports.delete(key);
    publish();
    for (const folder of granted.values()) queue(folder);
  }

  return {
    state,
    /** Settles when the folders wait for their scan. */
    rescanAll,
    /** Looks into no folder but the granted ones, whoever asks for it. */
    async rescanRoot(root: string): Promise<void> {
      const folder = await existingFolder(root);
      if (folder === undefined) {
        if (reports.delete(folderKey(root))) publish();
      } else if ((await grantedFolders()).has(folderKey(folder))) queue(folder);
    },
    openFinding: (finding: FindingReference) => locateFinding(finding, input.loadProjects),
  };
}

function folderKey(folder: string): string {
  return pathKey(folder).split(sep).join("/");
}

/**
 * Older stores have every key in lower case. The user's lists are taken over from there, the cache
 * is not: it may be that of another folder.
 */
function previousState(folders: SafeguardScopeStore["folders"], key: string): ScopeFolderState {
  return folders[key] ?? { ...EMPTY_FOLDER, ...folders[key.toLowerCase()], cache: {} };
}

function policyKey({ enabled, patterns }: SafeguardScanPolicy): string {
  const lines = patterns.map((pattern) => `p:${pattern.toLowerCase()}`);
  return stableHash([DETECTOR_VERSION, enabled ? "on" : "off", ...lines].join("\n"));
}

/** The file of a finding as the editor can open it: within the innermost project that has it. */
async function locateFinding(
  { root, path, line }: FindingReference,
  loadProjects: () => Promise<readonly ProjectRoot[]>,
): Promise<FindingLocation> {
  const file = await existingFile(root, path);
  if (file === undefined) {
    return { error: "That file is no longer present in the scanned folder." };
  }
  const projects = await Promise.all(
    (await loadProjects()).map(async ({ id, path }) => ({ id, real: await existingFolder(path) })),
  );
  let innermost: { id: string; real: string } | undefined;
  for (const { id, real } of projects) {
    if (real === undefined || !isInside(real, file)) continue;
    if (!innermost || real.length > innermost.real.length) innermost = { id, real };
  }
  if (!innermost) {
    return { error: "Open a project folder that contains this file to edit it in Vantor." };
  }
  const relativePath = relative(innermost.real, file).split(sep).join("/");
  return { rootId: innermost.id, relativePath, line };
}

async function existingFile(root: string, path: string): Promise<string | undefined> {
  try {
    const file = await realpath(join(await realpath(root), path));
    return (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}

export function parseFindingReference(payload: unknown): FindingReference {
  if (isPlainObject(payload)) {
    const { root, path, line } = payload;
    const isText = [root, path].every((text) => typeof text === "string" && !text.includes("\0"));
    if (isText && root !== "" && !hasTraversal(path as string)) {
      return {
        root: root as string,
        path: path as string,
        line: Number.isFinite(line) ? Math.max(0, Math.floor(line as number)) : 0,
      };
    }
  }
  throw new Error("Rejected Dozo Zodod open request");
}

/** The one folder to scan, or nothing for all of them. */
export function parseRescanRequest(payload: unknown): string | undefined {
  if (payload === undefined || payload === null) return undefined;
  if (isPlainObject(payload)) {
    const { root } = payload;
    if (root === undefined) return undefined;
    if (typeof root === "string" && root !== "" && !root.includes("\0")) return root;
  }
  throw new Error("Rejected Dozo Zodod rescan request");
}
