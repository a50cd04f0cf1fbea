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

/** Texts that the main process writes into the chat when no agent gets the message. */
const TEXT_NOTICES: Record<string, string> = {
  "No provider CLI is installed": STATUS.noProvider,
  "Provider protocol is not wired": STATUS.unwired,
  "MCP attachment failed": STATUS.couldNotStart,
  "Knowledge context failed": STATUS.knowledgeFailed,
};

const NOTICES: Record<string, string> = {
  ...TEXT_NOTICES,
  "No project selected": STATUS.needsProject,
  "Turn accepted": STATUS.working,
  "Provider running": STATUS.working,
  Completed: STATUS.completed,
  "Exited 0": STATUS.completed,
  Failed: STATUS.failed,
  Cancelled: STATUS.canceled,
  "That conversation is already working.": STATUS.alreadyWorking,
};

/** The status that a text of the main process stands for. */
export function mapAgentNotice(text: string): string | undefined {
  if (Object.hasOwn(NOTICES, text)) return NOTICES[text];
  if (text.startsWith("Exited ")) return STATUS.failed;
  return isUnwired(text) ? STATUS.unwired : undefined;
}

/** The same for a text of the reply. There an agent may write whatever it likes, so only few count. */
export function textNotice(text: string): string | undefined {
  if (Object.hasOwn(TEXT_NOTICES, text)) return TEXT_NOTICES[text];
  return /^Provider \S+ is installed but its turn protocol is not wired$/.test(text)
    ? STATUS.unwired
    : undefined;
}

function isUnwired(text: string) {
  return text.startsWith("Provider ") && text.includes("not wired");
}

const TERMINAL: readonly string[] = [
  STATUS.completed,
  STATUS.failed,
  STATUS.canceled,
  STATUS.needsProject,
  STATUS.noProvider,
  STATUS.unwired,
  STATUS.couldNotStart,
];

/** Nothing more comes of the turn. */
export function isTerminalNotice(status: string): boolean {
  return TERMINAL.includes(status);
}

const BADGES: Record<string, string> = {
  [STATUS.working]: "Working",
  [STATUS.completed]: "Done",
  [STATUS.failed]: "Failed",
  [STATUS.couldNotStart]: "Failed",
  [STATUS.canceled]: "Canceled",
};

export function agentTurnState(status: string): string | undefined {
  return Object.hasOwn(BADGES, status) ? BADGES[status] : undefined;
}

/** Empty without a chosen provider. */
export function agentProviderName(id: ProviderId | null): string {
  return id === null ? "" : (PROVIDER_NAMES[id] ?? "");
}
