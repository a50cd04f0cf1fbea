import { el } from "../shell/element";

/** A part of the form that is shown for one kind of connection only. */
export interface ConnectionSection {
  element: HTMLElement;
  fields: Record<string, HTMLElement>;
  /** Fills the choices that depend on the project. */
  showProject(projectId: string, keepsSaved: boolean): void;
  read(): object;
}

type Choice = readonly [value: string, label: string];

export function textField(value: string, maxLength: number) {
  return el("input", { type: "text", autocomplete: "off", spellcheck: false, maxLength, value });
}

export function numberField(value: number, most: number) {
  return el("input", { type: "number", min: "1", max: `${most}`, value: `${value}` });
}

/** A value that is not among the choices leaves none selected. */
export function selectField(choices: readonly Choice[], value: string) {
  const field = el("select");
  showChoices(field, choices, value);
  return field;
}

export function showChoices(field: HTMLSelectElement, choices: readonly Choice[], value: string) {
  field.replaceChildren(...choices.map(([value, label]) => el("option", { value }, label)));
  field.value = value;
}

/** Names that stand for themselves, below a line that chooses none of them. */
export function namedChoices(none: string, names: readonly string[]): Choice[] {
  return [["", none], ...names.map((name) => [name, name] as const)];
}

/** Fields that share a row where there is room. */
export function fieldRow(...fields: HTMLElement[]) {
  return el("div", { className: "connection-row" }, ...fields);
}

/** A line about a field, which is announced when it changes. */
export function guidance(text = "") {
  return el("p", { className: "connection-guidance", ariaLive: "polite" }, text);
}
