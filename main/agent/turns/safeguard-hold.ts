import type { AgentConversationSendRequest } from "../../../common/agent-status";
import type { AgentHostInputs, SafeguardVerdict } from "./agent-host-inputs";

interface HeldMessage extends AgentConversationSendRequest {
  /** As the user typed it. `text` has the files that go out with it as well. */
  typedText: string;
}

/** The last message that the safeguard has stopped. There is one for all conversations together. */
export function createSafeguardHold(check: AgentHostInputs["safeguardTurn"]) {
  let held: HeldMessage | undefined;

  return {
    /** Nothing when the message is held back. `continueHeld`: the user has seen why and insists. */
    async pass(message: HeldMessage, continueHeld: boolean): Promise<SafeguardVerdict | undefined> {
      const verdict = (await check?.(message.text)) ?? {
        protectedMaterial: false,
        override: false,
      };
      const { conversationId, mode, text } = message;
      const insisted =
        continueHeld &&
        held?.conversationId === conversationId &&
        held.mode === mode &&
        held.text === text;
      const passes = !verdict.protectedMaterial || verdict.override || insisted;
      held = passes ? undefined : message;
      if (!passes) return undefined;
      const { protectedMaterial } = verdict;
      return { protectedMaterial, override: protectedMaterial };
    },

    /** The user answers for the message that is held, and for no other. */
    isHeld: ({ conversationId, mode, text }: AgentConversationSendRequest): boolean =>
      held?.conversationId === conversationId && held.mode === mode && held.typedText === text,

    release(): void {
      held = undefined;
    },
  };
}
