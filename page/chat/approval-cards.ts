import type { AgentNotice } from "../../common/agent-events";
import type { ApprovalCard } from "../../common/approvals";
import { isAimed } from "../shell/aimed-click";
import { el } from "../shell/element";
import { requireElement } from "../shell/page-regions";
import { setChildren } from "../shell/set-children";
import {
  approvalReceiptText,
  approvalScopeChoice,
  approvalTitle,
  isCommand,
  showsApprovalArguments,
} from "./approval-texts";

const MAX_RECEIPTS = 6;
const MAX_NOTICES = 4;
const NOTICE_TEXT_LENGTH = 400;
const NOTICE_TITLE_LENGTH = 200;

interface ApprovalHooks {
  /** Empty when none is shown. */
  shownConversation(): string;
  isRunning(conversationId: string): boolean;
  /** The chats with open questions, after every change of these. */
  onWaiting(conversationIds: ReadonlySet<string>): void;
  openSettings?(section: NonNullable<AgentNotice["settings"]>): void;
  /** The keyboard goes there when the last card is gone. */
  focusComposer(): void;
}

interface Receipt {
  conversationId: string;
  text: string;
}

type BlockNotice = AgentNotice & { conversationId: string };

/** One open question. It keeps its element, so that a new card takes away neither tick nor focus. */
interface CardView {
  card: ApprovalCard;
  element: HTMLElement;
  update(card: ApprovalCard): void;
}

/**
 * What waits for the user above the composer: why a tool was refused, what was decided in the
 * running turn, and the questions of running tools.
 */
export function mountApprovals(hooks: ApprovalHooks) {
  const region = requireElement("#agent-approvals");
  const state = {
    cards: [] as ApprovalCard[],
    receipts: [] as Receipt[],
    notices: [] as BlockNotice[],
  };
  const views = new Map<string, CardView>();
  /** Screen readers read a new element out, also one that says what the last one said. */
  const lines = new WeakMap<object, HTMLElement>();
  let movedAt = 0;
  // What stands above the next question must not push its buttons out of sight.
  const inSight = new ResizeObserver(([entry]) =>
    entry?.target.scrollIntoView({ block: "nearest" }),
  );
  region.setAttribute("aria-live", "polite");
  region.ariaLabel = "Broker approvals";

  function show(cards: ApprovalCard[]) {
    state.cards = cards;
    hooks.onWaiting(new Set(cards.map(({ conversationId }) => conversationId)));
    for (const id of views.keys()) {
      if (!cards.some(({ approvalId }) => approvalId === id)) views.delete(id);
    }
    paint();
  }

  function paint() {
    const shown = hooks.shownConversation();
    const isShown = ({ conversationId }: { conversationId: string }) => conversationId === shown;
    const hadFocus = region.contains(document.activeElement);
    const receipts = hooks.isRunning(shown) ? state.receipts.filter(isShown) : [];
    const cards = state.cards.filter((card) => card.conversationId === "" || isShown(card));
    const questions = cards.map(cardElement);
    const hasMoved = setChildren(region, [
      ...state.notices.filter(isShown).map((each) => lasting(each, noticeCard)),
      ...receipts.map((each) => lasting(each, receiptLine)),
      ...questions,
    ]);
    if (hasMoved) movedAt = performance.now();
    region.hidden = region.childElementCount === 0;
    const [next] = questions;
    if (hasMoved) {
      inSight.disconnect();
      if (next) inSight.observe(next);
    }
    if (!hadFocus || region.contains(document.activeElement)) return;
    // The card and not its button: a key that is still held, or meant for elsewhere, decides nothing.
    if (next) next.focus();
    else hooks.focusComposer();
  }

  function lasting<Told extends object>(told: Told, draw: (told: Told) => HTMLElement) {
    const element = lines.get(told) ?? draw(told);
    lines.set(told, element);
    return element;
  }

  function noticeCard(notice: BlockNotice) {
    const { title, text, settings } = notice;
    const buttons = el("div", { className: "approval-buttons" });
    if (settings && hooks.openSettings) {
      const open = () => hooks.openSettings?.(settings);
      buttons.append(
        el("button", { type: "button", className: "primary", onclick: open }, "Open settings"),
      );
    }
    const dismiss = () => {
      state.notices = state.notices.filter((each) => each !== notice);
      paint();
    };
    buttons.append(el("button", { type: "button", onclick: dismiss }, "Dismiss"));
    return el(
      "div",
      { className: "approval-card approval-notice", role: "group", ariaLabel: "Tool blocked" },
      el("strong", {}, title || "Vantor did not run a tool"),
      el("p", {}, text),
      buttons,
    );
  }

  function cardElement(card: ApprovalCard) {
    const known = views.get(card.approvalId);
    known?.update(card);
    const view = known ?? createCard(card);
    views.set(card.approvalId, view);
    return view.element;
  }

  function createCard(card: ApprovalCard): CardView {
    const note = el("p", { className: "approval-note" });
    const error = el("p", { className: "approval-error", role: "status", hidden: true });
    const scope = approvalScopeChoice(card);
    const forJob = el("input", { type: "checkbox", disabled: !scope?.enabled });
    const answer = (allow: boolean, properties: Partial<HTMLButtonElement>) => {
      const onclick = ({ detail }: MouseEvent) => {
        // The keyboard, with no click to count, stays on its button wherever that goes.
        if (detail === 0 || isAimed(movedAt)) void decide(allow);
      };
      return el("button", { type: "button", onclick, ...properties });
    };
    const allow = answer(true, {
      className: "primary",
      ariaLabel: "Allow Broker operation",
      textContent: "Allow",
    });
    const block = answer(false, { ariaLabel: "Block Broker operation", textContent: "Block" });

    const element = el(
      "div",
      {
        className: "approval-card",
        role: "group",
        ariaLabel: "Broker approval",
        // Only its title is read out: all at once, texts and buttons come in any order.
        ariaLive: "off",
        tabIndex: -1,
      },
      el("strong", { ariaLive: "polite" }, approvalTitle(card)),
      ...previewOf(card),
      ...argumentsOf(card),
      note,
    );
    if (scope) {
      const label = { className: "approval-scope", title: scope.title };
      element.append(el("label", label, forJob, scope.label));
    }
    element.append(el("div", { className: "approval-buttons" }, allow, block), error);

    function setBusy(isBusy: boolean, failure = "") {
      element.ariaBusy = String(isBusy);
      allow.disabled = isBusy;
      block.disabled = isBusy;
      error.textContent = failure;
      error.hidden = failure === "";
    }

    async function decide(isAllowed: boolean) {
      const applyToJob = scope?.enabled === true && forJob.checked;
      const { approvalId } = card;
      const conversationId = card.conversationId || hooks.shownConversation();
      const button = isAllowed ? allow : block;
      // A disabled button loses the keyboard; its card keeps it until the answer is there.
      if (document.activeElement === button) element.focus();
      const fail = (failure: string) => {
        setBusy(false, failure);
        if (document.activeElement === element) button.focus();
      };
      setBusy(true);
      try {
        const isRecorded = await vantor.agent.decideApproval({
          approvalId,
          allow: isAllowed,
          applyToJob,
        });
        if (isRecorded) {
          keepReceipt({
            conversationId,
            text: approvalReceiptText(card, isAllowed, applyToJob),
          });
          show(state.cards.filter((each) => each.approvalId !== approvalId));
          return;
        }
        // Decided elsewhere, or withdrawn: then it is gone from the list.
        show(await vantor.agent.approvals());
        fail("This choice was not accepted. Try again.");
      } catch {
        fail("Could not record this choice. Try again.");
      }
    }

    function update({ actionClass, waiting }: ApprovalCard) {
      note.textContent = waiting
        ? `${actionClass} · the agent is waiting`
        : "The agent stopped waiting. Your choice applies when it sends the same request again.";
    }

    update(card);
    return { card, element, update };
  }

  function keepReceipt(receipt: Receipt) {
    if (!hooks.isRunning(receipt.conversationId)) return;
    state.receipts = [...state.receipts, receipt].slice(-MAX_RECEIPTS);
  }

  vantor.agent.onApprovals((cards) => show(cards));
  // Without an answer the region stays empty until the first change.
  vantor.agent.approvals().then(
    (cards) => show(cards),
    () => undefined,
  );

  return {
    /** After another conversation is shown. */
    refresh: () => paint(),

    /** The main process refused to run a tool. */
    addNotice(conversationId: string, { title, text, settings }: AgentNotice) {
      const notice = {
        conversationId,
        title: title.slice(0, NOTICE_TITLE_LENGTH),
        text: text.slice(0, NOTICE_TEXT_LENGTH),
        ...(settings && { settings }),
      };
      const others = state.notices.filter(
        (each) =>
          each.conversationId !== conversationId ||
          each.title !== notice.title ||
          each.text !== notice.text,
      );
      state.notices = [...others, notice].slice(-MAX_NOTICES);
      paint();
    },

    /** The user sends a new message there. */
    clearNotices(conversationId: string) {
      state.notices = state.notices.filter((each) => each.conversationId !== conversationId);
      paint();
    },

    /** Its turn has ended. */
    endTurn(conversationId: string) {
      state.receipts = state.receipts.filter((each) => each.conversationId !== conversationId);
      paint();
    },
  };
}

function receiptLine({ text }: Receipt) {
  return el("p", { className: "approval-receipt" }, text);
}

/** Words of Hebrew, Arabic and other letters that are read from right to left. */
const LEFTWARD_WORDS =
  /([\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefe\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]+)/u;

/** Two such words would change places in a command, and all that stands between them with them. */
function inOrder(card: ApprovalCard, text: string) {
  if (!isCommand(card)) return [text];
  return text.split(LEFTWARD_WORDS).map((part, at) => (at % 2 === 0 ? part : el("bdi", {}, part)));
}

function previewOf(card: ApprovalCard) {
  const { preview } = card;
  const shown = inOrder(card, preview);
  const text = scrollingText(el("pre", { className: "approval-preview", tabIndex: 0 }, ...shown));
  const isCut = preview.endsWith("...");
  return isCut
    ? [...text, el("p", { className: "approval-more" }, "Cut off: more may follow.")]
    : text;
}

function argumentsOf(card: ApprovalCard) {
  const { arguments: shown } = card;
  if (!showsApprovalArguments(shown)) return [];
  const { text, omitted } = shown;
  const region = { className: "approval-arguments", tabIndex: 0, role: "region" } as const;
  // Texts of another writing direction must not turn the order of what will run.
  const order = { dir: "ltr", ariaLabel: "Tool arguments" } as const;
  const lines = scrollingText(el("pre", { ...region, ...order }, ...inOrder(card, text)));
  if (omitted === 0) return lines;
  const cut = `Arguments cut off: ${omitted.toLocaleString()} more characters are not shown.`;
  return [...lines, el("p", { className: "approval-note" }, cut)];
}

/** What says of a box that it hides a part of its text. */
const scrollHints = new WeakMap<Element, HTMLElement>();

const textBoxes = new ResizeObserver((entries) =>
  // Later, since the hint may take its room from the box.
  requestAnimationFrame(() => {
    // All are measured first: after any change the next look would lay out every card again.
    const boxes = entries.map(({ target }) => ({
      hint: scrollHints.get(target),
      isWhole: target.scrollHeight <= target.clientHeight,
    }));
    for (const { hint, isWhole } of boxes) if (hint) hint.hidden = isWhole;
  }),
);

/** The end of what will run may be the part that matters, so a box that hides it says so. */
function scrollingText(box: HTMLElement) {
  const hint = el("p", { className: "approval-more", hidden: true }, "Scroll to read all of it.");
  scrollHints.set(box, hint);
  textBoxes.observe(box);
  return [box, hint];
}
