/*
 * Draws the language cards from status snapshots and sends the user's choices back to
 * languageServices. refresh and lookAgain both read a snapshot: refresh hands it straight to
 * paint, while lookAgain paints only when it differs from what is shown. Saving, starting,
 * restarting and stopping report their result in the note and then refresh. Cards are replaced as
 * a whole, so paint protects a path that is being typed and carries the keyboard focus over, and
 * browse finds its field anew by data-slot.
 */
import type { LanguageServicesSnapshot, LanguageSlotStatus } from "../../common/language-services";
import { type LanguageSlotId, slotLabel } from "../../common/language-slots";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { settingsError } from "../shell/error-texts";
import { createLatestRequest } from "../shell/latest-request";
import { userText } from "../shell/user-text";

/**
 * Gives the order of the sections; a slot whose group is not listed here gets no card.
 */
const GROUPS = [
  ["application", "Application languages"],
  ["web", "Web / docs"],
] as const;

/**
 * The keys are also the names of the methods that run calls on languageServices.
 */
const ACTIONS = {
  start: { label: "Start", done: "started" },
  restart: { label: "Restart", done: "restarted" },
  stop: { label: "Stop", done: "stopped" },
} as const;
type Action = keyof typeof ACTIONS;

/** One card for each language: which server it has, and the way to choose, start and stop it. */
export function mountLanguageServices(projectId: () => string | null) {
  const { acquisition, groups, note } = elements({
    acquisition: "#language-acquisition",
    groups: "#language-service-groups",
    note: "#language-status",
  });
  const { languageServices } = vantor;
  const latest = createLatestRequest();
  /** What the cards show, as text. */
  let shown = "";

  function tell(text: string, isError = false) {
    note.textContent = text;
    note.classList.toggle("settings-error", isError);
  }

  const tellFailure = (failure: unknown) =>
    tell(settingsError(userText(failure), "The action could not be completed."), true);

  function paint(snapshot: LanguageServicesSnapshot) {
    acquisition.textContent = `Acquisition: ${snapshot.acquisition}`;
    const focused = document.activeElement;
    // Undefined when the focus is in no card. controlsOf then matches nothing, place is -1 and the
    // focus is left alone.
    const slot = focused?.closest<HTMLElement>("[data-slot]")?.dataset.slot;
    // A path that is being typed must not be lost.
    if (slot && focused instanceof HTMLInputElement && isTyped(focused)) return;
    // Set only after the return above: a snapshot that was held back does not count as shown, so
    // lookAgain can still draw it.
    shown = JSON.stringify(snapshot);
    const place = controlsOf(slot).indexOf(focused as HTMLElement);
    groups.replaceChildren(
      ...GROUPS.flatMap(([group, heading]) => [
        el("h3", { className: "settings-group" }, heading),
        ...snapshot.slots.filter((each) => each.group === group).map(languageCard),
      ]),
    );
    if (place < 0) return;
    // A button that was pressed is often gone afterwards: the one in its place has the keyboard.
    const controls = controlsOf(slot);
    // On an active server the controls are the path, Browse, Save override, Restart and Stop, so a
    // pressed Stop has place 4. Once stopped, the card has only four, with Start at 3, and this
    // last one gets the focus.
    (controls[place] ?? controls.at(-1))?.focus();
  }

  const controlsOf = (slot?: string) => [
    ...groups.querySelectorAll<HTMLElement>(`[data-slot="${slot}"] :is(input, button)`),
  ];

  const read = (show: (snapshot: LanguageServicesSnapshot) => void) =>
    latest(languageServices.status({ projectId: projectId() }), show).catch(() => undefined);

  const refresh = () => read(paint);

  /** The user may have installed a server, as its card says, in a terminal here or elsewhere. */
  function lookAgain() {
    if (!acquisition.checkVisibility()) return;
    void read((snapshot) => {
      // A button that is being pressed must not be replaced for nothing.
      if (JSON.stringify(snapshot) !== shown) paint(snapshot);
    });
  }

  async function save(slot: LanguageSlotId, field: HTMLInputElement) {
    // Read before waiting: what is typed during the save then differs from the new defaultValue
    // and still counts as typed.
    const override = field.value;
    try {
      await languageServices.save({ projectId: projectId(), slot, override });
      // Nothing is lost any more when the card is drawn anew.
      field.defaultValue = override;
      tell(`${slotLabel(slot)} override saved.`);
    } catch (failure) {
      tellFailure(failure);
    }
    // A server that was stopped by it has had the cards drawn too early.
    await refresh();
  }

  async function browse(slot: LanguageSlotId) {
    try {
      const { path } = await languageServices.browse({ slot });
      // The card may have been drawn anew since.
      const field = groups.querySelector<HTMLInputElement>(`[data-slot="${slot}"] input`);
      if (path === null || !field) return;
      // Only value changes, so the field counts as typed and paint leaves it alone while it has
      // the focus.
      field.value = path;
      // Kept like a typed one, and saved with the Enter key.
      field.focus();
    } catch (failure) {
      tellFailure(failure);
    }
  }

  async function run(action: Action, slot: LanguageSlotId) {
    try {
      await languageServices[action]({ slot });
      tell(`${slotLabel(slot)} ${ACTIONS[action].done}.`);
    } catch (failure) {
      tellFailure(failure);
    }
    await refresh();
  }

  function languageCard(slot: LanguageSlotStatus): HTMLElement {
    const { id, label, state, detail, installHint, path } = slot;
    const isBad = state === "invalid" || state === "error";
    // Filled through defaultValue, which keeps the saved path beside the typed one; isTyped
    // compares the two.
    const override = el("input", {
      type: "text",
      defaultValue: slot.override,
      placeholder: "Override path (optional)",
      autocomplete: "off",
      spellcheck: false,
      ariaLabel: `${label} override path`,
      ariaInvalid: String(state === "invalid"),
      onkeydown({ key }) {
        if (key === "Enter") void save(id, override);
      },
    });
    // The cards share their button texts, so the spoken name starts with the language to tell them
    // apart.
    const button = (text: string, onclick: () => unknown) =>
      el("button", { type: "button", ariaLabel: `${label} ${text.toLowerCase()}`, onclick }, text);

    const title = `${label} — ${state === "invalid" ? "invalid override" : state}`;
    const card = el(
      "div",
      { className: "settings-card language-card" },
      el(
        "div",
        { className: "settings-row" },
        el(
          "div",
          { className: "settings-text" },
          el("h4", {}, title),
          el("p", { className: isBad ? "settings-error" : "" }, detail),
        ),
        override,
        button("Browse", () => browse(id)),
      ),
      el(
        "div",
        { className: "settings-row" },
        rowText("Actions", "Start, restart, and stop affect this language slot only."),
        el(
          "div",
          { className: "language-actions" },
          button("Save override", () => save(id, override)),
          ...possibleActions(slot).map((action) =>
            button(ACTIONS[action].label, () => run(action, id)),
          ),
        ),
      ),
    );
    card.dataset.slot = id;
    // An error without a path gets the install hint; one with a path gets Restart from
    // possibleActions instead.
    if (state === "missing" || (state === "error" && path === "")) {
      const help = "Copy and run in a terminal — Vantor will not install for you.";
      const hint = el("code", {}, installHint);
      card.append(el("div", { className: "settings-row" }, rowText("Install hint", help), hint));
    }
    return card;
  }

  vantor.lsp.onStatus(() => void refresh());
  window.addEventListener("focus", lookAgain);
  // mouseenter does not bubble, so this runs on entering the whole area, not on moving from card
  // to card.
  groups.addEventListener("mouseenter", lookAgain);
  void refresh();
  return { refresh };
}

const isTyped = ({ value, defaultValue }: HTMLInputElement) => value !== defaultValue;

/**
 * Empty for a missing server and for an invalid override: there the card offers only the path,
 * Browse and Save override.
 */
function possibleActions({ state, path }: LanguageSlotStatus): Action[] {
  if (state === "stopped") return ["start"];
  if (state === "starting" || state === "active") return ["restart", "stop"];
  return state === "error" && path !== "" ? ["restart"] : [];
}

function rowText(title: string, help: string) {
  return el("div", { className: "settings-text" }, el("h4", {}, title), el("p", {}, help));
}
