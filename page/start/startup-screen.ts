import { WAS_UPDATED } from "../../common/was-updated";
import { createInlineNotice } from "../shell/notices";
import { findElement } from "../shell/page-regions";
import { userText } from "../shell/user-text";

const FADE_MS = 180;

/** Above all that the window shows, in the place of the last one. */
export function showFailure(notice: HTMLElement): void {
  document.querySelector(".startup-failure")?.remove();
  notice.classList.add("startup-failure");
  document.body.append(notice);
}

/**
 * A package can be updated while Vantor runs. Its next window then has the new version's page, which may
 * ask for what the running main process doesn't know.
 */
export async function tellOfUpdate(pageVersion: string | undefined): Promise<void> {
  const running = await vantor.updates.status().catch(() => undefined);
  if (!running?.configured || running.version === pageVersion) return;
  const notice = createInlineNotice({ variant: "warning", title: WAS_UPDATED }, () =>
    notice.remove(),
  );
  showFailure(notice);
}

/**
 * The screen that covers the window until it is ready. It goes away once: faded when all went well,
 * at once when anything failed, also something that nobody expected.
 */
export function guardStartup() {
  const guard = new AbortController();

  function dismiss(state: "ready" | "failed") {
    if (guard.signal.aborted) return;
    guard.abort();
    const screen = findElement("#startup-screen");
    if (!screen) return;
    screen.dataset.state = state;
    const hide = () => {
      screen.hidden = true;
    };
    if (state === "failed" || matchMedia("(prefers-reduced-motion: reduce)").matches) {
      hide();
      return;
    }
    const fade = screen.animate(
      { opacity: [1, 0] },
      { duration: FADE_MS, easing: "ease-out", fill: "forwards" },
    );
    fade.onfinish = hide;
    fade.oncancel = hide;
  }

  const { signal } = guard;
  window.addEventListener("error", () => dismiss("failed"), { signal });
  window.addEventListener("unhandledrejection", () => dismiss("failed"), { signal });

  return {
    complete: () => dismiss("ready"),
    /** What has been built so far stays and works; the user reads what is missing. */
    fail(error: unknown) {
      console.error(error);
      dismiss("failed");
      const title = "Vantor could not start completely";
      showFailure(createInlineNotice({ variant: "error", title, description: userText(error) }));
    },
  };
}
