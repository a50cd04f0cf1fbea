/*
 * Tests a draft against word patterns and returns the mode it seems to ask for, or undefined. Most
 * checks look at the first line that has text; the whole draft is read where a later sentence can
 * confirm or overturn the guess. The order of the checks decides between overlapping patterns: in
 * Ask, "Create a migration plan" is also a change request, so planning is tried first. In Plan,
 * carrying out an existing plan comes before other changes, and questions come last.
 */
import type { AgentMode } from "../../common/agent-status";

/*
 * Guesses from the words of a draft that another mode fits it better. Plan and Ask are read-only.
 * A guess is only ever offered, so a miss costs nothing and a false one costs attention: when in
 * doubt, none.
 */

const oneOf = (...words: string[]) => `(?:${words.join("|")})`;
const words = (text: string) => text.split(" ");

const CHANGES = words(
  "implement fix add create build refactor rename remove delete update change modify migrate " +
    "patch replace rewrite wire apply install edit insert append move adjust configure enable " +
    "disable upgrade uninstall",
);
/**
 * Kept apart from CHANGES because these verbs count only in later clauses: a draft that opens with
 * "Revise" is not taken for an implementation request.
 */
const EDITS = words("revise extend expand rework amend refine");

/**
 * Each lead word must be followed by a comma, colon or blank, so "now" is not found at the start
 * of "nowhere". The group repeats, which lets "ok, now please fix" through.
 */
const REQUEST_LEAD = "(?:(?:please|kindly|now|then|just|ok|okay|go ahead(?: and)?|let's)[,:\\s]+)*";
const FILLER = "(?:(?:please|kindly|now|then|just|ok|okay|hey|so|and)[,:\\s]+)*";
const PLAN_ADJECTIVES =
  "(?:(?:approved|saved|existing|current|above|draft|final|agreed|latest)\\s+)*";

const IMPLEMENTATION_REQUEST = new RegExp(`^${REQUEST_LEAD}${oneOf(...CHANGES)}\\b\\s+\\S`, "i");
const EDIT_CLAUSE = new RegExp(`^${FILLER}${oneOf(...EDITS)}\\b`, "i");
const ANY_CHANGE = new RegExp(`\\b${oneOf(...CHANGES, ...EDITS)}\\b`, "i");

const PLAN_REFERENCE = `(?:(?:(?:the|this|that|my|our|your)\\s+)?${PLAN_ADJECTIVES}plan|@?"?\\S*\\.plan\\.md)`;
/**
 * Only looks ahead, to make sure that the plan itself is the object: "Implement the plan now"
 * passes, "Execute the plans" and "Run the plan viewer" do not.
 */
const PLAN_TAIL =
  "(?=$|\\s*[.!,;:]|\\s+(?:now|please|as written|as is|exactly|in full|step by step|above)" +
  "|\\s+(?:(?:at|from|in|located|saved)\\b|@))";
const PLAN_EXECUTION_REQUEST = new RegExp(
  `^${REQUEST_LEAD}(?:implement|execute|carry out|run|apply|proceed with|start implementing` +
    `|start executing|begin implementing|begin executing)\\s+${PLAN_REFERENCE}${PLAN_TAIL}`,
  "i",
);

const PROHIBITION_OPENER =
  /^(?:(?:please|kindly|and|also)[,\s]+)*(?:do not|don't|never|avoid|without)\b/i;
const PROHIBITION_CONTINUES =
  /\b(?:but|then|instead|except|however|afterwards?|otherwise|hesitate|forget|neglect|fail|skip)\b/i;

/**
 * One of these words in a question is enough to suggest nothing in Plan: "How does the migration
 * work?" may well belong to the planning.
 */
const BUILD_OR_PLAN_WORDS = new RegExp(
  `\\b${oneOf(
    ..."plan plans planning planned implement implements implementing implementation".split(" "),
    ..."build building fix fixes fixing refactor refactoring migrate migrating migration".split(
      " ",
    ),
    ..."design designing approach strategy steps? roadmap outline proposal add adding".split(" "),
    ..."create creating update updating change changing rewrite rewriting revise revising".split(
      " ",
    ),
    ..."extend extending expand expanding rework reworking amend amending refine refining".split(
      " ",
    ),
  )}\\b`,
  "i",
);

const QUESTION_BACKGROUND =
  /\b(?:even though|even if|although|though|because|since|after|despite|given that|considering that|now that|whereas)\b[^?]*(?=\?)/i;
/**
 * Case matters here: "Ask and Plan" are modes, "ask and plan" are plain verbs. This pattern,
 * PLAN_MODE and IDENTIFIER_TOKEN are global and meant for `replace`; with `test` they would
 * remember their position between calls.
 */
const MODE_LIST =
  /\b(?:Ask|Plan|Execute)(?:\s*(?:,|\/|&|\band\b|\bor\b|\bvs\.|\bvs\b|\bversus\b)\s*(?:(?:and|or)\s+)?(?:Ask|Plan|Execute)\b)+/g;
const PLAN_MODE = /\bPlan modes?\b/g;

/**
 * Every pattern has to end its match on "plan" or "plans", because `looksLikeExplanationRequest`
 * swaps exactly that last word.
 */
const EXPLAINED_PLAN = [
  `^${FILLER}(?:explain|describe|summari[sz]e|clarify|walk me through|tell me about)\\s+` +
    `(?:the|this|that|our|my|its)\\s+${PLAN_ADJECTIVES}plans?\\b`,
  `^${FILLER}(?:what|which|how|why|when|where|who)\\b(?:\\s+\\S+){0,3}?\\s+(?:does|do|did)\\s+` +
    `(?:the|this|that|our|my)\\s+${PLAN_ADJECTIVES}plans?(?=\\s+(?:say|cover|include|contain` +
    "|mention|describe|specify|assume|depend|state|list|propose|expect)s?\\b)",
  `^(?:what|which|where|who|when)\\b(?:\\s+\\S+){0,4}?\\s+(?:is|are|was|were)\\b[^?]*?` +
    `\\b(?:in|of|from|about|on)\\s+(?:the|this|that|our|my)\\s+${PLAN_ADJECTIVES}plans?\\b`,
].map((pattern) => new RegExp(pattern, "i"));
const EXPLAINED_PLAN_CONTINUATION =
  /(?:\b(?:then|and)\b|[,;])\s*(?:also\s+)?(?:implement|execute|apply|run|proceed|go ahead|start|begin|fix|build|do)\b/i;

const EXPLAIN_REQUEST = new RegExp(
  `^${FILLER}(?:explain|describe|clarify|summari[sz]e|tell me|show me|walk me through` +
    "|help me understand|i want to understand)\\b",
  "i",
);
const QUESTION_REQUEST = new RegExp(
  `^${FILLER}(?:what's|whats|what|why|how|when|where|which|whose|who|does|do(?!\\s+not\\b)|is|are` +
    "|was|were|can|could)\\b",
  "i",
);

/**
 * "do" is barred before "not", so that "Do not change any code. List the phases" is not turned
 * away as a question.
 */
const INFORMATIONAL_OPENER = new RegExp(
  `^${FILLER}(?:explain|describe|review|summari[sz]e|audit|analy[sz]e|clarify|list|show|tell|read` +
    "|inspect|check|compare|what|why|how|when|where|which|who|is|are|does|do(?!\\s+not\\b)|can" +
    "|could|would|should)\\b",
  "i",
);
const PLANNING_LEAD =
  "(?:(?:we|i) (?:need|want|would like) (?:you )?to |you (?:should|need to|must) )?";
const ASKS_FOR_PLAN = new RegExp(
  `^${FILLER}${PLANNING_LEAD}(?:create|write|draft|design|produce|prepare|develop|come up with|make` +
    "|put together|outline|propose|devise|build|give me|provide)\\s+(?:a|an|the|our|my|some" +
    "|another|one)\\s+(?:[\\w-]+\\s+){0,4}?(?:plans?|roadmaps?)\\b",
  "i",
);
const ASKS_TO_PLAN = new RegExp(
  `^${FILLER}${PLANNING_LEAD}plan\\s+(?:out|the|this|how|a|an|our)\\s`,
  "i",
);
const THEN_IMPLEMENT =
  /(?:\b(?:then|and)\b|,)\s*(?:also\s+)?(?:implement|execute|apply|fix|build|start implementing|go ahead)\b/i;
/** Looks behind the first opening of each sentence only: from every one it could take seconds. */
const inOneSentence = (opening: RegExp, target: RegExp) => ({
  test: (text: string) =>
    text.split(/[.!?]/).some((sentence) => {
      const found = opening.exec(sentence);
      return found !== null && target.test(sentence.slice(found.index + found[0].length));
    }),
});

const NO_CHANGE_INSTRUCTION = [
  /\b(?:do not|don't|dont|never)\s+(?:\S+\s+){0,3}?(?:implement|implementing|code|changes?|changing|modify|edit|write)\b/i,
  inOneSentence(
    /\bbefore\s+(?:(?:you|we)\s+)?(?:making|make|writing|write|starting|start|implementing|implement|touching|any)\b/i,
    /\b(?:changes?|code|edits?|implement\w*)\b/i,
  ),
  /\bwithout\s+(?:making|writing|changing|modifying|implementing)\b/i,
];
const PLANNING_TERMS = [
  /\bplans?\b/i,
  /\broadmap\b/i,
  /\bphases?\b/i,
  /\bmilestones?\b/i,
  /\bacceptance criteria\b/i,
  /\b(?:dependency|dependencies)\b/i,
  /\b(?:sequence|sequencing)\b/i,
  inOneSentence(/\bbreak\b/i, /\binto\b/i),
];

/**
 * File names, paths and quoted texts: a plan named there is not what is to be changed. Looking for them
 * from each letter on would take seconds in a pasted picture.
 */
const IDENTIFIER_TOKEN = /`[^`]*`|"[^"]*"|(?<!\S)\S*\w[-_./\\]\w\S*/g;
const PLAN_AS_OBJECT =
  /\b(?:plans|planning|planned|plan)(?:\s*(?:$|[,;:])|\s+(?:for|to|with|that|which|and|or|so|including|in|on|by|based|from|before|after|then|of|the|this|a|an|our|my|it|again|how|out|what|why|when|where)\b)/i;

/**
 * "Fix it" has 6 characters and gets no suggestion, "Fix bugs" has 8 and does. Later clauses need
 * the same length to count as an implementation request.
 */
const MIN_LINE_LENGTH = 8;

/** The mode that the draft seems to be meant for, if it is another than the chosen one. */
export function suggestedMode(mode: AgentMode, text: string): AgentMode | undefined {
  const line = firstLine(text);
  if (mode === "execute" || line.length < MIN_LINE_LENGTH) return undefined;
  if (mode === "ask") {
    if (looksLikePlanningRequest(line, text)) return "plan";
    return looksLikeImplementationRequest(line) ? "execute" : undefined;
  }
  // Has to come before the next check, which refuses changes to a plan: "Implement the plan" would
  // be turned down there.
  if (looksLikeExistingPlanExecution(line)) return "execute";
  if (looksLikeImplementationRequest(line) && !isAboutAPlan(line)) return "execute";
  const isQuestion = looksLikeExplanationRequest(line) && !laterClauseAsksForChange(text);
  return isQuestion ? "ask" : undefined;
}

function firstLine(text: string) {
  return (
    text
      .split(/\r?\n/)
      .map((line) => line.trim())
      .find(Boolean) ?? ""
  );
}

/** Ends at a mark that a blank follows: not within a file name. */
function firstSentence(line: string) {
  return /^.*?[.!?](?=\s|$)/.exec(line)?.[0] ?? line;
}

/**
 * True only if the question mark comes before any full stop or exclamation mark: "Fix the typo.
 * Why?" is still a request.
 */
function isAskedAsQuestion(line: string) {
  return /^[^.!?]*\?/.test(line);
}

function looksLikeImplementationRequest(line: string) {
  return IMPLEMENTATION_REQUEST.test(line) && !isAskedAsQuestion(line);
}

function looksLikeExistingPlanExecution(line: string) {
  return PLAN_EXECUTION_REQUEST.test(line) && !isAskedAsQuestion(line);
}

function clauseAsksForChange(clause: string) {
  if (!PROHIBITION_OPENER.test(clause)) {
    return (
      (clause.length >= MIN_LINE_LENGTH && looksLikeImplementationRequest(clause)) ||
      EDIT_CLAUSE.test(clause)
    );
  }
  // A prohibition asks for a change only if its sense turns: in "Don't forget to update the docs"
  // the rest after "forget" holds "update". "Do not change the API" has no such turn.
  const turn = PROHIBITION_CONTINUES.exec(clause);
  return turn !== null && ANY_CHANGE.test(clause.slice(turn.index + turn[0].length));
}

function laterClauseAsksForChange(text: string) {
  // The lookbehind leaves each mark on its clause, so a later question is still recognised as one.
  // The first clause is dropped below, as the callers judge it themselves.
  const clauses = text
    .split(/(?<=[.!?;])\s+|\r?\n/)
    .map((clause) => clause.trim())
    .filter(Boolean);
  return clauses.slice(1).some(clauseAsksForChange);
}

function looksLikeExplanationRequest(line: string) {
  const whole = firstSentence(line);
  const isQuestion = whole.endsWith("?");
  const sentence = (isQuestion ? whole.replace(QUESTION_BACKGROUND, "") : whole)
    .replace(MODE_LIST, "modes")
    .replace(PLAN_MODE, "the mode");
  const explained = EXPLAINED_PLAN.find((pattern) => pattern.test(sentence));
  // "plan" is among the words that rule a question out. Where the plan is only being explained it
  // is renamed first, so "Explain the plan" is tested as "Explain the document" and leads to Ask.
  const topic = explained
    ? sentence.replace(explained, (phrase) => phrase.replace(/plans?$/i, "document"))
    : sentence;
  // Catches what the word list does not hold: "Explain the plan and run it" asks for more than an
  // explanation.
  if (explained && EXPLAINED_PLAN_CONTINUATION.test(topic)) return false;
  if (BUILD_OR_PLAN_WORDS.test(topic)) return false;
  return EXPLAIN_REQUEST.test(line) || (QUESTION_REQUEST.test(line) && isQuestion);
}

function looksLikePlanningRequest(line: string, text: string) {
  const sentence = firstSentence(line);
  if (sentence.endsWith("?") || INFORMATIONAL_OPENER.test(line)) return false;
  if (laterClauseAsksForChange(text)) return false;
  // A plan to be carried out at once fits neither mode: "Write a plan for the refactor, then
  // implement it" gets no suggestion.
  if (ASKS_FOR_PLAN.test(line) || ASKS_TO_PLAN.test(line)) return !THEN_IMPLEMENT.test(sentence);
  // Without a direct request, both signs are needed. "Do not change any code. List the phases and
  // milestones" has the instruction and two terms; a term counts once, however often it occurs.
  return (
    NO_CHANGE_INSTRUCTION.some((pattern) => pattern.test(text)) &&
    PLANNING_TERMS.filter((term) => term.test(text)).length >= 2 &&
    !looksLikeImplementationRequest(line)
  );
}

function isAboutAPlan(line: string) {
  // File names are masked before the split, which would otherwise cut "Update plan.md with the new
  // steps" at the dot and leave "Update plan", a change to a plan.
  const opening = line.replace(IDENTIFIER_TOKEN, " _ ").split(/[.!?]/)[0] ?? "";
  return PLAN_AS_OBJECT.test(opening);
}
