const OPT_OUTS = [
  "do not use memory",
  "don't use memory",
  "without memory",
  "search the repo only",
  "repository only",
];

/** The user goes on with something, or asks for what was decided. */
const EARLIER_WORK = [
  "previous",
  "earlier",
  "before",
  "continue",
  "resume",
  "we decided",
  "we discussed",
  "already try",
  "prior ",
  "handoff",
  "use the plan",
  "pick this back up",
  "same as before",
  "what changed",
  "why did we",
  "today's work",
  "finish this",
  "architecture decision",
  "project convention",
  "according to the plan",
  "consistent with",
  "what did we decide",
  "implementation history",
  "/plans/",
  "\\plans\\",
  "/handoff/",
  "\\handoff\\",
];

const REFERRING = ["this", "that", "it", "those", "same"];
const ACTIONS = ["fix", "update", "change", "finish", "implement", "make"];
const SHORT_PROMPT = 180;

const REASONS = [" rationale", "reason for", "why ", "tradeoff", "design choice"];
const ARCHITECTURE = ["architecture", "migration", "strategy", "design"];

/** In estimated tokens, by what the prompt is about; the first that fits counts. */
const BUDGETS: [number, string[]][] = [
  [8192, ["architecture", "design", "plan", "strategy", "migration"]],
  [8192, ["investigate", "diagnose", "audit", "review", "trace", "why"]],
  [6144, ["implement", "feature", "build", "integrate", "refactor"]],
];
const SMALL_BUDGET = 3072;

/** Whether a prompt calls for what was done before. Its words are looked for wherever they stand. */
export function memoryRetrievalRelevant(prompt: string, conversationHasHistory: boolean): boolean {
  const has = wordsIn(prompt);
  if (prompt === "" || has(OPT_OUTS)) return false;
  if (has(EARLIER_WORK)) return true;
  const isFollowUp = conversationHasHistory && prompt.length < SHORT_PROMPT;
  if (isFollowUp && has(REFERRING) && has(ACTIONS)) return true;
  return has(REASONS) && has(ARCHITECTURE);
}

export function memoryTokenBudget(prompt: string): number {
  const has = wordsIn(prompt);
  return BUDGETS.find(([, words]) => has(words))?.[0] ?? SMALL_BUDGET;
}

function wordsIn(prompt: string) {
  const lowered = prompt.toLowerCase();
  return (words: readonly string[]) => words.some((word) => lowered.includes(word));
}
