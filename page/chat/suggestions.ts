/*
 * While a reference is typed, this looks up matching rows and lets mouse or keyboard put one into
 * the prompt. A refresh notes the caret and text, waits for a pause, then asks the catalog and
 * shows the ranked answer. Answers can arrive late, so a counter marks which lookup still counts;
 * hiding raises it too. Choosing a row reads the prompt afresh before replacing anything.
 */
import type { CompletionRow } from "../../common/composer";
import { el } from "../shell/element";
import { icon } from "../shell/icons";
import {
  completionAcceptsKey,
  composerCatalogQuery,
  composerToken,
  rankCompletions,
} from "./completion-token";

const DELAY_MS = 180;

interface SuggestionHooks {
  /** Puts the text in place of what was typed. */
  replace(start: number, end: number, text: string): void;
}

/** Completes references to files, secrets, connections and skills while they are typed. */
export function createSuggestions(
  prompt: HTMLTextAreaElement,
  list: HTMLElement,
  { replace }: SuggestionHooks,
) {
  let rows: readonly CompletionRow[] = [];
  let chosen = -1;
  // Raised by each refresh that sees a change and by each hide, which makes lookups already under
  // way stale.
  let newest = 0;
  let noted = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  // The caret counts as well as the text, because moving it can put another token before it.
  const place = () => `${prompt.selectionStart} ${prompt.value}`;

  /** After every change of the text or the caret, and after nothing else. */
  function refresh() {
    if (noted === place()) return;
    noted = place();
    clearTimeout(timer);
    newest += 1;
    const own = newest;
    timer = setTimeout(() => void look(own), DELAY_MS);
  }

  async function look(own: number) {
    const text = prompt.value;
    // A caret or text that moved on without a refresh yields no token, so the list is emptied.
    const token = noted === place() ? composerToken(text, prompt.selectionStart) : undefined;
    if (!token) return show([]);
    const { kind } = token;
    const query = composerCatalogQuery(token);
    const found = await vantor.composer.complete({ kind, query }).catch(() => []);
    // The counter drops answers overtaken by a newer lookup or a hide; the text check catches
    // edits no refresh has seen yet.
    if (own === newest && text === prompt.value) show(rankCompletions(found, query));
  }

  function show(next: readonly CompletionRow[]) {
    rows = next;
    chosen = rows.length > 0 ? 0 : -1;
    list.hidden = rows.length === 0;
    list.replaceChildren(...rows.map(option));
    mark();
  }

  function option(row: CompletionRow, index: number) {
    const properties = { role: "option", id: `agent-suggestion-${index}`, className: "suggestion" };
    const element = el(
      "div",
      properties,
      ...(row.icon === "skill" ? [icon("wrench")] : []),
      el("span", {}, row.label),
      el("small", { className: "truncate" }, row.detail),
    );
    // Acts on mousedown, since cancelling its default keeps the focus in the prompt.
    element.addEventListener("mousedown", (event) => {
      // The keyboard stays in the text.
      event.preventDefault();
      if (event.button === 0) accept(row, "click");
    });
    return element;
  }

  function mark() {
    for (const [index, element] of [...list.children].entries()) {
      element.ariaSelected = String(index === chosen);
    }
    list.children[chosen]?.scrollIntoView({ block: "nearest" });
    if (chosen < 0) prompt.removeAttribute("aria-activedescendant");
    else prompt.setAttribute("aria-activedescendant", `agent-suggestion-${chosen}`);
  }

  function accept(row: CompletionRow, key: string): boolean {
    const caret = prompt.selectionStart;
    const token = composerToken(prompt.value, caret);
    if (!token) {
      hide();
      return false;
    }
    if (!completionAcceptsKey(token.kind, key)) return false;
    // Only the part from the token's start to the caret is replaced; text after the caret stays.
    replace(token.start, caret, `${row.insert} `);
    hide();
    return true;
  }

  /** Stays hidden until the text or the caret changes. */
  function hide() {
    // Noting the present place makes a refresh at the same place return early, so the list does
    // not reopen.
    noted = place();
    clearTimeout(timer);
    newest += 1;
    show([]);
  }

  return {
    refresh,
    hide,
    /** True when the key was meant for the list. */
    onKeyDown({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
      if (rows.length === 0 || ctrlKey || metaKey || altKey) return false;
      if (key === "Escape") {
        hide();
        return true;
      }
      if (key === "ArrowDown" || key === "ArrowUp") {
        const next = chosen + (key === "ArrowDown" ? 1 : -1);
        // The choice stops at both ends: with three rows, ArrowDown on index 2 gives 3, which is
        // cut back to 2.
        chosen = Math.min(Math.max(next, 0), rows.length - 1);
        mark();
        return true;
      }
      const row = rows[chosen];
      // False also when the token is gone or its kind does not take this key.
      return row !== undefined && ["Enter", "Tab", "ArrowRight"].includes(key) && accept(row, key);
    },
  };
}
