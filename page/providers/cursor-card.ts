/*
 * Sets up the Cursor card: signing in and out, finding the tool, and two lists of check marks, one
 * for single models and one for whole families. Both lists come from the last painted view, kept
 * in `shown`, which their handlers read at the time of a click. The main process stores only flags
 * of models, so a change to a family is sent as flags of its members.
 */
import { type CursorConnection, isCursorConnection } from "../../common/provider-snapshots";
import { el } from "../shell/element";
import { createModelList, modelPatch } from "./model-list";
import { type CardHooks, createProviderCard } from "./provider-card";

export function mountCursorCard(hooks: CardHooks) {
  const { agent } = vantor;
  // Empty until the first view, so the handlers can read it without a check for undefined.
  let shown: Pick<CursorConnection, "models" | "selectedModel"> = {
    models: [],
    selectedModel: null,
  };
  const card = createProviderCard({ name: "cursor", isView: isCursorConnection, paint }, hooks);
  const showModels = createModelList(card.part("models"), (id, isEnabled) =>
    card.changeSettings(modelPatch("cursor", id, isEnabled, shown.selectedModel)),
  );
  const showFamilies = createModelList(card.part("families"), (family, isEnabled) => {
    // One patch covers the family: if it holds the models "a" and "b", clearing its mark sends
    // both ids with false.
    const ids = shown.models.filter((model) => model.family === family).map(({ id }) => id);
    if (ids.length === 0) return;
    const flags = Object.fromEntries(ids.map((id) => [id, isEnabled]));
    void card.changeSettings({ modelEnabled: { cursor: flags } });
  });

  function paint(view: CursorConnection) {
    const { installed, connected, pending, note, models, families } = view;
    // Set before the lists are drawn, so that a click on a row works with the models of the same
    // view.
    shown = view;
    // Text such as "Run `x` first" becomes three pieces, of which the middle one is a code
    // element.
    card.part("note").replaceChildren(...withCode(note));
    card.part("note").hidden = note === "";
    card.button("sign-in").disabled = !installed || connected || pending;
    card.button("sign-out").disabled = !connected;
    card.button("locate").disabled = pending;
    card.part("models-block").hidden = !connected;
    // Families use the same kind of list as models, with the family's id as the row's id. A family
    // "Fast" with three models reads "Fast (3)".
    showFamilies(
      families.map(({ id, label, modelCount, enabled }) => ({
        id,
        label: `${label} (${modelCount})`,
        enabled,
      })),
    );
    showModels(models, "Loading models from your Cursor account…");
  }

  card.onPress("sign-in", agent.cursorAccountConnect);
  card.onPress("sign-out", agent.cursorAccountDisconnect);
  card.onPress("locate", agent.cursorAccountLocate);
  card.onOpen("usage", agent.cursorAccountUsage);
  return card;
}

/** What stands in backquotes is code. */
const withCode = (text: string) =>
  text.split("`").map((piece, index) => (index % 2 === 0 ? piece : el("code", {}, piece)));
