/*
 * Lists the installed tools with their versions and offers to rescan them, check for newer
 * versions or open an updater. All of these requests pass through `ask`, which shows a waiting
 * text, replaces the rows when the answer is there and writes a message or the failure text. They
 * share one `oneAtATime`, so two answers don't compete for the same list. The caller starts the
 * first scan through the returned `refresh`, as nothing is requested on mounting.
 */
import type { ToolInventorySnapshot, ToolRow } from "../../common/tool-inventory";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";
import { createOneAtATime } from "../shell/one-at-a-time";

/** The tools that Vantor relies on, among the advanced settings. */
export function mountInstalledTools() {
  const { app, tools } = vantor;
  const { list, status, refreshButton, checkButton } = elements({
    list: "#advanced-tools-list",
    status: "#advanced-tools-status",
    refreshButton: "button#advanced-tools-refresh",
    checkButton: "button#advanced-tools-check",
  });
  const oneAtATime = createOneAtATime();
  // The list is included because its rows are rebuilt with each answer, and the button that had
  // the focus goes with them.
  const keepFocus = createFocusKeeper([list, refreshButton, checkButton], refreshButton);

  /** What is shown stays when the request fails, whose text then tells so. */
  function ask(
    waiting: string,
    request: () => Promise<{ snapshot: ToolInventorySnapshot; message: string }>,
    failure: string,
  ) {
    return oneAtATime(async () => {
      showBusy(true);
      status.textContent = waiting;
      try {
        const { snapshot, message } = await request();
        // Reached only after the answer has arrived, so a failed request leaves the old rows in
        // place.
        list.replaceChildren(...snapshot.tools.map(toolRow));
        status.textContent = message;
      } catch {
        status.textContent = failure;
      }
      // Must come before `keepFocus`: the refresh button is where the focus falls back to, and it
      // can't take it while disabled.
      showBusy(false);
      keepFocus();
    });
  }

  function showBusy(isBusy: boolean) {
    // The buttons in the rows stay enabled; a press on one of them meanwhile is held off by
    // `oneAtATime`.
    for (const button of [refreshButton, checkButton]) button.disabled = isBusy;
  }

  function refresh(checkLatest: boolean) {
    return ask(
      checkLatest ? "Checking installed and latest versions…" : "Scanning local installs…",
      async () => {
        // The label is made from the snapshot, so it can be built only once that has arrived.
        const snapshot = await tools.inventory(checkLatest);
        return { snapshot, message: checkedLabel(snapshot) };
      },
      checkLatest
        ? "Latest versions could not be checked. Local tools are unchanged."
        : "Installed tools could not be scanned.",
    );
  }

  function toolRow(tool: ToolRow) {
    // `status` is renamed because the outer `status` is the element for messages.
    const { id, name, path, note, status: found, update, canUpdate, updateInstructions } = tool;
    const guide = found === "Unavailable" ? "Install / docs" : "Download / docs";
    const openGuide = () => void app.openExternal(updateInstructions).catch(() => undefined);
    // The answer of `tools.update` already holds a snapshot and a message, so it goes to `ask` as
    // it is.
    const runUpdate = () =>
      ask(
        `Opening updater for ${name}…`,
        () => tools.update(id),
        `Could not open the updater for ${name}. Use Download / docs instead.`,
      );
    // The update button appears only for "Update available". `canUpdate` changes just its label;
    // both labels run the same request.
    return el(
      "div",
      { className: "settings-row" },
      el(
        "div",
        { className: "settings-text" },
        el("h4", {}, name),
        el("p", {}, versionLabel(tool)),
        ...(path ? [el("p", { className: "truncate tool-path", title: path }, path)] : []),
        ...(note ? [el("p", {}, note)] : []),
      ),
      ...(update === "Update available"
        ? [button(canUpdate ? "Update" : "Open updater", name, runUpdate)]
        : []),
      button(guide, name, openGuide),
    );
  }

  refreshButton.addEventListener("click", () => refresh(false));
  checkButton.addEventListener("click", () => refresh(true));
  // Enables both buttons once their handlers are attached.
  showBusy(false);
  return { refresh };
}

/** Many rows have buttons of the same name. */
const button = (label: string, tool: string, onclick: () => void) =>
  el("button", { type: "button", ariaLabel: `${label}: ${tool}`, onclick }, label);

function versionLabel({ installed, latest, status, update }: ToolRow): string {
  // A tool that is not installed, with latest "2.0", status "Unavailable" and update "Not
  // checked", reads "Not installed → 2.0 · Unavailable". Without a latest version the arrow is
  // left out.
  const version = [installed || "Not installed", latest].filter(Boolean).join(" → ");
  const isTold = update !== "Not checked" && update !== "Up to date";
  return [version, status, ...(isTold ? [update] : [])].join(" · ");
}

function checkedLabel({ checkedAt, remote, tools }: ToolInventorySnapshot): string {
  const time = new Date(checkedAt);
  // A time that can't be parsed leaves the bare word, so "Invalid Date" never shows.
  const checked = Number.isNaN(time.getTime()) ? "Checked" : `Checked ${time.toLocaleString()}`;
  // A scan of local installs alone says nothing about newer versions, so neither updates nor
  // unknown ones are mentioned.
  if (!remote) return checked;
  const updates = tools.filter(({ update }) => update === "Update available").length;
  // Updates come before unknown versions: with one update and two unknown, the label says only "1
  // update available".
  if (updates > 0)
    return `${checked} · ${updates} ${updates === 1 ? "update" : "updates"} available`;
  return tools.some(({ update }) => update === "Unknown")
    ? `${checked} · Some latest versions are unavailable (offline or unsupported).`
    : checked;
}
