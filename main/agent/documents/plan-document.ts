import { isOneOf } from "../../../common/checks";
import type { ConversationTurn } from "../../../common/conversations";
import { PLAN_STATUSES, type PlanStatus } from "../../../common/plans";
import { absoluteFileMention } from "../../../common/user-display";

/**
 * A plan is a Markdown document. It may begin with front matter: lines of `key: value` between two
 * lines of three hyphens, of which the first such pair counts.
 */
interface FrontMatter {
  /** Up to the line feed before the closing line. */
  head: string;
  /** From the line feed that ends the closing line on. */
  rest: string;
}

function frontMatterOf(markdown: string): FrontMatter | undefined {
  const close = markdown.startsWith("---") ? markdown.indexOf("\n---", 3) : -1;
  if (close < 0) return undefined;
  const lineEnd = markdown.indexOf("\n", close + 1);
  return {
    head: markdown.slice(0, close),
    rest: lineEnd < 0 ? "" : markdown.slice(lineEnd),
  };
}

/** Finds the key wherever it first stands, as older files need it. */
export function parseYamlField(markdown: string, key: string): string {
  const head = frontMatterOf(markdown)?.head ?? "";
  const at = head.indexOf(`${key}:`);
  if (at < 0) return "";
  const [, value = ""] = /^[ \t"']*([^\r\n"']*)/.exec(head.slice(at + key.length + 1)) ?? [];
  return value.trim();
}

/** The value of the line that begins with the key. */
function planFrontmatterValue(markdown: string, key: string): string {
  const lines = frontMatterOf(markdown)?.head.split("\n") ?? [];
  const line = lines.find((each) => each.startsWith(`${key}:`)) ?? "";
  const value = line.slice(key.length + 1).trim();
  // Only whole runs are tried: with each quote of a long one it would take seconds.
  return value.replace(/^["']+|(?<!["'])["']+$/g, "").trim();
}

/** The project that a plan is for, by the name of its folder; empty when it names none. */
export function planProject(markdown: string): string {
  return planFrontmatterValue(markdown, "project");
}

export function planStatusFolder(markdown: string): PlanStatus {
  const status = parseYamlField(markdown, "status").toLowerCase();
  return isOneOf(status, PLAN_STATUSES) ? status : "draft";
}

export function hasStatusYaml(markdown: string): boolean {
  const lines = frontMatterOf(markdown)?.head.split("\n") ?? [];
  return lines.some((line) => line.startsWith("status:"));
}

export function applyPlanStatusYaml(markdown: string, status: PlanStatus): string {
  return withKey(markdown, "status", status);
}

/** With the value in place of the key's first one. */
function withKey(markdown: string, key: string, value: string): string {
  const frontMatter = frontMatterOf(markdown);
  const newLine = `${key}: ${value}`;
  if (!frontMatter) return `---\n${newLine}\n---\n\n${markdown}`;
  const { head } = frontMatter;
  const lines = head.split("\n");
  const at = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (at < 0) return withFirstKey(markdown, newLine);
  const lineBreak = at < lines.length - 1 && lines[at]?.endsWith("\r") ? "\r" : "";
  lines[at] = newLine + lineBreak;
  return lines.join("\n") + markdown.slice(head.length);
}

/** For a document with front matter. Its opening line may have more than the hyphens. */
function withFirstKey(markdown: string, line: string) {
  const start = markdown.indexOf("\n") + 1;
  return `${markdown.slice(0, start)}${line}\n${markdown.slice(start)}`;
}

const REFUSALS =
  "\\b(?:cannot|can't|can not|could not|couldn't|unable|denied|rejected|declined|refused|not available|not allowed|not permitted|failed)\\b";
const PLAN_TOOLS = "\\b(?:ExitPlanMode|exit_plan_mode|plan tool|plan submission)\\b";
const FAILED_SUBMISSION = new RegExp(
  `${PLAN_TOOLS}[^]{0,200}${REFUSALS}|${REFUSALS}[^]{0,200}${PLAN_TOOLS}`,
  "i",
);
const FAILED_SUBMISSION_MAX_CHARS = 1500;

/** Why a text can't be a plan at all; null when it may be one. */
export function planMarkdownProblem(markdown: string): "empty" | "failed_submission" | null {
  const body = frontMatterOf(markdown)?.rest ?? markdown;
  if (!body.split("\n").some((line) => isSubstantive(line.trim()))) return "empty";
  const isShort = body.length <= FAILED_SUBMISSION_MAX_CHARS;
  return isShort && FAILED_SUBMISSION.test(body) ? "failed_submission" : null;
}

/** More than a heading, a rule or the edge of a code block. */
function isSubstantive(line: string) {
  const isFrame = /^#{1,6}(?:\s|$)|^(?:```|~~~)|^[-*_]{3,}$/.test(line);
  return line !== "" && !isFrame;
}

/** A document's text without front matter and without a code block around the whole. */
function planBody(markdown: string): { body: string; hasFrontmatter: boolean } {
  const text = markdown.trim();
  const lines = text.split("\n");
  const isFenced =
    lines.length > 1 &&
    /^```(?:markdown|md)\s*$/i.test(lines[0] ?? "") &&
    /^```\s*$/.test(lines.at(-1) ?? "");
  const unwrapped = isFenced ? lines.slice(1, -1).join("\n").trim() : text;
  const frontMatter = frontMatterOf(unwrapped);
  if (!frontMatter) return { body: unwrapped, hasFrontmatter: false };
  const isPlanKey = (line: string) => /^(?:status|title|project|type):/.test(line);
  return {
    body: frontMatter.rest.trim(),
    hasFrontmatter: frontMatter.head.split("\n").some(isPlanKey),
  };
}

const ACTION_VERBS =
  "implement|fix|add|create|build|refactor|rename|remove|delete|update|change|modify|migrate|patch|replace|rewrite|wire|apply|install|edit|insert|append|move|adjust|configure|enable|disable|upgrade|inspect|review|read|check|run|test|verify|write|make|set|extract|introduce|investigate|audit|identify|open|search|locate|confirm|validate|document|save|put|use|call";
const STEP = "^\\s*(?:\\d{1,3}[.)]|[-*+])\\s+(?:\\[[ x]\\]\\s+)?";
const STEP_LINE = new RegExp(`${STEP}\\S`, "i");
const ACTION_STEP = new RegExp(`${STEP}\\**(?:${ACTION_VERBS})\\b`, "i");

const PLAN_HEADING =
  /^[^\S\n]{0,3}#{1,6}[^\S\n].*\b(?:plans?|steps|approach|strategy|roadmap|milestones?|tasks?|to-?do|proposal|proposed (?:changes|solution|approach))\b/im;

const PLAN_LEAD =
  /\b(?:plan|steps?|approach|proposal|proposed|strategy|roadmap|i will|i would|i propose|i recommend|we will|here['’]s (?:how|what|the)|(?:i|we)['’]?ll|to (?:do|implement|achieve|accomplish) this)\b/i;

/** How answers begin that refuse, ask back or report something done. */
const NON_PLAN_OPENER = new RegExp(
  `^(?:(?:sorry|unfortunately|however|note|i['’]?m sorry)[,:\\s]+)*(?:${[
    "i (?:(?:cannot|can not|could not|am unable|did not|have not|do not|need|would need|am not|(?:am|was) not able)\\b|(?:can|couldn|won|didn|haven|don)['’]?t\\b)",
    "i['’]?m (?:unable|not able|not going)",
    "unable to",
    "plan mode is read-only",
    "(?:this|the) (?:session|mode|workspace|environment) is read-only",
    "read-only\\b",
    "(?:could|can|would|do|did|which|what|where|when|why|how|should|are|is) (?:you|i|we|it|this|that)\\b",
    "(?:please|let me know|before i|to proceed|to continue)\\b",
    "no (?:changes|files|plan|action)\\b",
    "nothing (?:was|has been|to)\\b",
    "done\\b",
    "(?:the )?(?:file|change|task) (?:was|has been|is)\\b",
  ].join("|")})`,
  "i",
);

/** Tells a plan from any other answer in plan mode. */
export function looksLikePlanDocument(markdown: string): boolean {
  const { body, hasFrontmatter } = planBody(markdown);
  if (planMarkdownProblem(markdown) !== null) return false;
  if (hasFrontmatter) return body !== "";
  const lines = body.split("\n").filter((line) => line.trim() !== "");
  if (PLAN_HEADING.test(body)) return lines.some((line) => !/^\s{0,3}#/.test(line));

  const opener = (lines[0] ?? "").trim().replace(/^[#>*_\s]+/, "");
  if (lines.at(-1)?.trim().endsWith("?") || NON_PLAN_OPENER.test(opener)) return false;
  if (!lines.some((line) => ACTION_STEP.test(line))) return false;
  const lead = lines.slice(
    0,
    lines.findIndex((line) => STEP_LINE.test(line)),
  );
  return lead.length === 0 || PLAN_LEAD.test(lead.join(" "));
}

/**
 * The document as it is stored: cut out of a code block, with its status and its project. An agent
 * that names another project in its plan would hand it to the agents there.
 */
export function normalizePlanMarkdown(text: string, project: string, status: PlanStatus): string {
  const plan = applyPlanStatusYaml(unfencedDocument(text), status);
  const isNamed = project === "" || planProject(plan) === project;
  return isNamed ? plan : withKey(plan, "project", project);
}

function unfencedDocument(text: string) {
  const fence = text.startsWith("---") ? null : /```(?:markdown|md)\r?\n(?=---)/i.exec(text);
  if (!fence) return text;
  const document = text.slice(fence.index + fence[0].length);
  const end = [...document.matchAll(/^```\r?$/gm)].at(-1)?.index ?? 0;
  return end > 0 ? `${document.slice(0, end).trimEnd()}\n` : text;
}

export function planFilenameFromMarkdown(markdown: string, nowSeconds: number): string {
  const project = parseYamlField(markdown, "project");
  const name = parseYamlField(markdown, "name");
  const stem = name && sanitizePlanStem(project ? `${project}_${name}` : name);
  return stem ? `${stem}.plan.md` : `plan-${nowSeconds}.plan.md`;
}

/** Disks take 255 characters, of which numbers, endings and temporary files need some. */
const MAX_STEM_LENGTH = 160;

function sanitizePlanStem(text: string) {
  const plain = text.replaceAll(" ", "_").replace(/[^A-Za-z0-9._-]/g, "");
  return plain.slice(0, MAX_STEM_LENGTH);
}

/** What the agent said last, sub-agents' reports included. */
export function finalAssistantMarkdown(turns: readonly ConversationTurn[]): string {
  const end = turns.findLastIndex(({ role }) => role === "assistant") + 1;
  const start = turns.slice(0, end).findLastIndex(({ role }) => role === "user") + 1;
  const said = turns.slice(start, end).map(({ text }) => text);
  return said.join("").trim();
}

/** What an agent is told to do with a plan that the user has approved. */
export function buildApprovedPlanPrompt(planPath: string): string {
  return `Implement the approved plan at ${absoluteFileMention(planPath)}. Follow the plan; do not re-plan unless blocked.`;
}
