/*
 * Builds inline notices and governs how long they stay. `createInlineNotice` makes the element and
 * `setInlineNotice` puts it into a host in place of what was there. `createTimedNotice` draws
 * nothing itself: it calls the given `render` with a notice, or with none to take it away.
 */
import { el } from "./element";
import { icon } from "./icons";
import { leaveFocus } from "./keep-focus";

export interface InlineNoticeSpec {
  variant: "error" | "warning" | "success" | "info";
  title: string;
  description?: string;
}

const SUCCESS_NOTICE_MS = 4000;
/**
 * Screen readers announce an `alert` at once, a `status` when they next pause.
 */
const LOOKS = {
  error: { role: "alert", glyph: "alert" },
  warning: { role: "alert", glyph: "alert" },
  success: { role: "status", glyph: "check" },
  info: { role: "status", glyph: "info" },
} as const;

export function createInlineNotice(
  { variant, title, description }: InlineNoticeSpec,
  onDismiss?: () => void,
): HTMLElement {
  const { role, glyph } = LOOKS[variant];
  const text = el(
    "div",
    { className: "inline-notice-text" },
    el("strong", { className: "inline-notice-title" }, title),
  );
  if (description) text.append(el("p", { className: "inline-notice-description" }, description));
  const notice = el(
    "div",
    { className: `inline-notice inline-notice-${variant}`, role },
    el("span", { className: "inline-notice-icon" }, icon(glyph)),
    text,
  );
  if (onDismiss) {
    // Without `leaveFocus` the press would move the focus onto a button that may vanish with its
    // notice.
    const acts = { onclick: onDismiss, onmousedown: leaveFocus };
    const className = "icon-button inline-notice-dismiss";
    const looks = { type: "button", ariaLabel: "Dismiss", className } as const;
    notice.append(el("button", { ...looks, ...acts }, icon("close")));
  }
  return notice;
}

/** Shows the notice as all that the host holds; without one the host is empty and hidden. */
export function setInlineNotice(
  host: HTMLElement,
  spec?: InlineNoticeSpec | null,
  onDismiss?: () => void,
): void {
  host.replaceChildren(...(spec ? [createInlineNotice(spec, onDismiss)] : []));
  host.hidden = !spec;
}

/** A place for notices in which good news goes away by itself. */
export function createTimedNotice(render: (spec?: InlineNoticeSpec) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function show(spec?: InlineNoticeSpec) {
    // Clearing first keeps an older timer off the new notice: a success at 0 ms followed by an
    // error at 3000 ms would otherwise lose the error at 4000 ms.
    clearTimeout(timer);
    render(spec);
    // The timer calls `render` without an argument, which means no notice.
    if (spec?.variant === "success") timer = setTimeout(render, SUCCESS_NOTICE_MS);
  }

  return { show, clear: () => show() };
}
