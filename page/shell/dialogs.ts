/*
 * Asks the user questions in two dialogs, one for yes or no and one for a choice from a list. The
 * exported `askConfirm` and `askChoice` call through module variables that `installConfirm` and
 * `installChoice` fill, so callers need no dialog at hand. Before installation they answer false
 * and undefined.
 */
import { showDirectionControls } from "../../common/text-direction";
import { el } from "./element";
import { elements } from "./elements";
import { createModalQuestion } from "./modal-question";
import { requireRegion, SINGLE_REGIONS } from "./page-regions";
import { createYesNoQuestion } from "./yes-no-question";

interface ChoiceOption {
  id: string;
  label: string;
}

type ChoiceSearch = (query: string) => Promise<ChoiceOption[]>;

const MAX_QUERY_LENGTH = 80;

let confirm: typeof askConfirm | undefined;
let isConfirmOpen = () => false;
let choose: typeof askChoice | undefined;

/**
 * False also while another question stands. `danger` marks a yes that takes something away, and
 * `unasked` a question that may come while the user is at work elsewhere.
 */
export async function askConfirm(
  message: string,
  acceptLabel: string,
  kind: "plain" | "danger" | "unasked" = "plain",
): Promise<boolean> {
  return (await confirm?.(message, acceptLabel, kind)) ?? false;
}

/** Until it is answered, no other can be asked. */
export function isConfirmAsked(): boolean {
  return isConfirmOpen();
}

/** Answers the chosen option's id. With `search`, letters typed in the dialog look for others. */
export async function askChoice(
  title: string,
  options: readonly ChoiceOption[],
  search?: ChoiceSearch,
): Promise<string | undefined> {
  return choose?.(title, options, search);
}

export function installConfirm(): void {
  requireRegion(SINGLE_REGIONS.confirm);
  const { message, accept } = elements({
    message: "#vantor-confirm-message",
    accept: "button#vantor-confirm-accept",
  });
  const question = createYesNoQuestion("vantor-confirm");
  isConfirmOpen = question.isOpen;
  confirm = (text, acceptLabel, kind) => {
    // Handed to the question rather than run here, so `question.ask` decides when the texts are
    // replaced.
    const prepare = () => {
      message.textContent = showDirectionControls(text);
      accept.textContent = acceptLabel;
      accept.className = kind === "danger" ? "danger" : "primary";
    };
    const answer = question.ask(prepare, { comesUnasked: kind === "unasked" });
    // It would begin where the one before was left.
    message.scrollTop = 0;
    return answer;
  };
}

export function installChoice(): void {
  requireRegion(SINGLE_REGIONS.choice);
  const { dialog, title, list, cancel } = elements({
    dialog: "dialog#lsp-locations",
    title: "#lsp-locations-title",
    list: "#lsp-locations-list",
    cancel: "button#lsp-locations-cancel",
  });
  const question = createModalQuestion<string>(dialog);
  let heading = "";
  let query = "";
  let searchFor: ChoiceSearch | undefined;
  // Number of the latest search. Answers may arrive in another order than the requests, and one
  // that carries an older number is dropped.
  let newestSearch = 0;

  function paint(options: readonly ChoiceOption[]) {
    const buttons = options.map(({ id, label }) =>
      el("button", { type: "button", onclick: () => question.close(id) }, label),
    );
    list.replaceChildren(...buttons);
    // The button that had the focus may just have been replaced. With no options left, Cancel
    // takes it, so the keyboard stays in the dialog.
    (buttons[0] ?? cancel).focus();
  }

  async function search(request: ChoiceSearch) {
    newestSearch += 1;
    const own = newestSearch;
    title.textContent = query === "" ? heading : `${heading}: ${query}`;
    // What can't be searched leaves the options as they are.
    const options = await request(query).catch(() => undefined);
    if (options && own === newestSearch) paint(options);
  }

  dialog.addEventListener("keydown", (event) => {
    if (!searchFor || event.ctrlKey || event.metaKey || event.altKey) return;
    // Keys such as Enter and ArrowDown have names of several characters and pass through to the
    // buttons, while a space belongs to the query. Spreading the key counts a character of two
    // code units as one. Backspace on an empty query searches again with the empty text.
    if (event.key === "Backspace") query = query.slice(0, -1);
    else if ([...event.key].length !== 1) return;
    else if (query.length < MAX_QUERY_LENGTH) query += event.key;
    event.preventDefault();
    search(searchFor);
  });
  cancel.addEventListener("click", () => question.close());

  choose = async (text, options, search) => {
    // Refused before heading, query and search are overwritten, because the open question still
    // uses them.
    if (question.isOpen()) return undefined;
    heading = text;
    query = "";
    searchFor = search;
    const answer = question.ask(() => {
      title.textContent = text;
      paint(options);
    });
    const id = await answer;
    // From here on keys search nothing. Raising the number also makes an answer still on its way
    // too late, or it would fill the list that is emptied next.
    searchFor = undefined;
    newestSearch += 1;
    list.replaceChildren();
    return id;
  };
}
