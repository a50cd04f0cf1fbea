/*
 * Makes a button whose label is both its accessible name and its tooltip.
 */
import { el } from "../shell/element";

export function toolButton(text: string, label: string, onclick: () => void) {
  return el("button", { type: "button", ariaLabel: label, title: label, onclick }, text);
}
