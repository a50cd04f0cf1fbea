const THROTTLE_MS = 15_000;
const ACTIVITY_EVENTS = ["keydown", "pointerdown", "pointermove", "wheel", "touchstart"];

/** Tells the main process that the user is here, which keeps the keyring from locking itself. */
export function installActivityReporting(): void {
  let lastReport = Number.NEGATIVE_INFINITY;
  const note = ({ isTrusted }: Event) => {
    const now = performance.now();
    // What a script does is no sign of a user.
    if (!isTrusted || now - lastReport < THROTTLE_MS) return;
    lastReport = now;
    vantor.keyring.noteActivity();
  };
  for (const type of ACTIVITY_EVENTS) {
    window.addEventListener(type, note, { capture: true, passive: true });
  }
}
