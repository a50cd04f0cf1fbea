import { createTimedNotice, type InlineNoticeSpec, setInlineNotice } from "../shell/notices";

export type CardFeedback = ReturnType<typeof createCardFeedback>;

/** The line of a card that tells what became of an action, or else what is wrong with its connection. */
export function createCardFeedback(host: HTMLElement) {
  let shown: InlineNoticeSpec | undefined;
  /** What stands there is known from the connection: no action has put it there. */
  let isStored = true;

  const notice = createTimedNotice((spec) => {
    shown = spec;
    isStored ||= !spec;
    const isProgress = spec?.variant === "info";
    setInlineNotice(host, spec, isProgress ? undefined : notice.clear);
  });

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
      // Said again, it would be read out again.
      if (!isStored || JSON.stringify(spec ?? undefined) === JSON.stringify(shown)) return;
      notice.show(spec ?? undefined);
    },
  };
}
