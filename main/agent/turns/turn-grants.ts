import { randomBytes } from "node:crypto";
import type { AgentMode } from "../../../common/agent-status";
import type { Stoppable } from "./conversation-lanes";

/** What a running turn may reach. Vantor keeps it: no caller is asked for its own rights. */
export interface TurnGrant {
  conversationId: string;
  /** Names the turn to approvals. */
  jobId: string;
  mode: AgentMode;
  projectId: string | null;
  /** The folders of projects among the readable ones, the turn's own project first. */
  projectRoots: readonly string[];
  readableRoots: readonly string[];
  writableRoots: readonly string[];
  /** Fires when the turn is over, however it ends. */
  signal: AbortSignal;
}

export type TurnGrants = ReturnType<typeof createTurnGrants>;

/**
 * Tool programs that agents start name their turn by a token. A conversation keeps the same one in
 * all its turns, so that an agent may keep its tool servers too; between two turns it opens nothing.
 */
export function createTurnGrants() {
  const tokens = new Map<string, string>();
  const running = new Map<string, TurnGrant>();

  function tokenFor(conversationId: string): string {
    const token = tokens.get(conversationId) ?? randomBytes(32).toString("hex");
    tokens.set(conversationId, token);
    return token;
  }

  return {
    tokenFor,
    /** From now until `stop` the conversation's token stands for this grant. */
    begin(grant: TurnGrant): Stoppable & { token: string } {
      const token = tokenFor(grant.conversationId);
      // A turn that was cancelled early may come this far when the next one has begun.
      if (!grant.signal.aborted) running.set(token, grant);
      return {
        token,
        stop() {
          // The conversation's next turn may have begun.
          if (running.get(token) === grant) running.delete(token);
        },
      };
    },
    find: (token: string): TurnGrant | undefined => running.get(token),
    /** The token is a conversation's own, also between its turns. */
    isKnown: (token: string): boolean => [...tokens.values()].includes(token),
  };
}
