/*
 * Shows the usage counters as a card with totals, a block for each provider, a reset button and an
 * explanatory dialog. Pushed views, the first status answer and the answer to a reset all pass
 * through paint, which replaces the provider blocks and keeps the caption that the reset question
 * quotes. Labels come with the view, so hardly anything is formatted here.
 */
import type { MeterProviderRow, VantormeterView } from "../../common/usage-meter";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { onFirstSight } from "../shell/first-sight";

/** The odometer of AI usage below the providers. Its texts come ready from the main process. */
export function mountVantormeter(): void {
  const { agent } = vantor;
  const parts = elements({
    card: "#vantormeter",
    empty: "#vantormeter-empty",
    used: "#vantormeter-used",
    turns: "#vantormeter-turns",
    total: "#vantormeter-total",
    input: "#vantormeter-input",
    output: "#vantormeter-output",
    note: "#vantormeter-note",
    since: "#vantormeter-since",
    providers: "#vantormeter-providers",
    reset: "button#vantormeter-reset",
    info: "button#vantormeter-info",
    disclaimer: "dialog#vantormeter-disclaimer",
    explain: "#vantormeter-explain",
    close: "button#vantormeter-close",
  });
  // Stands in the reset question until a first view has been painted.
  let periodCaption = "0 turns · 0 tokens";

  function paint(view: VantormeterView) {
    periodCaption = view.periodCaption;
    parts.explain.textContent = view.explain;
    parts.empty.hidden = !view.empty;
    // Exactly one of the two parts is visible: the empty text or the figures.
    parts.used.hidden = view.empty;
    parts.turns.textContent = view.turnsLabel;
    parts.total.textContent = view.totalLabel;
    parts.input.textContent = view.inputLabel;
    parts.output.textContent = view.outputLabel;
    parts.note.textContent = view.usageNote;
    parts.note.hidden = view.usageNote === "";
    parts.since.textContent = view.sinceLabel;
    // The blocks are rebuilt on each paint, which would fold up every model list. The ids of the
    // open ones are noted first: if only the list of provider "a" is open, only the new block with
    // id "a" starts open. A provider whose list was missing from one paint starts closed again.
    const open = new Set(
      [...parts.providers.querySelectorAll<HTMLElement>("details[open]")].map(
        ({ dataset }) => dataset.provider,
      ),
    );
    parts.providers.replaceChildren(
      ...view.providers.map((provider) => providerBlock(provider, open.has(provider.id))),
    );
  }

  /** The card keeps showing what it knows when the main process can't tell. */
  const show = (view: Promise<VantormeterView>) => view.then(paint, () => undefined);

  parts.reset.addEventListener("click", async () => {
    const question = [
      "Reset Vantormeter Odometer?",
      "This resets Vantor's local turn and token counters. Provider billing/account usage is unaffected.",
      `Current period: ${periodCaption}`,
    ].join("\n\n");
    // The counters are reset only after confirmation, and the answer is the view to paint. If the
    // reset fails, the old figures stay.
    if (await askConfirm(question, "Reset")) await show(agent.vantormeterReset());
  });
  parts.info.addEventListener("click", () => parts.disclaimer.showModal());
  parts.close.addEventListener("click", () => parts.disclaimer.close());
  agent.onVantormeter(paint);
  // The first status is requested from this callback and not directly while mounting. Views pushed
  // earlier are painted all the same.
  onFirstSight(parts.card, () => void show(agent.vantormeterStatus()));
}

function providerBlock(provider: MeterProviderRow, isOpen: boolean) {
  const { id, name, percent, percentLabel, turnsCaption, detailCaption, models } = provider;
  // The bar runs to 100, so a percent of 25 fills a quarter of it.
  const bar = el("progress", { max: 100, value: percent, ariaLabel: `Share of ${name}` });
  const list = el("details", { open: isOpen }, el("summary", {}, "Models"));
  // This is the mark by which paint finds out which provider an open list belongs to. Without it
  // no list would stay open across updates.
  list.dataset.provider = id;
  list.append(...models.map(({ caption }) => el("p", {}, caption)));
  return el(
    "article",
    { className: "usage-provider" },
    el("header", {}, el("strong", {}, name), el("span", {}, percentLabel)),
    el("p", {}, turnsCaption),
    el("p", {}, detailCaption),
    bar,
    ...(models.length > 0 ? [list] : []),
  );
}
