/*
 * Makes the view of the memory index from the document counts and the untyped status of the hosted
 * sync. The status is first reduced to plain fields, from which the tone, the time label and the
 * error text are derived. Missing counts mean that the engine is unreachable.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { REDACTED } from "../../../common/durable-text";
import {
  formatMemoryIndexInstant,
  type MemoryIndexView,
  SYNC_NEEDS_SIGN_IN,
} from "../../../common/memory-engine";
import { safeText } from "../../../common/safe-text";

const DETAIL_LENGTH = 240;
const DATE_LENGTH = 80;

/** As the hosted sync leaves it behind. */
interface SyncStatus {
  running: boolean;
  lastSuccess: string;
  /** Of a local index run that has ended, where the status tells of one. */
  lastLocalRun: string;
  error: string;
}

/** Nothing for the counts while the engine can't be reached. */
export function memoryIndexView(
  counts: ReadonlyMap<string, number> | undefined,
  syncStatus: unknown,
): MemoryIndexView {
  // Without counts the status is dropped as well, so an offline view shows no old error or running
  // sync. An empty map still counts as reachable, with zeros.
  const { running, lastSuccess, lastLocalRun, error } = readSyncStatus(counts && syncStatus);
  const count = (kind: string) => counts?.get(kind) ?? 0;
  const kinds = {
    blueprint: count("blueprint"),
    handoff: count("handoff"),
    plan: count("plan"),
    rule: count("rule"),
  };
  // A local run stands in only where no sync has ever succeeded; otherwise the label keeps the
  // time of the sync.
  const localOnly = lastSuccess === "" && lastLocalRun !== "";
  const tone = toneOf(counts !== undefined, running, error);
  return {
    reachable: counts !== undefined,
    tone,
    lastSynced: syncedLabel(localOnly ? lastLocalRun : lastSuccess),
    localOnly,
    hasLocalData: [...(counts?.values() ?? [])].some((each) => each > 0),
    counts: Object.entries(kinds)
      .map(([kind, number]) => `${kind}s: ${number}`)
      .join("  ·  "),
    ...kinds,
    detail: publicError(error),
    canSync: tone !== "working",
    remote: false,
  };
}

/**
 * The order decides: a running sync hides the error of the one before, which shows again only if
 * it is still there afterwards.
 */
function toneOf(reachable: boolean, running: boolean, error: string): MemoryIndexView["tone"] {
  if (!reachable) return "offline";
  if (running) return "working";
  return error === "" ? "online" : "error";
}

function readSyncStatus(status: unknown): SyncStatus {
  const fields = isPlainObject(status) ? status : {};
  const text = (value: unknown) => (isString(value) ? value.trim() : "");
  const run = fields.last_result;
  // A run counts only with an `index` object and an error that is null or left out; even an empty
  // text there rules it out.
  const hasRun = isPlainObject(run) && isPlainObject(run.index) && (run.error ?? null) === null;
  return {
    running: fields.running === true,
    lastSuccess: text(fields.last_success_at),
    lastLocalRun: hasRun ? text(fields.last_started_at) : "",
    error: text(fields.last_error),
  };
}

function publicError(error: string): string {
  if (error.toLowerCase().includes("401 unauthorized")) return SYNC_NEEDS_SIGN_IN;
  const text = safeText(error, DETAIL_LENGTH);
  return text === REDACTED ? "Sync status withheld" : text;
}

/** In local time. What names no zone is in UTC. */
export function syncedLabel(value: string): string {
  if (value.trim() === "") return "never";
  // "2024-05-01 10:00:00" becomes "2024-05-01T10:00:00Z", while a value ending in "+02:00" is
  // parsed unchanged. Without this, a time with no zone would be read as local time.
  const hasZone = /(?:z|[+-]\d\d:?\d\d)$/i.test(value);
  const time = new Date(hasZone ? value : `${value.replace(" ", "T")}Z`);
  return Number.isNaN(time.getTime())
    ? safeText(value, DATE_LENGTH)
    : formatMemoryIndexInstant(time);
}
