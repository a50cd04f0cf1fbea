import type { PolicyDecision } from "../../common/settings";
import type { ToolPayload } from "../../common/tool-descriptor";

/** The turn that a tool works for. */
export interface ToolTurn {
  conversationId: string;
  jobId: string;
}

/** What a tool needs of the rest of Vantor to change a file. `Answer` is what the user can say. */
export interface ChangingToolInput<Answer> {
  decision(): Promise<PolicyDecision>;
  /** Protected path patterns; none while the safeguard is off. */
  safeguardPatterns(): Promise<string[]>;
  approve(question: ToolQuestion, signal?: AbortSignal): Promise<Answer>;
  audit(event: ToolAudit): void;
}

export interface ToolQuestion {
  turn: ToolTurn;
  preview: string;
  /** All that the user must see. */
  details: Record<string, unknown>;
}

/** `denied`: the policy, the safeguard or the user said no. */
export type ToolAudit = { outcome: "ok" } | { outcome: "denied" | "error"; code: string };

/** Why a tool did not do what the agent asked for. The agent reads both. */
export class ToolRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

interface Answering {
  /** For a failure that nobody foresaw. */
  otherwise: ToolRefusal;
  /** Codes that are denials, not errors. */
  denials: readonly string[];
  audit(event: ToolAudit): void;
}

/** What the work answers, or why it was refused. Never fails. */
export async function answered(
  { otherwise, denials, audit }: Answering,
  work: () => Promise<Record<string, unknown>>,
): Promise<ToolPayload> {
  try {
    const result = await work();
    audit({ outcome: "ok" });
    return { ok: true, ...result };
  } catch (error) {
    const { code, message } = error instanceof ToolRefusal ? error : otherwise;
    audit({ outcome: denials.includes(code) ? "denied" : "error", code });
    return { ok: false, code, message };
  }
}
