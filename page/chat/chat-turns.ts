import { firstQuestion } from "../../common/agent-answers";
import {
  boundedConversationPreview,
  shortChatTitle,
  visibleAssistantLines,
} from "../../common/chat-title";
import type { ConversationTurn } from "../../common/conversations";
import { REDACTED } from "../../common/durable-text";
import type { JobState } from "../../common/jobs";
import { displayAttachments, visibleUserText } from "../../common/user-display";
import type { ChatState, ChatTurn, ShownAttachment, SubagentLine, UserMessage } from "./chat-state";
import {
  answersSet,
  isAnswerPayload,
  parseAgentQuestions,
  type QuestionSet,
} from "./question-format";
import { STATUS, type StatusKey, textNotice } from "./status-texts";

export const UNTITLED = "New Chat";

/** Makes the stored turns real, before anything is added to them or shown. */
export function wakeTurns(chat: ChatState): void {
  const { asleep, title, preview, membershipText } = chat;
  if (asleep.length === 0) return;
  chat.asleep = [];
  for (const turn of asleep) replayTurn(chat, turn);
  // The list knows all of it already.
  Object.assign(chat, { title, preview, membershipText });
}

/** Begins a turn. Without a text the agent began it. */
export function beginTurn(
  chat: ChatState,
  source: string,
  attachments: readonly ShownAttachment[] = [],
): ChatTurn {
  wakeTurns(chat);
  const message = messageOf(source, attachments);
  const text = message?.text ?? "";
  const turn: ChatTurn = {
    day: newDay(chat),
    message,
    subagents: [],
    output: "",
    isInCode: false,
    isPending: false,
  };
  if (text !== "") {
    chat.membershipText += `\n${text}`;
    if (chat.title === "" || chat.title === UNTITLED) {
      chat.title = shortChatTitle(firstQuestion(text) ?? text) || chat.title;
    }
    chat.listed = true;
    if (!isAnswerPayload(text)) notePreview(chat, text.split("\n").find(tellsSomething));
  }
  chat.turns.push(turn);
  chat.activeTurn = turn;
  return turn;
}

function messageOf(
  source: string,
  attachments: readonly ShownAttachment[] = [],
): UserMessage | null {
  const text = visibleUserText(source);
  const shown = (attachments.length > 0 ? attachments : displayAttachments(source)).map(
    ({ id, label, image }) => ({ id, label, image }),
  );
  return text !== "" || shown.length > 0 ? { text, attachments: shown } : null;
}

/** Gives a turn that was begun elsewhere the message that began it. */
export function nameTurn(chat: ChatState, turn: ChatTurn, source: string): void {
  const named = { ...turn, message: messageOf(source) };
  chat.turns = chat.turns.map((each) => (each === turn ? named : each));
  if (chat.activeTurn === turn) chat.activeTurn = named;
}

function newDay(chat: ChatState) {
  const today = new Date().toDateString();
  if (chat.lastDay === today) return null;
  chat.lastDay = today;
  return today;
}

/** Adds lines to the reply. Answers the status that they tell, when they tell one. */
export function appendOutput(chat: ChatState, text: string): StatusKey | undefined {
  wakeTurns(chat);
  const notice = textNotice(text);
  const shown = notice ? STATUS[notice] : visibleAssistantLines(text);
  // It held nothing but a title.
  if (shown === "" && text !== "") return undefined;
  if (notice === undefined && shown !== "") chat.membershipText += `\n${shown}`;
  const turn = chat.activeTurn ?? beginTurn(chat, "");
  turn.output += `${shown}\n`;
  for (const line of shown.split("\n")) {
    if (/^\s*(?:```|~~~)/.test(line)) turn.isInCode = !turn.isInCode;
    else if (!turn.isInCode && tellsSomething(line)) notePreview(chat, line);
  }
  return notice;
}

function tellsSomething(line: string) {
  return line.trim() !== "" && !/^\s*(?:```|\{)/.test(line);
}

function notePreview(chat: ChatState, line: string | undefined) {
  if (line !== undefined) chat.preview = boundedConversationPreview(line);
}

/** One line for each sub-agent, which changes where it stands. */
export function showSubagent(chat: ChatState, line: SubagentLine): void {
  wakeTurns(chat);
  const known = chat.turns
    .flatMap(({ subagents }) => subagents)
    .find(({ jobId }) => jobId === line.jobId);
  if (known) Object.assign(known, line);
  else (chat.activeTurn ?? beginTurn(chat, "")).subagents.push({ ...line });
}

function replayTurn(chat: ChatState, { role, text, kind, ref }: ConversationTurn): void {
  if (kind === "agent_event" && ref) {
    showSubagent(chat, { jobId: ref, text, state: subagentStateFromText(text) });
  } else if (role === "user") {
    beginTurn(chat, text);
  } else if (text !== "") {
    appendOutput(chat, text.replace(/\n$/, ""));
  }
}

const SUBAGENT_ENDS: readonly [beginning: string, state: JobState][] = [
  ["Sub-agent finished:", "succeeded"],
  ["Sub-agent failed:", "failed"],
  ["Sub-agent stopped:", "stopped"],
];

function subagentStateFromText(text: string): JobState {
  return SUBAGENT_ENDS.find(([beginning]) => text.startsWith(beginning))?.[1] ?? "running";
}

const questions = new WeakMap<ChatTurn, { output: string; set: QuestionSet | undefined }>();

/** Read once for each change of the reply. */
function questionsOf(turn: ChatTurn): QuestionSet | undefined {
  const { output } = turn;
  const known = questions.get(turn);
  if (known?.output === output) return known.set;
  // Looking for blocks in a long reply takes its time, and most replies ask nothing.
  const set = output.includes('"questions"') ? parseAgentQuestions(output) : undefined;
  questions.set(turn, { output, set });
  return set;
}

/**
 * What the agent asks in this turn. Questions of one choice answer themselves, but never twice in a
 * row: an agent that goes on asking would run on without the user.
 */
export function questionsIn(chat: ChatState, turn: ChatTurn): QuestionSet | undefined {
  const set = questionsOf(turn);
  if (set?.questions.length !== 0 || !isAnswerPayload(turn.message?.text ?? "")) return set;
  const before = chat.turns[chat.turns.indexOf(turn) - 1];
  const wasAutomatic = before && questionsOf(before)?.questions.length === 0;
  return wasAutomatic ? { ...set, questions: set.autoResolved, autoResolved: [] } : set;
}

/** The message that answers the questions of this turn, which the user may do after others. */
export function followingAnswer(chat: ChatState, turn: ChatTurn): string | undefined {
  const set = questionsOf(turn);
  const [next, ...later] = chat.turns.slice(chat.turns.indexOf(turn) + 1);
  if (!set || !next) return undefined;
  if (isAnswerTo(chat, turn, next)) return next.isPending ? undefined : next.message?.text;
  const answer = later.find(({ message }) => message && answersSet(message.text, set));
  return answer?.isPending === false ? answer.message?.text : undefined;
}

/** An answer is shown with its questions, not as a message of its own. */
export function answersQuestions(chat: ChatState, turn: ChatTurn): boolean {
  const before = chat.turns[chat.turns.indexOf(turn) - 1];
  return (
    before !== undefined && questionsOf(before) !== undefined && isAnswerTo(chat, before, turn)
  );
}

/**
 * Of the message right behind questions. One that may not be kept was their answer; others may be the
 * late answer to an earlier form.
 */
function isAnswerTo(chat: ChatState, asking: ChatTurn, { message }: ChatTurn): boolean {
  const text = message?.text ?? "";
  if (text === REDACTED) return true;
  if (!isAnswerPayload(text)) return false;
  const isMeant = (turn: ChatTurn) => {
    const set = questionsOf(turn);
    return set !== undefined && answersSet(text, set);
  };
  const earlier = chat.turns.slice(0, chat.turns.indexOf(asking));
  return isMeant(asking) || !earlier.some(isMeant);
}

/** Stored turns that end without a question, as nearly all do: not to be read again at each drawing. */
const silent = new WeakSet<readonly ConversationTurn[]>();

/** The agent waits for the user. Only the newest turn can ask. */
export function hasOpenQuestions(chat: ChatState): boolean {
  const { asleep } = chat;
  if (!silent.has(asleep)) {
    if (asleep.at(-1)?.text.includes('"questions"')) wakeTurns(chat);
    else silent.add(asleep);
  }
  const last = chat.turns.at(-1);
  return last !== undefined && (questionsIn(chat, last)?.questions.length ?? 0) > 0;
}
