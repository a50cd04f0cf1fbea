import { el } from "../shell/element";
import { icon } from "../shell/icons";
import { requireElement } from "../shell/page-regions";
import { railRow } from "./chat-phase";
import { type createChatRail, type RailKind, railLabel, railTooltip } from "./chat-rail";
import type { ChatState, PanelState } from "./chat-state";

/** Half of a mark, in pixels. It shows only where all of it lies beside the list. */
const HALF = 8;

const ICONS = {
  working: "spinner",
  attention: "alert",
  queued: "clock",
  paused: "pause",
  failed: "close",
  done: "check",
} as const satisfies Record<Exclude<RailKind, "idle">, string>;

/** The marks between the divider and the rows: where the open chat stands, and what is new in the others. */
export function createRailMarks(
  panel: PanelState,
  list: HTMLElement,
  rail: ReturnType<typeof createChatRail>,
) {
  /** Hangs at the divider beside the list, at the row of the open chat. */
  const marker = requireElement("#chats-active-marker");
  const marks = new Map<string, HTMLButtonElement>();
  const divider = marker.parentElement;
  let drawn = "";
  /** The chats that have a row. */
  let chats = new Map<string, ChatState>();
  marker.replaceChildren(icon("chevron"));

  function place() {
    const visible = list.hidden ? undefined : list.getBoundingClientRect();
    const top = divider?.getBoundingClientRect().top ?? 0;
    const wanted = new Set<string>();
    marker.hidden = true;

    for (const row of list.querySelectorAll<HTMLElement>("[data-conversation-id]")) {
      const chat = chats.get(row.dataset.conversationId ?? "");
      const kind = chat && chat !== panel.current ? rail.kindOf(railRow(chat)) : "idle";
      if (!chat || !visible || (chat !== panel.current && kind === "idle")) continue;
      const { top: rowTop, height } = row.getBoundingClientRect();
      const center = rowTop + height / 2;
      const isBeside =
        height > 0 && center - HALF >= visible.top && center + HALF <= visible.bottom;
      if (!isBeside) continue;
      const mark = kind === "idle" ? marker : markOf(chat.id, kind);
      if (kind !== "idle") wanted.add(chat.id);
      if (kind !== "idle") mark.title = railTooltip(kind, railRow(chat).phase);
      mark.style.top = `${center - top - HALF}px`;
      mark.hidden = false;
    }
    for (const [id, mark] of marks) {
      if (wanted.has(id)) continue;
      mark.remove();
      marks.delete(id);
    }
  }

  function markOf(id: string, kind: Exclude<RailKind, "idle">) {
    const known = marks.get(id);
    if (known?.dataset.kind === kind) return known;
    known?.remove();
    const mark = el(
      "button",
      { type: "button", className: "chats-mark", ariaLabel: railLabel(kind) },
      icon(ICONS[kind]),
    );
    mark.dataset.kind = kind;
    // What runs on can't be taken note of.
    mark.disabled = kind === "working";
    // The divider below would be dragged.
    mark.addEventListener("pointerdown", (event) => event.stopPropagation());
    mark.addEventListener("click", () => {
      rail.acknowledge(id);
      place();
    });
    marks.set(id, mark);
    divider?.append(mark);
    return mark;
  }

  /** Looking where the rows are takes a layout, so it is done only when something has changed. */
  function draw(listed: readonly ChatState[], hasMoved: boolean) {
    chats = new Map(listed.map((chat) => [chat.id, chat]));
    const kinds = listed.map((chat) => rail.kindOf(railRow(chat)));
    const next = `${panel.current?.id} ${kinds.join()}`;
    if (next === drawn && !hasMoved) return;
    drawn = next;
    place();
  }

  list.addEventListener("scroll", place, { passive: true });
  const sizes = new ResizeObserver(place);
  sizes.observe(list);
  if (divider) sizes.observe(divider);
  return { draw };
}
