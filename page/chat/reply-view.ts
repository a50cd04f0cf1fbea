import { withoutPlanFacts } from "../markdown/front-matter";
import { createGrowingMarkdown, type GrowingMarkdownHooks } from "../markdown/growing-markdown";
import { el } from "../shell/element";
import { setChildren } from "../shell/set-children";
import type { ChatState, ChatTurn } from "./chat-state";
import { followingAnswer, questionsIn } from "./chat-turns";
import { createQuestionCards, type QuestionHooks } from "./question-cards";
import { runs } from "./turn-course";

export type ReplyView = ReturnType<ReturnType<typeof createReplyViews>>;

/** Makes views of replies: rendered text, and forms for what the agent asks. */
export function createReplyViews(
  markdown: GrowingMarkdownHooks,
  sendAnswer: QuestionHooks["sendAnswer"],
) {
  /** Of the reply that is being drawn. The words around its questions go on where its text was. */
  let text: { host: HTMLElement; write(text: string): void } | undefined;
  const cards = createQuestionCards({
    renderIntro(words) {
      text?.write(words);
      return text?.host ?? el("div");
    },
    sendAnswer,
  });

  return () => {
    const output = el("div", { className: "agent-output" });
    const host = el("div", { className: "agent-question-intro" });
    const growing = createGrowingMarkdown(host, markdown);
    let drawn = "";

    function update(chat: ChatState, turn: ChatTurn) {
      const isRunning = runs(chat.course) && turn === chat.activeTurn;
      const set = questionsIn(chat, turn);
      // Looking through a long reply takes its time, and most ask nothing.
      const mayAsk = set || (isRunning && turn.output.includes("```vantor-questions"));
      const answer = set && followingAnswer(chat, turn);
      const state = mayAsk ? `${isRunning} ${turn.output.length} ${answer ?? ""}` : "text";
      if (mayAsk && state === drawn) return;
      text = { host, write: growing.update };
      const view = mayAsk ? cards.view(output, turn.output, { set, isRunning, answer }) : undefined;
      if (view) setChildren(output, view.content);
      else {
        growing.update(withoutPlanFacts(turn.output));
        if (state !== drawn) output.replaceChildren(host);
      }
      drawn = state;
    }

    return { output, update, step: growing.step, finish: growing.finish };
  };
}
