/** How a chat stands, for the marks beside the list. */
export interface RailRow {
  id: string;
  busy: boolean;
  phase: string;
}

export type RailKind = "working" | "attention" | "queued" | "paused" | "failed" | "done" | "idle";

const ATTENTION = /approval|question|waiting for user|conflict|sign-in|input|authenticat/i;
/**
 * For busy chats the first match wins: "Waiting for approval" gives attention, while "Working"
 * matches none and falls back to working.
 */
const BUSY_KINDS: readonly [kind: RailKind, signs: RegExp][] = [
  ["attention", ATTENTION],
  ["queued", /queue|starting conversation|waiting for execution/i],
  ["paused", /paus/i],
];
const FAILED = /^(?:failed|timed out|disconnected|connection error)/i;
/** Failures show until the user has seen them, also when nobody saw them happen. */
const STICKY = /^(?:failed|timed out|disconnected|connection error|sign-in)/i;

const LABELS: Record<RailKind, string> = {
  working: "Working",
  attention: "Needs Attention",
  queued: "Queued",
  paused: "Paused",
  failed: "Failed",
  done: "Done",
  idle: "",
};

/** Remembers what the user has seen of the chats that are not on show. */
export function createChatRail() {
  // The signature at the last look. A chat without an entry counts as changed when it is first
  // observed, unless `prime` has entered it.
  const seen = new Map<string, string>();
  // Phases that idle chats reached while not on show.
  const pending = new Map<string, string>();
  // Phases the user has already seen; a mark with the same phase stays off.
  const dismissed = new Map<string, string>();
  const signature = ({ busy, phase }: RailRow) => (busy ? "busy" : phase);

  function acknowledge(id: string) {
    const last = seen.get(id);
    // "busy" is a signature and no phase, so there is nothing to dismiss for a chat last seen
    // running.
    const phase = pending.get(id) ?? (last === "busy" ? "" : last);
    pending.delete(id);
    if (phase) dismissed.set(id, phase);
  }

  return {
    /** For chats that ended before the window opened. */
    prime(rows: readonly RailRow[]) {
      for (const row of rows) {
        seen.set(row.id, signature(row));
        pending.delete(row.id);
        if (row.phase !== "") dismissed.set(row.id, row.phase);
      }
    },
    observe(rows: readonly RailRow[], activeId: string | undefined) {
      for (const row of rows) {
        const [before, now] = [seen.get(row.id), signature(row)];
        // A change makes the old dismissal void. After a seen "Completed", a new run clears it,
        // and the next "Completed" is marked again.
        if (before !== undefined && before !== now) dismissed.delete(row.id);
        if (row.busy || row.phase.trim() === "") pending.delete(row.id);
        else if (before !== now) pending.set(row.id, row.phase);
        seen.set(row.id, now);
        if (row.id !== activeId) continue;
        pending.delete(row.id);
        // The chat on show counts as seen at once, so its result leaves no mark when the user
        // moves to another chat.
        if (!row.busy && row.phase !== "") dismissed.set(row.id, row.phase);
      }
    },
    acknowledge,
    /** What the mark of the chat shows. */
    kindOf(row: RailRow): RailKind {
      if (row.busy) return classifyChatRuntime(true, row.phase);
      // Without a pending phase only sticky ones count: "Failed" still shows, "Completed" does
      // not.
      const phase = pending.get(row.id) ?? (STICKY.test(row.phase) ? row.phase : "");
      const isHeld = phase.trim() !== "" && phase !== dismissed.get(row.id);
      return isHeld ? classifyChatRuntime(false, phase) : "idle";
    },
  };
}

/**
 * Failure is tested before attention, so an idle "Failed: sign-in" is failed although it also
 * matches the attention signs.
 */
function classifyChatRuntime(busy: boolean, phase: string): RailKind {
  if (busy) return BUSY_KINDS.find(([, signs]) => signs.test(phase))?.[0] ?? "working";
  if (FAILED.test(phase)) return "failed";
  if (/^(?:completed|done)$/i.test(phase)) return "done";
  return ATTENTION.test(phase) ? "attention" : "idle";
}

export function railLabel(kind: RailKind): string {
  return LABELS[kind];
}

export function railTooltip(kind: RailKind, phase: string): string {
  const text = phase.trim();
  if (kind === "attention") {
    if (/approval/i.test(text)) return "Broker approval required";
    if (/conflict/i.test(text)) return "Conflict requires review";
    if (/question|waiting for user/i.test(text)) return "Needs your input";
  }
  // Attention and failure show their own phase text when there is one, the other kinds their fixed
  // label.
  return ((kind === "attention" || kind === "failed") && text) || LABELS[kind];
}
