/*
 * Small builders shared by the plug-in views; each returns a new element and keeps nothing.
 */
import { el } from "../shell/element";

export const caption = (text: string) => el("p", { className: "text-muted" }, text);

/**
 * The explicit type matters, as a button without one submits the form it stands in.
 */
export const button = (label: string, className: string, onclick: () => unknown) =>
  el("button", { type: "button", className, onclick }, label);

/**
 * The label comes first, as in ["Needs Setup", "needs-setup"].
 */
export const select = (
  ariaLabel: string,
  options: readonly (readonly [label: string, value: string])[],
) =>
  el("select", { ariaLabel }, ...options.map(([label, value]) => el("option", { value }, label)));

export const facts = (rows: readonly (readonly [term: string, value: string | Node])[]) =>
  el(
    "dl",
    { className: "plugins-facts" },
    ...rows.map(([term, value]) => el("div", {}, el("dt", {}, term), el("dd", {}, value))),
  );

/**
 * An empty summary adds no paragraph.
 */
export const detailSection = (title: string, summary: string, ...content: Node[]) =>
  el(
    "section",
    { className: "plugins-section" },
    el("h4", { className: "settings-group" }, title),
    ...(summary ? [caption(summary)] : []),
    ...content,
  );
