/*
 * Builds what stands in place of a reply that asks questions: a loader, a form, or a summary of
 * the answers. `view` is called again as the reply grows and picks the state from the question set
 * and the answer; it keeps the open form per output element, so redrawing loses no input. In the
 * form, the cards write into one shared map of answers, and each change refreshes the count and
 * the submit button. Sending swaps the form for a summary and brings it back unless the answer was
 * accepted.
 */
import { el } from "../shell/element";
import { icon } from "../shell/icons";
import { setText } from "../shell/set-text";
import { bindPromptMenu } from "./prompt-menu";
import {
  type AgentQuestion,
  answerCount,
  buildAnswerPayload,
  formatAnswerTranscript,
  pendingQuestionBlock,
  type QuestionAnswer,
  type QuestionChoice,
  type QuestionSet,
  TEXT_LIMIT,
} from "./question-format";

/** A block that is complete sooner never shows that it was being written. */
const QUESTION_LOADER_DELAY_MS = 300;

/** What became of an answer. Only an accepted one leaves the form. */
export type AnswerOutcome = "accepted" | "held" | "failed" | "skipped";

export interface QuestionHooks {
  /** What the agent wrote around its questions, as Markdown. */
  renderIntro(text: string): HTMLElement;
  /**
   * A rejected promise is treated like "failed".
   */
  sendAnswer(payload: string): Promise<AnswerOutcome>;
}

interface QuestionView {
  /**
   * `preparing`: the agent still writes the block. `open`: it waits for the user. `answered`: the
   * next message answers it. `automatic`: there is nothing to choose, and `payload` is the answer.
   */
  state: "preparing" | "open" | "answered" | "automatic";
  content: HTMLElement[];
  /**
   * Set only for `automatic`. `view` sends nothing itself; that is left to its caller.
   */
  payload?: string;
}

interface QuestionContext {
  /** What the reply asks, as far as it is written. */
  set: QuestionSet | undefined;
  isRunning: boolean;
  /**
   * An empty string is an answer too: only undefined means that none has come.
   */
  answer?: string | undefined;
}

interface OpenForm {
  /** The questions it was made for: the words around them may still grow. */
  source: string;
  /** The form, or the summary in its place while an answer is on its way. */
  shown: HTMLElement;
}

/** Turns replies that ask something into forms. */
export function createQuestionCards({ renderIntro, sendAnswer }: QuestionHooks) {
  // Keyed weakly by the output element, so a form can go once its reply is gone from the page.
  const forms = new WeakMap<HTMLElement, OpenForm>();
  const loaderSince = new WeakMap<HTMLElement, number>();

  /**
   * What a reply shows in place of its text; nothing for one that asks nothing. The form of
   * unchanged questions is the same element each time, with all that the user has entered.
   */
  function view(
    output: HTMLElement,
    text: string,
    { set, isRunning, answer }: QuestionContext,
  ): QuestionView | undefined {
    if (!set) {
      // Once the agent has stopped, an unfinished block is no longer held back: the result is
      // undefined and the reply stays plain text.
      const pending = isRunning ? pendingQuestionBlock(text) : undefined;
      if (!pending) {
        loaderSince.delete(output);
        return undefined;
      }
      return { state: "preparing", content: [...intro(pending), loader(output)] };
    }
    if (answer !== undefined) {
      // The kept form and its input end here. Should the answer be missing in a later call, a new,
      // empty form is made.
      forms.delete(output);
      return { state: "answered", content: [...intro(set), answeredSummary(answer)] };
    }
    if (set.questions.length === 0) {
      const payload = buildAnswerPayload(set, new Map());
      return { state: "automatic", content: intro(set), payload };
    }
    const known = forms.get(output);
    // Leaves out the intro text, so that words still arriving around the questions don't throw
    // away a form that is being filled in.
    const source = JSON.stringify([set.questions, set.autoResolved]);
    // The record comes first because the form's own code holds on to it; the empty div only fills
    // `shown` until the next step. Changed questions get a new record, so an answer still on its
    // way from the old form can't put that form back in place of the new one.
    const form = known?.source === source ? known : { source, shown: el("div") };
    if (form !== known) {
      form.shown = questionForm(set, form);
      forms.set(output, form);
    }
    return { state: "open", content: [...intro(set), form.shown] };
  }

  function intro({ introText }: { introText: string }) {
    return introText === "" ? [] : [renderIntro(introText)];
  }

  // Makes a new line on each call but keeps the time of the first. If that was at 1000 ms, a
  // redraw at 1200 waits another 100, and one after 1300 shows at once. Without the kept time, a
  // reply that is redrawn often would never show its loader.
  function loader(output: HTMLElement) {
    const since = loaderSince.get(output) ?? performance.now();
    loaderSince.set(output, since);
    const wait = since + QUESTION_LOADER_DELAY_MS - performance.now();
    const line = el(
      "p",
      { className: "question-loader", role: "status", hidden: wait > 0 },
      icon("spinner"),
      "Preparing question...",
    );
    if (wait > 0) {
      // A timer of a line that was replaced meanwhile only reveals that detached line.
      setTimeout(() => {
        line.hidden = false;
      }, wait);
    }
    return line;
  }

  function questionForm(set: QuestionSet, place: OpenForm) {
    // Every question starts with an empty entry, so the payload is built from a complete map even
    // when optional questions are left open.
    const answers = new Map<string, QuestionAnswer>(
      set.questions.map(({ id }) => [id, { choices: [], freeform: "" }]),
    );
    const count = el("span", { className: "question-count" });
    const submit = el(
      "button",
      { type: "button", className: "primary", onclick: () => void send() },
      "Submit Answers",
    );
    let isSending = false;

    // Only required questions hold the button back: it can be enabled at "1 of 2 answered", and
    // from the start if none is required.
    function refresh() {
      const isAnswered = ({ id }: AgentQuestion) => questionAnswered(answers.get(id));
      const answered = set.questions.filter(isAnswered).length;
      setText(count, `${answered} of ${set.questions.length} answered`);
      submit.disabled = set.questions.some(
        (question) => question.required && !isAnswered(question),
      );
    }

    async function send() {
      // Checks the button as well because the keyboard shortcut gets here without it. `isSending`
      // stops a second send while the first is on its way.
      if (submit.disabled || isSending) return;
      isSending = true;
      const payload = buildAnswerPayload(set, answers);
      showInPlace(answeredSummary(payload));
      // After "held", "failed" or "skipped" the same form element returns with all its input, and
      // can be sent again. After "accepted" `isSending` stays true, so this form never sends
      // twice.
      const outcome = await sendAnswer(payload).catch(() => "failed" as const);
      if (outcome === "accepted") return;
      isSending = false;
      showInPlace(form);
    }

    // Updates the record along with the page. Otherwise the next `view` would bring back the
    // element that was just replaced.
    function showInPlace(element: HTMLElement) {
      place.shown.replaceWith(element);
      place.shown = element;
    }

    const form = el(
      "section",
      { className: "question-form", ariaLabel: "Agent questions" },
      el("h4", { className: "section-label" }, "AGENT QUESTIONS"),
      ...set.questions.map((question) => questionCard(question, answers, refresh)),
      el("footer", {}, count, submit),
    );
    // Listens on the whole form, so it works from any field or button in it. Plain Enter is left
    // to the browser.
    form.addEventListener("keydown", (event) => {
      if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      void send();
    });
    // Sets the count and the button once before any input.
    refresh();
    return form;
  }

  return { view };
}

/**
 * Keeps buttons, text field and the entry in `answers` in step. With a single choice, a button and
 * typed text exclude each other; with multiple choice both count.
 */
function questionCard(
  question: AgentQuestion,
  answers: Map<string, QuestionAnswer>,
  onChange: () => void,
) {
  const { id, prompt, choices } = question;
  const isMultiple = question.type === "multiple_choice";
  const answer = () => answers.get(id) ?? { choices: [], freeform: "" };
  const field = el("textarea", {
    ariaLabel: "Your own answer",
    // The browser would write down what is typed, to restore it after a crash.
    autocomplete: "off",
    maxLength: TEXT_LIMIT,
    placeholder: choices.length > 0 ? "Or type your own answer…" : "Type your answer…",
    rows: 1,
  });
  const buttons = choices.map((choice) => choiceButton(choice, () => choose(choice.value)));

  // The one place that writes an answer. Buttons are matched to choices by index, so both lists
  // have to keep the same order.
  function set(next: QuestionAnswer) {
    answers.set(id, next);
    for (const [index, { value }] of choices.entries()) {
      const button = buttons[index];
      if (button) button.ariaPressed = String(next.choices.includes(value));
    }
    onChange();
  }

  function choose(value: string) {
    const { choices: chosen, freeform } = answer();
    // If removing the value changes nothing, it wasn't chosen yet. With "a" and "b" chosen, "a"
    // leaves just "b", while "c" is added at the end. Clicking the chosen button of a single
    // choice clears it.
    const others = chosen.filter((each) => each !== value);
    const isAdded = others.length === chosen.length;
    if (isMultiple) {
      set({ choices: isAdded ? [...chosen, value] : others, freeform });
    } else {
      // Setting the value from code fires no input event, so the typed text is cleared in the
      // answer as well.
      field.value = "";
      set({ choices: isAdded ? [value] : [], freeform: "" });
    }
  }

  // Cut and paste from this menu dispatch input events, so the listener below hears of them.
  bindPromptMenu(field);
  field.addEventListener("input", () => {
    // Blank text doesn't drop a button's choice, as it wouldn't count as an answer either.
    const isReplacing = !isMultiple && field.value.trim() !== "";
    set({ choices: isReplacing ? [] : answer().choices, freeform: field.value });
  });

  return el(
    "div",
    {
      className: isMultiple ? "question-card question-card-multiple" : "question-card",
      role: "group",
      ariaLabel: prompt,
    },
    el("p", { className: "question-prompt" }, prompt),
    ...buttons,
    field,
  );
}

function choiceButton({ label, description }: QuestionChoice, choose: () => void) {
  const properties = { type: "button", ariaPressed: "false", onclick: choose } as const;
  const button = el(
    "button",
    { ...properties, className: "question-choice" },
    el("span", {}, label),
  );
  if (description) button.append(el("small", {}, description));
  return button;
}

function questionAnswered(answer: QuestionAnswer | undefined): boolean {
  return answer !== undefined && (answer.choices.length > 0 || answer.freeform.trim() !== "");
}

/**
 * Serves a payload just built as well as an answer taken from the chat. A payload that can't be
 * formatted is shown as it is.
 */
function answeredSummary(payload: string) {
  const text = formatAnswerTranscript(payload) ?? payload;
  const transcript = el("pre", { className: "question-transcript", hidden: true }, text);
  const toggle = el("button", { type: "button", className: "quiet", ariaExpanded: "false" });
  toggle.textContent = "View answers";
  toggle.addEventListener("click", () => {
    transcript.hidden = !transcript.hidden;
    toggle.ariaExpanded = String(!transcript.hidden);
    toggle.textContent = transcript.hidden ? "View answers" : "Hide answers";
  });
  return el(
    "div",
    { className: "question-answered" },
    el("span", {}, `✓ ${answerCount(text)} agent questions answered`),
    toggle,
    transcript,
  );
}
