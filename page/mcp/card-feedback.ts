import { createTimedNotice, type InlineNoticeSpec, setInlineNotice } from "../shell/notices";

export type CardFeedback = ReturnType<typeof createCardFeedback>;

/** The line of a card that tells what became of an action, or else what is wrong with its connection. */
export function createCardFeedback(host: HTMLElement) {
  let shown: InlineNoticeSpec | undefined;
  let stored: InlineNoticeSpec | undefined;
  /** What stands there is known from the connection: no action has put it there. */
  let isStored = true;

  const notice = createTimedNotice((next) => {
    // Once good news has had its time, what is wrong with the connection can be told again.
    shown = next ?? (isStored ? undefined : stored);
    isStored ||= !next;
    setInlineNotice(host, shown, shown?.variant === "info" ? undefined : dismiss);
  });

  function dismiss() {
    isStored = true;
    notice.clear();
  }

  function show(spec: InlineNoticeSpec) {
    isStored = false;
    notice.show(spec);
  }

  return {
    show,
    progress: (title: string) => show({ variant: "info", title }),
    success: (title: string) => show({ variant: "success", title }),

    /** Gives way to whatever an action has to say. */
    showStored(spec: InlineNoticeSpec | null) {
      stored = spec ?? undefined;
      // Said again, it would be read out again.
      if (!isStored || JSON.stringify(stored) === JSON.stringify(shown)) return;
      notice.show(stored);
    },
  };
}
