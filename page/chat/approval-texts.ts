/*
 * Chooses the words for an approval card: its question, its job-wide checkbox and the receipt
 * after the answer. The functions are pure and work from the card's fields, with `capability`
 * looked up in two tables. A capability in neither table still gets a general question.
 */
import type { ApprovalCard, ShownArguments } from "../../common/approvals";

/**
 * Used as a key of `TITLES` and in two comparisons, which take the job-wide choice away and give
 * the receipt its own wording.
 */
const SUBAGENT_CAPABILITY = "agent.subagent_spawn";

/**
 * Whole questions, used as they stand: connection and action class are not added to them.
 */
const TITLES: Record<string, string> = {
  [SUBAGENT_CAPABILITY]: "Allow this agent to spawn sub-agents for this request?",
  "filesystem.external_write": "Create a new file outside the project? Allow once or Block.",
  "browser.observe": "Let this agent read the shared browser tab? Allow or Block.",
  "browser.navigate":
    "Let this agent open this address in the shared browser tab? Allow once or Block.",
  "browser.interact": "Let this agent operate the shared browser tab? Allow or Block.",
};

/**
 * An entry here does two things: it names the subject in the title and makes `isCommand` true for
 * that capability.
 */
const SUBJECTS: Record<string, string> = {
  vantor_ssh: "SSH command",
  vantor_query: "Database query",
};

/** What is shown will run as it stands, word by word. */
export const isCommand = ({ capability }: ApprovalCard) => Object.hasOwn(SUBJECTS, capability);

export function approvalTitle({ capability, connection, actionClass }: ApprovalCard): string {
  // Own keys alone count, so a capability called "constructor" gets the general title and not an
  // inherited function.
  if (Object.hasOwn(TITLES, capability)) return TITLES[capability] ?? "";
  const subject = Object.hasOwn(SUBJECTS, capability) ? SUBJECTS[capability] : "Broker operation";
  return `Approve ${subject} on ${connection} (${actionClass})?`;
}

interface ScopeChoice {
  enabled: boolean;
  label: string;
  title: string;
}

/** The box that lets an answer count for the whole job; nothing where it never can. */
export function approvalScopeChoice(card: ApprovalCard): ScopeChoice | undefined {
  const { capability, perCall, jobScopeAvailable, toolName, connection, actionClass } = card;
  // Undefined means no checkbox at all, unlike the disabled one below, which stays visible and
  // says why.
  if (capability === SUBAGENT_CAPABILITY || perCall) return undefined;
  const label = "Apply choice to this job";
  if (!jobScopeAvailable) {
    const title = "No job is running for this chat, so the choice applies once.";
    return { enabled: false, label, title };
  }
  // Without a tool name the choice covers an action class on a connection; with one it covers that
  // tool on the connection.
  if (toolName === undefined) {
    const title = `Repeat this choice for ${actionClass} on ${connection} until this job ends.`;
    return { enabled: true, label, title };
  }
  const remember = "Remember this decision for this tool during this job";
  return {
    enabled: true,
    label: `${remember}.`,
    title: `${remember} (${toolName} on ${connection}).`,
  };
}

export function showsApprovalArguments(shown: ShownArguments | undefined): shown is ShownArguments {
  // Text that is just "{}" tells the user nothing, unless something was cut off: "{}" with 5
  // omitted characters is shown.
  return shown !== undefined && (shown.omitted > 0 || shown.text.trim() !== "{}");
}

/**
 * `jobWide` has no effect for sub-agents, whose receipt always speaks of this request.
 */
export function approvalReceiptText(card: ApprovalCard, allow: boolean, jobWide: boolean): string {
  const decided = allow ? "Allowed" : "Blocked";
  if (card.capability === SUBAGENT_CAPABILITY) return `${decided} sub-agents for this request`;
  const scope = jobWide ? "for this job" : "once";
  return `${decided} ${scope}: ${card.actionClass} on ${card.connection}`;
}
