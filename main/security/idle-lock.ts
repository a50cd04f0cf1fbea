import { isOneOf } from "../../common/checks";
import { DEFAULT_IDLE_LOCK_MINUTES, IDLE_LOCK_MINUTE_OPTIONS } from "../../common/settings";
import type { PowerEvent } from "../../desktop/desktop";

export type IdleLock = ReturnType<typeof createIdleLock>;

/** Locks the keyring when the user has been away for long enough, and when the system sleeps. */
export function createIdleLock(isUnlocked: () => boolean, lock: () => void) {
  let minutes: number = DEFAULT_IDLE_LOCK_MINUTES;
  let lastActivity = performance.now();
  let timer: NodeJS.Timeout | undefined;

  const stop = () => clearTimeout(timer);

  function schedule() {
    stop();
    if (minutes === 0 || !isUnlocked()) return;
    timer = setTimeout(lockWhenIdle, Math.max(0, idleUntil() - performance.now())).unref();
  }

  const idleUntil = () => lastActivity + minutes * 60_000;

  function lockWhenIdle() {
    // Timers may fire a little early.
    if (performance.now() < idleUntil()) schedule();
    else if (isUnlocked()) lock();
  }

  function noteActivity() {
    lastActivity = performance.now();
    schedule();
  }

  function lockNow() {
    stop();
    if (isUnlocked()) lock();
  }

  return {
    /** The user was active, or has just unlocked the keyring. */
    noteActivity,
    /** 0 never locks. The idle time starts anew. */
    setMinutes(value: number) {
      minutes = isOneOf(value, IDLE_LOCK_MINUTE_OPTIONS) ? value : DEFAULT_IDLE_LOCK_MINUTES;
      noteActivity();
    },
    lockNow,
    dispose: stop,
  };
}

/** Each of these locks at once. Waking up too: the system may not have said that it would sleep. */
export const LOCKING_POWER_EVENTS: readonly PowerEvent[] = ["suspend", "lock-screen", "resume"];
