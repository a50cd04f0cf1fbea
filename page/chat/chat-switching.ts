import type { AgentStatus } from "../../common/agent-status";
import { confirmDeletion } from "./chat-list";
import { type ChatState, chatFor, type PanelState } from "./chat-state";
import { UNTITLED } from "./chat-turns";
import type { ConversationHistorySync } from "./conversation-history";
import type { createProjectFilter } from "./project-filter";
import { runs } from "./turn-course";
import type { TurnLife } from "./turn-life";

interface SwitchingParts {
  turnLife: TurnLife;
  history: ConversationHistorySync;
  filter: ReturnType<typeof createProjectFilter>;
  redraw(): void;
  show(chat: ChatState): void;
  refreshAttachments(): Promise<void>;
}

/** Opens, begins and deletes chats. The main process decides which one is open. */
export function createChatSwitching(panel: PanelState, parts: SwitchingParts) {
  const { turnLife, history, filter, redraw, show, refreshAttachments } = parts;
  let lastChange: Promise<unknown> = Promise.resolve();

  /**
   * Nothing when it is refused. Until then messages wait: they go to whichever chat is open. One change
   * at a time, so that the user ends up where the last click led.
   */
  async function change(request: () => Promise<AgentStatus>): Promise<ChatState | undefined> {
    panel.opening += 1;
    redraw();
    const answer = lastChange.then(request).catch(() => undefined);
    lastChange = answer;
    const status = await answer;
    panel.opening -= 1;
    redraw();
    if (!status) return undefined;
    const chat = chatFor(panel, status.conversationId);
    show(chat);
    turnLife.applyStatus(status);
    return chat;
  }

  /** Right after the start, most of what was said there may still be on its way. */
  const changeTo = (conversationId: string) =>
    change(async () => {
      const status = await vantor.agent.openChat({ conversationId });
      await history.openChatRead();
      return status;
    });

  async function open(chat: ChatState): Promise<void> {
    // While another one is being opened, the one on show may still be wanted back.
    if (chat === panel.current && panel.opening === 0) return;
    await changeTo(chat.id);
  }

  /**
   * Messages go to the chat that was opened last, and the user may have opened one in another window.
   * When the chat on show was deleted there, the open one takes its place. Others may be gone too.
   */
  async function resume(): Promise<void> {
    if (!panel.current || panel.opening > 0) return;
    const { id: conversationId, course, followUpPending } = panel.current;
    const isOpen = await change(async () => {
      const status = await vantor.agent.openChat({ conversationId });
      // Files that were added there go out with the next message from here. Those of a message on its
      // way are no longer the composer's.
      if (course.stage !== "starting" && !followUpPending) await refreshAttachments();
      return status;
    });
    if (!isOpen) await change(vantor.agent.status);
    history.reconcileHistory().catch(() => undefined);
  }

  return {
    open,
    resume,
    async createNew(): Promise<void> {
      const chat = await change(vantor.agent.newChat);
      if (!chat) return;
      const provisionalProjectId = filter.projects()[0]?.id ?? null;
      Object.assign(chat, {
        listed: true,
        title: UNTITLED,
        createdAt: Date.now(),
        provisionalProjectId,
        // Of the chat before, and for good: a look into another one must not change it.
        mode: panel.mode,
      });
      redraw();
    },
    /** True when this conversation is on show now. */
    async ensureShown(conversationId: string): Promise<boolean> {
      if (panel.current?.id === conversationId) return true;
      return (await changeTo(conversationId))?.id === conversationId;
    },
    /** Fails with a text for the user. */
    async remove(chat: ChatState): Promise<void> {
      if (runs(chat.course)) throw new Error("Stop this chat before deleting it.");
      if (!(await confirmDeletion(chat))) return;
      const status = await vantor.agent.deleteChat({ conversationId: chat.id });
      panel.chats = panel.chats.filter((each) => each !== chat);
      history.reconcileHistory().catch(() => undefined);
      if (chat === panel.current) show(chatFor(panel, status.conversationId));
      turnLife.applyStatus(status);
    },
  };
}
