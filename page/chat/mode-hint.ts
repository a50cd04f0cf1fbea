import type { AgentMode } from "../../common/agent-status";
import { el } from "../shell/element";
import { requireElement } from "../shell/page-regions";
import { suggestedMode } from "./mode-suggestion";

const MODE_NAMES: Record<AgentMode, string> = { ask: "Ask", plan: "Plan", execute: "Execute" };

const REASONS: Partial<Record<`${AgentMode} in ${AgentMode}`, string>> = {
  "plan in ask": "This asks for a plan. You can switch to Plan, or send it as is in Ask. ",
  "ask in plan":
    "This looks like a question rather than something to plan. You can switch to Ask, or send it as is in Plan. ",
  "execute in plan":
    "This asks to make changes or run an existing plan, and Plan is read-only. You can switch to Execute, or send it as is in Plan. ",
  "execute in ask":
    "This looks like a request to change the project, and Ask is read-only. You can switch to Execute, or send it as is in Ask. ",
};

/** The line above the composer that offers a better mode, or says what went wrong with a plan. */
export function createModeHint(switchTo: (mode: AgentMode) => void) {
  const line = requireElement("#agent-mode-hint");
  let suggestion: AgentMode | undefined;
  let guess = { mode: "", draft: "", wanted: undefined as AgentMode | undefined };

  function setText(text: string) {
    suggestion = undefined;
    line.textContent = text;
    line.hidden = text === "";
  }

  return {
    /** Stays until the mode changes; meanwhile nothing is suggested. */
    setText,

    /** After every change. A hint that still fits stays as it is. */
    follow(mode: AgentMode, draft: string) {
      if (guess.mode !== mode || guess.draft !== draft) {
        guess = { mode, draft, wanted: suggestedMode(mode, draft) };
      }
      const { wanted } = guess;
      if (suggestion && wanted !== suggestion) setText("");
      if (!wanted || !line.hidden) return;
      const change = () => switchTo(wanted);
      line.replaceChildren(
        REASONS[`${wanted} in ${mode}`] ?? "",
        el("button", { type: "button", onclick: change }, `Switch to ${MODE_NAMES[wanted]}`),
      );
      line.hidden = false;
      suggestion = wanted;
    },
  };
}
