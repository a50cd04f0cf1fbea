import { APP_KEEP_UNSAVED_CHANNEL, APP_UNSAVED_BEFORE_CRASH_CHANNEL } from "../../bridge/channels";
import { isPlainObject, isString } from "../../common/checks";
import type { DesktopWindow } from "../../desktop/desktop";
import { handle, ignored } from "./requests";

type Texts = Readonly<Record<string, string>>;

/**
 * Keeps what the user has typed and not saved for the page that follows when a window's page crashes,
 * and for no other. It stays in memory: what was never saved may be meant for nobody.
 */
export function registerUnsavedRequests(): void {
  const keptByWindow = new WeakMap<DesktopWindow, { texts: Texts }>();

  function keptOf(window: DesktopWindow) {
    const known = keptByWindow.get(window);
    if (known) return known;
    const kept: { texts: Texts } = { texts: {} };
    keptByWindow.set(window, kept);
    window.onPageDestroyed(() => {
      if (window.destroyed || !window.followsCrash) kept.texts = {};
    });
    return kept;
  }

  handle(APP_KEEP_UNSAVED_CHANNEL, parseTexts, (texts, { window }) => {
    if (!window) return;
    const kept = keptOf(window);
    const before = kept.texts;
    kept.texts = Object.fromEntries(
      Object.entries(texts).map(([name, text]) => [name, text ?? before[name] ?? ""]),
    );
  });
  handle(APP_UNSAVED_BEFORE_CRASH_CHANNEL, ignored, (_request, { window }) =>
    window?.followsCrash ? keptOf(window).texts : null,
  );
}

function parseTexts(payload: unknown): Record<string, string | null> {
  const isText = (text: unknown) => text === null || isString(text);
  if (isPlainObject(payload) && Object.values(payload).every(isText)) {
    return payload as Record<string, string | null>;
  }
  throw new Error("Rejected unsaved texts");
}
