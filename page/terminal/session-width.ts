import { elements } from "../shell/elements";

const SMALLEST = 160;
/** In pixels, for each press of an arrow key. */
const KEY_STEP = 16;

/** Lets the user make the session list wider. It lasts as long as the page. */
export function bindSessionWidth(): void {
  const { workspace, resizer, list } = elements({
    workspace: "#terminal-workspace",
    resizer: "#terminal-session-resizer",
    list: "#terminal-session-list",
  });
  let width: number | undefined;

  function clamp(wanted: number) {
    const room = workspace.clientWidth || wanted + SMALLEST;
    const largest = Math.max(SMALLEST, room - SMALLEST);
    return Math.min(largest, Math.max(SMALLEST, Math.round(wanted)));
  }

  /** A narrow panel shows less than what was chosen, and a wide one that again. */
  function show() {
    const shown = width === undefined ? list.offsetWidth : clamp(width);
    if (width !== undefined) {
      workspace.style.setProperty("--terminal-sessions-width", `${shown}px`);
    }
    resizer.ariaValueNow = String(shown);
  }

  function set(wanted: number) {
    width = clamp(wanted);
    show();
  }

  new ResizeObserver(show).observe(workspace);

  resizer.addEventListener("keydown", (event) => {
    const step = { ArrowLeft: KEY_STEP, ArrowRight: -KEY_STEP }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    set(list.offsetWidth + step);
  });

  resizer.addEventListener("pointerdown", (press) => {
    if (press.button !== 0 || resizer.dataset.resizing) return;
    press.preventDefault();
    const start = list.offsetWidth;
    const ended = new AbortController();
    const { signal } = ended;
    const follow = ({ clientX }: PointerEvent) => set(start - (clientX - press.clientX));
    function end(event: PointerEvent) {
      ended.abort();
      delete resizer.dataset.resizing;
      follow(event);
    }
    resizer.dataset.resizing = "true";
    resizer.setPointerCapture(press.pointerId);
    resizer.addEventListener("pointermove", follow, { signal });
    resizer.addEventListener("pointerup", end, { signal });
    resizer.addEventListener("pointercancel", end, { signal });
  });
}
