import { TURN_NOTICES, unwiredProviderText } from "../../common/agent-events";
import { PROVIDER_NAMES, type ProviderId } from "../../common/settings";

/** What the chat says of a turn in place of the main process's own words. */
export const STATUS = {
  noProvider: "No agent provider is available.",
  unwired: "A provider is installed, but turns are not available yet.",
  needsProject: "Execute needs a focused project.",
  working: "Working…",
  canceled: "Canceled",
  completed: "Completed",
  failed: "The turn failed.",
  couldNotStart: "The turn could not start.",
  knowledgeFailed: "Knowledge context could not be loaded.",
  alreadyWorking: "A turn is already running.",
  interrupted: "Interrupted",
} as const;

export type StatusKey = keyof typeof STATUS;

/** The last that was said of a chat's turns. */
export interface ChatStatus {
  /** Missing for a text of the main process that stands for itself. The code goes by nothing else. */
  status: StatusKey | undefined;
  statusText: string;
}

export const chatStatus = (status: StatusKey): ChatStatus => ({
  status,
  statusText: STATUS[status],
});

/** Texts that the main process writes into the chat when no agent gets the message. */
const TEXT_NOTICES: Record<string, StatusKey> = {
  [TURN_NOTICES.noProvider]: "noProvider",
  [TURN_NOTICES.unwired]: "unwired",
  [TURN_NOTICES.mcpFailed]: "couldNotStart",
  [TURN_NOTICES.knowledgeFailed]: "knowledgeFailed",
};

const NOTICES: Record<string, StatusKey> = {
  ...TEXT_NOTICES,
  [TURN_NOTICES.noProject]: "needsProject",
  [TURN_NOTICES.accepted]: "working",
  [TURN_NOTICES.running]: "working",
  [TURN_NOTICES.completed]: "completed",
  [`${TURN_NOTICES.exited}0`]: "completed",
  [TURN_NOTICES.failed]: "failed",
  [TURN_NOTICES.cancelled]: "canceled",
  [TURN_NOTICES.busy]: "alreadyWorking",
};

/** The status that a text of the main process stands for. */
export function mapAgentNotice(text: string): StatusKey | undefined {
  if (Object.hasOwn(NOTICES, text)) return NOTICES[text];
  if (text.startsWith(TURN_NOTICES.exited)) return "failed";
  return isUnwired(text) ? "unwired" : undefined;
}

/** The status that a text of the reply tells. An agent may write whatever it likes, so only few count. */
export function textNotice(text: string): StatusKey | undefined {
  if (Object.hasOwn(TEXT_NOTICES, text)) return TEXT_NOTICES[text];
  return isUnwired(text) ? "unwired" : undefined;
}

function isUnwired(text: string) {
  const [, providerId = ""] = /^Provider (\S+)/.exec(text) ?? [];
  return text === unwiredProviderText(providerId);
}

const TERMINAL: readonly (StatusKey | undefined)[] = [
  "completed",
  "failed",
  "canceled",
  "needsProject",
  "noProvider",
  "unwired",
  "couldNotStart",
];

/** Nothing more comes of the turn. */
export function isTerminalNotice(status: StatusKey | undefined): boolean {
  return TERMINAL.includes(status);
}

const BADGES: { [Key in StatusKey]?: string } = {
  working: "Working",
  completed: "Done",
  failed: "Failed",
  couldNotStart: "Failed",
  canceled: "Canceled",
};

export function agentTurnState(status: StatusKey | undefined): string | undefined {
  return status && BADGES[status];
}

/** Empty without a chosen provider. */
export function agentProviderName(id: ProviderId | null): string {
  return id === null ? "" : (PROVIDER_NAMES[id] ?? "");
}
