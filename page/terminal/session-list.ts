/*
 * Draws the sessions held in the panel state twice: as rows of a list and as options of a select.
 * createSessionList binds the events once and gives back a paint function, which the caller runs
 * after changing the state, as nothing here watches it. Clicks and keys only call the hooks, so
 * their effect shows with the next paint.
 */
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { icon } from "../shell/icons";
import type { PanelState, SessionInPanel } from "./panel-state";

interface SessionListHooks {
  select(id: string): void;
  rename(): void;
  close(id: string): void;
}

/** The sessions beside the terminal. Rows stay when they change, and keep the keyboard's focus. */
export function createSessionList(state: PanelState, { select, rename, close }: SessionListHooks) {
  const { list, chooser } = elements({
    list: "#terminal-session-list",
    /** Hidden: the same sessions for whoever reads or sets the page by its fields. */
    chooser: "select#terminal-sessions",
  });
  const rows = new Map<string, ReturnType<typeof createRow>>();

  function createRow(id: string) {
    const numeral = el("span", {});
    const name = el("span", { className: "terminal-session-name" });
    const choose = el(
      "button",
      { type: "button", className: "terminal-session-select", onclick: () => select(id) },
      icon("terminal"),
      el("span", { className: "truncate" }, numeral, name),
    );
    // The session is selected first because rename takes no id and works on the selected one.
    // Without stopPropagation the panel's own F2 listener on the list would get the key too.
    choose.addEventListener("keydown", (event) => {
      if (event.key !== "F2") return;
      event.preventDefault();
      event.stopPropagation();
      select(id);
      rename();
    });
    const remove = el(
      "button",
      { type: "button", className: "icon-button", onclick: () => close(id) },
      icon("trash"),
    );
    const item = el("li", { className: "terminal-session" }, choose, remove);

    // Number 2 with the name "build" gives "2: build", and "2: build (Exited)" once it has exited.
    function paint({ session, number, color }: SessionInPanel) {
      const named = `: ${session.name}${session.state === "exited" ? " (Exited)" : ""}`;
      const text = number + named;
      const isSelected = id === state.selectedId;
      numeral.textContent = String(number);
      name.textContent = named;
      choose.title = text;
      choose.ariaLabel = text;
      choose.ariaPressed = String(isSelected);
      remove.ariaLabel = `Close ${text}`;
      remove.title = `Close ${text}`;
      // The attribute still holds the answer of the last paint, so the row scrolls into view only
      // when it becomes selected, not on each repaint.
      const wasSelected = item.dataset.selected === "true";
      item.dataset.selected = String(isSelected);
      if (isSelected && !wasSelected) item.scrollIntoView({ block: "nearest" });
      item.dataset.color = color;
    }
    return { item, paint };
  }

  chooser.addEventListener("change", () => {
    if (state.shown.has(chooser.value)) select(chooser.value);
  });

  return function paint() {
    for (const [id, { item }] of rows) {
      if (state.shown.has(id)) continue;
      item.remove();
      rows.delete(id);
    }
    for (const [id, shown] of state.shown) {
      const row = rows.get(id) ?? createRow(id);
      // A new row goes to the end, and rows already in the list are not moved.
      if (!rows.has(id)) list.append(row.item);
      rows.set(id, row);
      row.paint(shown);
    }
    const options = [...state.shown].map(([id, { number, session }]) =>
      el("option", { value: id }, terminalSessionLabel(number, session.state)),
    );
    chooser.replaceChildren(...options);
    // Set after the options are in place, since a select can't take a value that none of them has.
    chooser.value = state.selectedId ?? "";
  };
}

function terminalSessionLabel(number: number, state: string) {
  return `Terminal ${number}${state === "ready" ? "" : ` (${state})`}`;
}
