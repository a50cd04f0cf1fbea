import type { SeedTurn } from "../agent/turns/provider-adapter";

const KEPT_TURNS = 12;
/** Agents refuse prompts that are much longer. */
const MAX_LENGTH = 200_000;

/** The prompt with what was said before, for an agent that has no memory of the conversation. */
export function withEarlierTurns(prompt: string, turns: readonly SeedTurn[] = []): string {
  const told = newestThatFit(turns.slice(-KEPT_TURNS));
  if (told.length === 0) return prompt;
  const lines = told.map(({ role, text }) => `${role === "user" ? "User" : "Assistant"}: ${text}`);
  return ["Conversation so far:", ...lines, "", `User: ${prompt}`, "Assistant:"].join("\n");
}

function newestThatFit(turns: readonly SeedTurn[]): readonly SeedTurn[] {
  let length = 0;
  const firstTooLong = turns.findLastIndex(({ text }) => {
    length += text.length;
    return length > MAX_LENGTH;
  });
  return turns.slice(firstTooLong + 1);
}
