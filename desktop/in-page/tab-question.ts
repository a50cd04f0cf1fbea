import type { TabQuestion } from "../layer-operations";
import styles from "./window-ui.css";

const sheet = new CSSStyleSheet();
sheet.replaceSync(styles);

/**
 * A question of a web page, over its picture alone: the rest of the window works on. Settles with what
 * stands in the fields, or with null.
 */
export function openTabQuestion(question: TabQuestion, returnFocus: () => void) {
  const host = document.createElement("div");
  host.style.cssText = "position:absolute;inset:0;display:grid;place-items:start center";
  const root = host.attachShadow({ mode: "open" });
  root.adoptedStyleSheets = [sheet];
  root.innerHTML = `<dialog open class="question in-tab" aria-labelledby="title" aria-describedby="text">
    <form method="dialog">
      <h2 id="title"></h2>
      <p id="text"></p>
      <footer><button class="refuse" type="button"></button><button class="accept"></button></footer>
    </form>
  </dialog>`;
  const part = <E extends HTMLElement>(selector: string) => root.querySelector(selector) as E;
  part("h2").textContent = question.title;
  part("p").textContent = question.text;
  const [accept, refuse] = [part(".accept"), part(".refuse")];
  accept.textContent = question.accept;
  refuse.textContent = question.refuse ?? "";
  refuse.hidden = question.refuse === undefined;
  let selected: HTMLInputElement | undefined;
  const fields = question.fields.map(({ label, value, secret }) => {
    const field = Object.assign(document.createElement("input"), { value });
    field.type = secret ? "password" : "text";
    field.autocomplete = "off";
    field.addEventListener("select", () => {
      selected = field;
    });
    const row = document.createElement("label");
    row.append(label, field);
    part("footer").before(row);
    return field;
  });
  const focus = () => {
    (fields[0] ?? accept).focus();
    fields[0]?.select();
  };

  const answer = new Promise<string[] | null>((resolve) => {
    const close = (values: string[] | null) => {
      const hadFocus = document.activeElement === host;
      // The middle mouse button would go on pasting a password that was selected here.
      if (hadFocus && selected?.type === "password") {
        selected.value = " ";
        selected.focus();
        selected.select();
      }
      host.remove();
      if (hadFocus) returnFocus();
      resolve(values);
    };
    part("form").addEventListener("submit", (event) => {
      event.preventDefault();
      close(fields.map(({ value }) => value));
    });
    refuse.addEventListener("click", () => close(null));
    host.addEventListener("keydown", (event) => {
      // What is typed here is not meant for the window's own shortcuts, nor for the web page.
      if (!event.ctrlKey && !event.metaKey && !event.altKey) event.stopPropagation();
      if (event.key === "Escape") close(null);
    });
    host.addEventListener("close", () => close(null));
  });
  // A click beside all that can be used would take the keyboard away.
  host.addEventListener("mousedown", (event) => {
    const [target] = event.composedPath() as Element[];
    if (target?.closest("label, button")) return;
    const keyboard = root.activeElement as HTMLElement | null;
    if (event.button !== 0 || !target?.closest("p")) {
      event.preventDefault();
      if (!keyboard) focus();
      return;
    }
    // Its text can be selected, and stays so while a button has the keyboard.
    const giveBack = () => (String(getSelection()) === "" && keyboard ? keyboard : accept).focus();
    window.addEventListener("mouseup", giveBack, { once: true });
  });

  return {
    element: host,
    answer,
    focus,
    withdraw: () => void host.dispatchEvent(new Event("close")),
  };
}
