import { normalizeBrowserUrl } from "../../common/web-address";
import { el } from "../shell/element";
import { leaveFocus } from "../shell/keep-focus";
import { toolButton } from "./tool-button";

interface AddressBoxHooks {
  onGo(url: string): void;
  /** What was typed is no address of a web page. */
  onRefuse(): void;
}

/** Says where a browser tab is, and takes the address where it is to go. */
export function createAddressBox({ onGo, onRefuse }: AddressBoxHooks) {
  let current = "";
  let answered = 0;
  /** What stands there is the page's address, the user's, or that of a page that was asked for. */
  let holds: "current" | "typed" | "awaited" = "current";

  const input = el("input", {
    type: "text",
    placeholder: "https:// or localhost URL",
    ariaLabel: "Browser address",
    title: "Browser address",
    spellcheck: false,
    autocomplete: "off",
  });
  const button = toolButton("Go", "Navigate", go);
  const element = el("span", { className: "browser-address" }, input, button);

  function showCurrent() {
    holds = "current";
    if (input.value === current) return;
    input.value = current;
    if (document.activeElement === input) input.select();
  }

  function go() {
    const url = normalizeBrowserUrl(input.value);
    if (url === undefined) return onRefuse();
    holds = "awaited";
    input.value = url;
    onGo(url);
  }

  button.addEventListener("mousedown", leaveFocus);
  input.addEventListener("input", () => {
    holds = "typed";
  });
  let isEntered = false;
  input.addEventListener("mousedown", () => {
    isEntered = document.activeElement !== input;
  });
  input.addEventListener("click", () => {
    // Who has dragged wants what he dragged over.
    if (isEntered && input.selectionStart === input.selectionEnd) input.select();
  });
  input.addEventListener("keydown", (event) => {
    if (event.isComposing || !["Enter", "Escape"].includes(event.key)) return;
    event.preventDefault();
    if (event.key === "Enter") return go();
    showCurrent();
    input.select();
  });
  element.addEventListener("focusout", ({ relatedTarget }) => {
    // The keyboard may also have gone to another window, and comes back.
    const isLeft = !element.contains(relatedTarget as Node) && document.activeElement !== input;
    if (isLeft && holds === "typed") showCurrent();
  });

  return {
    element,
    focus() {
      input.focus();
      input.select();
    },
    /** The page that the user leaves still tells its address until the next one comes. */
    show(url: string, answers = 0) {
      const isNew = url !== current || answers !== answered;
      current = url;
      answered = answers;
      if (holds === "current" || (holds === "awaited" && isNew)) showCurrent();
    },
    /** No other page comes. */
    giveUp() {
      if (holds === "awaited") showCurrent();
    },
  };
}
