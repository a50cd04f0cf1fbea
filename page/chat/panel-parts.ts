/*
 * Collects the elements that the chat panel's views work on into one object, grouped by the view
 * that gets them. The lookups run when `findAgentParts` is called, so the markup has to be in the
 * document by then. Nothing is created or changed here.
 */
import { requireElement } from "../shell/page-regions";
import type { ActivityParts } from "./activity-view";
import type { ChatListParts } from "./chat-list";
import type { ChatProjectsParts } from "./chat-projects";
import type { ComposerParts } from "./composer";
import type { PanelHeadParts } from "./panel-head";

/**
 * Derived from the returned object: a part added or renamed below changes this type for everyone
 * who takes it.
 */
export type AgentPanelParts = ReturnType<typeof findAgentParts>;

/** The places of the agent column and of the list of chats. */
export function findAgentParts() {
  // The annotated groups tie each view's own type to its elements, so a part that is missing or
  // misspelt fails to compile here and not later in the view. A selector with a tag name, such as
  // `textarea#agent-prompt`, matches only that kind of element: a new tag in the markup needs a
  // change here as well.
  const composer: ComposerParts = {
    prompt: requireElement("textarea#agent-prompt"),
    mode: requireElement("select#agent-mode"),
    send: requireElement("button#agent-send"),
    stop: requireElement("button#agent-cancel"),
    suggestions: requireElement("#agent-suggestions"),
  };
  const activity: ActivityParts = {
    strip: requireElement("#agent-activity"),
    status: requireElement("#agent-status"),
    elapsed: requireElement("#agent-elapsed"),
    changedCount: requireElement("#agent-changed-count"),
    work: requireElement("#agent-activity-work"),
    changedCaption: requireElement("#agent-changed-caption"),
    changedFiles: requireElement("#agent-changed-files"),
  };
  const head: PanelHeadParts = {
    title: requireElement("#agent-title"),
    provider: requireElement("#agent-provider"),
    turnState: requireElement("#agent-turn-state"),
    knowledge: requireElement("#agent-knowledge"),
  };
  const chatList: ChatListParts = {
    list: requireElement("#chats-list"),
    search: requireElement("input#chats-search"),
    empty: requireElement("#chats-empty"),
    error: requireElement("#chats-error"),
    marker: requireElement("#chats-active-marker"),
  };
  const chatProjects: ChatProjectsParts = {
    toggle: requireElement("button#chats-toggle"),
    title: requireElement("#chats-title-label"),
    projects: requireElement("#chats-projects"),
  };
  // `frame` is the one part found by a class instead of an id. The id `agent-plan` is also looked
  // up by `mountPlanBar`, so renaming it takes a change in both places.
  return {
    composer,
    activity,
    head,
    chatList,
    chatProjects,
    regions: [requireElement("#agent-column"), requireElement("#chats-column")],
    focus: requireElement("#agent-focus"),
    transcript: {
      thread: requireElement("#agent-thread"),
      empty: requireElement("#agent-empty"),
    },
    approvals: requireElement("#agent-approvals"),
    attachments: {
      row: requireElement("#agent-attachments"),
      error: requireElement("#agent-paste-error"),
      frame: requireElement(".composer"),
      attach: requireElement("button#agent-attach"),
    },
    safeguard: {
      box: requireElement("#agent-safeguard"),
      cancel: requireElement("button#agent-safeguard-cancel"),
      proceed: requireElement("button#agent-safeguard-continue"),
    },
    modeHint: requireElement("#agent-mode-hint"),
    planBar: requireElement("#agent-plan"),
    model: requireElement("select#agent-model"),
    effort: requireElement("select#agent-effort"),
    newChat: requireElement("button#chats-new"),
  };
}
