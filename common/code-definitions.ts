interface Definition {
  name: string;
  kind: "function" | "type";
}

const TYPE_KEYWORDS = [
  "export default class ",
  "export class ",
  "export interface ",
  "export type ",
  "export enum ",
  "class ",
  "struct ",
  "interface ",
  "enum ",
  "namespace ",
  "record ",
  "type ",
];

const FUNCTION_START =
  /^(?:export (?:default function|async function|function)|(?:async )?function) /;

/** Words before a parenthesis that are no names of functions. */
const NO_FUNCTIONS = new Set([
  "if",
  "for",
  "while",
  "switch",
  "catch",
  "using",
  "lock",
  "foreach",
  "elif",
  "elseif",
  "function",
  "typeof",
  "new",
  "return",
  "await",
  "yield",
  "async",
]);

/** Such a word before a name defines it. A receiver or type parameters may stand between. */
const DEFINING =
  /(?:^|\s)(?:defp?|fn|func?|function|procedure|sub|table|exists|#\s*define)[\s*]+(?:<[^<>]*>\s*)?[\w.:<>?]*$/i;
const MODIFIERS =
  /^(?:(?:public|private|protected|internal|static|abstract|override|required|async|get|set)\s+)+[*#]?$/;

/** Languages in which every function has such a word. */
const DEFINED_BY_WORD = /\.(?:kts?|swift|scala|groovy|gradle|rs|go|php|rb|lua|p[lm]|exs?)$/;

/** Languages in which the type of a function stands before its name. */
const DEFINED_BY_TYPE = /\.(?:[ch]|cc|cpp|cxx|hh|hpp|hxx|java|cs|dart|mm?)$/;
/** Without its type parameters. */
const TYPE = /^[\w@[~*][\w\s:*&?[\]@~"]*(?:[\s*&~]|::)$/;
const STATEMENT =
  /\b(?:if|for|while|switch|return|throw|new|delete|else|case|goto|typedef|await|yield|assert)\b/;

const COMMENT = /^(?:\/\/|\/\*|\*(?:[\s*/]|$)|#!?\s|--|<!--)/;
/** What stands behind code and such a sign belongs to a comment. */
const COMMENT_BEFORE = /\/\/|\/\*+[^*]*$|\s(?:#|--)\s/;
const IMPORT = /^(?:(?:import|from|using|use|package|require|#include)\s|export (?:type )?[{*])/;

/** Tells of each line of a file which types and functions it defines. */
export function codeReader(fileName: string): (line: string) => Definition[] {
  const isDefinition = definitionTest(fileName);
  let isInComment = false;

  return (text) => {
    if (isInComment) {
      isInComment = !text.includes("*/");
      return [];
    }
    const line = text.replace(/^\/\*.*?\*\/\s*/, "");
    isInComment = line.startsWith("/*");
    if (COMMENT.test(line) || IMPORT.test(line)) return [];
    const type = typeIn(line);
    const name = functionIn(line, isDefinition);
    return [
      ...(type === undefined ? [] : [{ name: type, kind: "type" as const }]),
      ...(name === undefined ? [] : [{ name, kind: "function" as const }]),
    ];
  };
}

function typeIn(line: string): string | undefined {
  for (const keyword of TYPE_KEYWORDS) {
    const at = line.indexOf(keyword);
    if (at < 0 || (at > 0 && /\w/.test(line.charAt(at - 1)))) continue;
    if (COMMENT_BEFORE.test(line.slice(0, at))) continue;
    const name = upTo(/[:<({=]/, line.slice(at + keyword.length));
    // Else it is a word in a text or an expression, or one of several that are imported.
    const isDefined = /^[\w$@](?!\w*,$)/.test(name) && !/["'`]/.test(line.slice(0, at));
    return isDefined ? name : undefined;
  }
  return undefined;
}

/** A name with a parenthesis behind it may be defined there, or only called. */
interface Candidate {
  /** What stands before the name. */
  lead: string;
  name: string;
  /** What stands behind the parameters; nothing when they go on in the next line. */
  after: string | undefined;
}

function functionIn(
  line: string,
  isDefinition: (candidate: Candidate) => boolean,
): string | undefined {
  const [start] = FUNCTION_START.exec(line) ?? [];
  if (start) return upTo(/\(/, line.slice(start.length));
  const end = line.indexOf("(");
  if (end < 1) return undefined;
  const before = line.slice(0, end).trimEnd();
  let from = before.length;
  while (from > 0 && /\w/.test(before.charAt(from - 1))) from -= 1;
  const name = before.slice(from);
  const lead = before.slice(0, from);
  if (name === "" || NO_FUNCTIONS.has(name) || COMMENT_BEFORE.test(lead)) return undefined;
  const isDefined =
    DEFINING.test(lead) ||
    MODIFIERS.test(lead) ||
    isDefinition({ lead, name, after: behindParameters(line, end) });
  return isDefined ? name : undefined;
}

function definitionTest(fileName: string): (candidate: Candidate) => boolean {
  if (DEFINED_BY_TYPE.test(fileName)) return followsType;
  return DEFINED_BY_WORD.test(fileName) ? () => false : beginsMethod;
}

function followsType({ lead, name, after = "" }: Candidate): boolean {
  const [open, close] = [lead.indexOf("<"), lead.lastIndexOf(">")];
  const type = open < close ? lead.slice(0, Math.max(open, 0)) + lead.slice(close + 1) : lead;
  if (!TYPE.test(type) || STATEMENT.test(type)) return false;
  // "Shop::open(" calls it unless a body follows, "Shop::Shop(" never does.
  if (/^\S+::$/.test(type) && !type.endsWith(`${name}::`)) return /^\s*(?:const|[{:])/.test(after);
  return !/^\s*(?:[+*%.,?|&<>)\]]|-(?!>)|\/(?![/*]))/.test(after);
}

/** The name begins its line, and a body follows. */
function beginsMethod({ lead, after = "" }: Candidate): boolean {
  return ["", "*", "#"].includes(lead) && /^\s*(?::.*)?\{/.test(after);
}

function behindParameters(line: string, start: number): string | undefined {
  let depth = 0;
  for (let at = start; at < line.length; at += 1) {
    if (line[at] === "(") depth += 1;
    else if (line[at] === ")") depth -= 1;
    if (depth === 0) return line.slice(at + 1);
  }
  return undefined;
}

export function upTo(end: RegExp, text: string): string {
  const at = text.search(end);
  return at < 0 ? text : text.slice(0, at);
}
