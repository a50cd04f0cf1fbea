import {
  formatMemoryIndexInstant,
  type MemoryIndexView,
  SYNC_NEEDS_SIGN_IN,
} from "../../common/memory-engine";

/** Before the first answer, and when there is none. */
export const NO_INDEX: MemoryIndexView = {
  reachable: false,
  tone: "offline",
  lastSynced: "never",
  localOnly: false,
  hasLocalData: false,
  counts: "",
  blueprint: 0,
  handoff: 0,
  plan: 0,
  rule: 0,
  detail: "",
  canSync: true,
  remote: false,
};

export interface MemoryChromeState {
  index: MemoryIndexView;
  /** The user's own run, which the index knows nothing of until it ends. */
  isRunning: boolean;
  /** Why the last run came to nothing; empty when it did not. */
  failure: string;
  /** Why the last run sent nothing to the hosted memory. */
  notice: string;
  /** When the last local run ended, in ISO-8601. */
  lastIndexedAt: string | null;
}

interface MemoryChromeView {
  tone: MemoryIndexView["tone"];
  /** What the dot stands for. */
  status: string;
  /** Nothing while a run is under way. */
  label?: string;
  action: "syncing…" | "sync now" | "index now";
  actionLabel: string;
  tip: string;
  canAct: boolean;
  /** Empty while nobody knows them. */
  counts: string;
}

export function presentMemoryChrome(state: MemoryChromeState): MemoryChromeView {
  const { index, isRunning, failure, notice } = state;
  const { remote, canSync, reachable, counts } = index;
  const tone = toneOf(state);
  const isWorking = tone === "working";
  const isToldNotice = notice !== "" && tone !== "error" && !isWorking;
  const status = statusOf(state, tone);
  const usualTip = remote
    ? "Index local files, then sync the local database with remote"
    : "Refresh the local Memory index";
  return {
    tone,
    status: isToldNotice ? `${status}. ${notice}` : status,
    ...(!isWorking && { label: failure || labelOf(state) }),
    action: isWorking ? "syncing…" : remote ? "sync now" : "index now",
    actionLabel: remote || isWorking ? "Sync now" : "Index local Memory now",
    tip: isToldNotice ? notice : usualTip,
    canAct: canSync && !isRunning,
    counts: reachable ? counts : "",
  };
}

function toneOf({ index, isRunning, failure }: MemoryChromeState): MemoryIndexView["tone"] {
  if (isRunning) return "working";
  if (failure !== "") return "error";
  // Who is not signed in has a card of its own for that.
  if (index.detail === SYNC_NEEDS_SIGN_IN) return index.hasLocalData ? "online" : "offline";
  return index.tone;
}

function statusOf({ index, failure }: MemoryChromeState, tone: MemoryIndexView["tone"]): string {
  if (failure === "" && index.detail === SYNC_NEEDS_SIGN_IN) {
    return "Local index available; account connectivity is shown in the Memory header";
  }
  const names = { online: "Online", working: "Syncing", offline: "Offline", error: "Error" };
  return (tone === "error" && (failure || index.detail)) || names[tone];
}

function labelOf({ index, lastIndexedAt }: MemoryChromeState): string {
  const { tone, detail, localOnly, lastSynced } = index;
  if (tone === "error" && detail !== "") return detail;
  if (!localOnly && lastSynced !== "never") return `Last synced: ${lastSynced}`;
  const indexed = new Date(lastIndexedAt ?? "");
  const isKnown = !Number.isNaN(indexed.getTime());
  return `Local index: ${isKnown ? formatMemoryIndexInstant(indexed) : lastSynced}`;
}
