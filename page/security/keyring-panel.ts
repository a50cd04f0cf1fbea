/*
 * Shows the secrets of one tab as rows with action buttons, and sends what the user asks for to
 * the keyring. Each new status goes through take, which stores the vault's state, tells the
 * caller, reads the entries while the vault is unlocked and repaints. All painting reads the one
 * state object, so a handler changes that first and then calls draw or a narrower painter. Who
 * depends on a secret is asked for afterwards and redraws the list only if a visible line differs.
 * Import, create, unlock and lock go through run, which lets one through at a time.
 */
import type {
  KeyringEntry,
  KeyringState,
  KeyringStatus,
  SecretDependent,
  SecretPlace,
} from "../../common/keyring";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { settingsError } from "../shell/error-texts";
import { createLatestRequest } from "../shell/latest-request";
import { userText } from "../shell/user-text";
import { createKeyPairDialogs, dependentsOf } from "./key-pair-dialogs";
import {
  dependentsLine,
  emptyTabText,
  entriesOfTab,
  GLOBAL_TAB,
  type KeyringProject,
  keyringTabs,
  scopeText,
  UNAVAILABLE_TAB,
} from "./key-pair-texts";
import { replaceRows } from "./replace-rows";

const STATE_LABELS: Record<KeyringState, string> = {
  absent: "Vault not created",
  locked: "Vault locked",
  unlocked: "Vault unlocked",
  error: "Vault unavailable",
};

/** One text for each secret, whichever list it comes from. */
const keyOf = ({ scope, projectId, name }: KeyringEntry) => [scope, projectId, name].join("\n");

/** The keyring's secrets, one scope at a time. It never receives a value. */
export function mountKeyring(onStatus: (status: KeyringStatus) => void) {
  const parts = elements({
    tabs: "#keyring-tabs",
    add: "button#keyring-add",
    importEnv: "button#keyring-import",
    list: "#keyring-list",
    notice: "#keyring-notice",
    error: "#keyring-error",
    /** From here on a second set of controls, never displayed: for scripts that drive the window. */
    status: "#keyring-status",
    passphrase: "input#keyring-passphrase",
    create: "button#keyring-create",
    unlock: "button#keyring-unlock",
    lock: "button#keyring-lock",
  });
  const { keyring, security } = vantor;
  const { notice, error } = parts;
  // The vault is undefined until the first status arrives. Until then the add, import, create,
  // unlock and lock buttons are all disabled.
  const state = {
    projects: [] as readonly KeyringProject[],
    vault: undefined as KeyringState | undefined,
    entries: [] as KeyringEntry[],
    sshKeys: new Set<string>(),
    tab: GLOBAL_TAB,
    isBusy: false,
    dependents: new Map<string, SecretDependent[]>(),
  };
  const latestDependents = createLatestRequest();
  const dialogs = createKeyPairDialogs({ onChanged: showChange });

  const shownEntries = () => entriesOfTab(state.tab, state.projects, state.entries);

  async function refresh() {
    await take(await keyring.status());
  }

  // The vault's state and the controls are set before the first await, so the buttons follow a
  // lock at once. The summary only tells which secrets are SSH keys, so its failure is swallowed,
  // while a failed list goes to the caller and leaves the earlier entries in place.
  async function take(status: KeyringStatus) {
    state.vault = status.state;
    onStatus(status);
    paintControls();
    const isUnlocked = status.state === "unlocked";
    const entries = isUnlocked ? await keyring.list() : [];
    const summary = isUnlocked ? await security.summary().catch(() => undefined) : undefined;
    // A lock may have come meanwhile.
    if (state.vault !== status.state) return;
    // For a vault that isn't unlocked this list is empty, which clears the names left from the
    // last unlock.
    state.entries = entries;
    // Without a summary the set is empty, and no row is marked as an SSH key.
    state.sshKeys = new Set(summary?.secrets.filter(({ sshKey }) => sshKey).map(keyOf));
    draw();
    await reloadDependents();
  }

  // A failed refresh doesn't hide the text: the notice tells of the change, and the error beside
  // it says that the keyring could not be read.
  async function showChange(text: string) {
    error.textContent = "";
    await refresh().catch(showFailure);
    notice.textContent = text;
  }

  function showFailure(failure: unknown) {
    error.textContent = settingsError(userText(failure), "Keyring request failed");
  }

  async function reloadDependents() {
    if (state.vault !== "unlocked") return;
    // Fixed before the request: answers are paired with entries by index, so both must come from
    // this same array even if the tab has changed by then.
    const shown = shownEntries();
    await latestDependents(Promise.all(shown.map(dependentsOf)), (answers) => {
      const before = state.dependents;
      state.dependents = new Map(shown.map((entry, at) => [keyOf(entry), answers[at] ?? []]));
      const lineIn = (all: typeof before, entry: KeyringEntry) =>
        dependentsLine(all.get(keyOf(entry)) ?? []);
      // Compares the lines as the user reads them, since a redraw replaces every row. An entry not
      // yet in the old map counts as having no dependents, so an empty answer for it causes no
      // redraw.
      if (shown.some((entry) => lineIn(before, entry) !== lineIn(state.dependents, entry))) {
        drawList();
      }
    });
  }

  function draw() {
    paintTabs();
    paintControls();
    drawList();
  }

  function paintTabs() {
    const tabs = keyringTabs(state.projects, state.entries);
    parts.tabs.replaceChildren(
      ...tabs.map(({ id, label }) => {
        const isSelected = id === state.tab;
        const tab = el(
          "button",
          { type: "button", role: "tab", onclick: () => showTab(id) },
          label,
        );
        // showTab finds the selected button through this attribute.
        tab.ariaSelected = String(isSelected);
        return tab;
      }),
    );
  }

  function showTab(id: string) {
    state.tab = id;
    notice.textContent = "";
    error.textContent = "";
    draw();
    // draw has replaced the tab buttons, so the one that was clicked is gone and the keyboard must
    // be handed to its successor.
    parts.tabs.querySelector<HTMLElement>("[aria-selected=true]")?.focus();
    void reloadDependents();
  }

  function paintControls() {
    const { vault, isBusy, tab } = state;
    const canAdd = vault === "unlocked" && !isBusy && tab !== UNAVAILABLE_TAB;
    parts.add.disabled = !canAdd;
    parts.importEnv.disabled = !canAdd;
    // Creating is offered for a vault in the error state too, not only for an absent one.
    parts.create.disabled = vault !== "absent" && vault !== "error";
    parts.unlock.disabled = vault !== "locked";
    parts.lock.disabled = vault !== "unlocked";
    parts.status.textContent = isBusy ? "Working…" : vault ? STATE_LABELS[vault] : "";
  }

  function drawList() {
    const shown = shownEntries();
    // Checks the vault as well as the entries: after a lock, take changes the vault first and
    // empties the entries a little later.
    const rows = state.vault === "unlocked" ? shown.map(entryRow) : [];
    // The add button is where replaceRows puts the keyboard if the focused row has no counterpart
    // among the new ones.
    replaceRows(parts.list, rows.length > 0 ? rows : [el("li", {}, emptyText())], parts.add);
  }

  function emptyText() {
    if (state.vault === "unlocked") return emptyTabText(state.tab, state.projects);
    return state.vault === "absent"
      ? "Create the keyring to store Key Pairs."
      : "Unlock the keyring to view and manage Key Pairs.";
  }

  function entryRow(entry: KeyringEntry) {
    const { name, description, projectId } = entry;
    const isSshKey = state.sshKeys.has(keyOf(entry));
    const dependents = state.dependents.get(keyOf(entry)) ?? [];
    const { projects } = state;
    const used = dependents.length > 0 ? "key-pair-use key-pair-in-use" : "key-pair-use";
    const button = (label: string, title: string, onclick: () => unknown) =>
      el("button", { type: "button", className: "quiet", title, onclick }, label);
    // The order of the buttons must be the same in every row: replaceRows restores the focus by
    // index. With the keyboard on "Move to…", index 3, the new row's button 3 gets it.
    const row = el(
      "li",
      { className: "key-pair" },
      el("strong", { className: "truncate" }, isSshKey ? `${name} · SSH private key` : name),
      el("span", { className: "truncate" }, description || scopeText(projectId, projects)),
      el("span", { className: used }, dependentsLine(dependents)),
      el(
        "div",
        { className: "key-pair-actions" },
        button("Edit", "Edit the description. The encrypted value is not changed.", () =>
          dialogs.openEdit(entry),
        ),
        button("Replace", "Replace the encrypted value", () =>
          dialogs.openReplace(entry, isSshKey),
        ),
        button("Copy to…", "Copy to another project", () =>
          dialogs.openTransfer("copy", entry, projects),
        ),
        button("Move to…", "Move to another project", () =>
          dialogs.openTransfer("move", entry, projects),
        ),
        button("Copy name", "Copy the reference name (never the value)", () => copyName(name)),
        button("Delete", "Delete this Key Pair", () => dialogs.openDelete(entry)),
      ),
    );
    // replaceRows recognises a row by this id. Scope and project are part of it, so equal names in
    // two projects stay apart.
    row.dataset.id = keyOf(entry);
    return row;
  }

  // A refused write becomes false and ends as a notice instead of an unhandled rejection.
  async function copyName(name: string) {
    const isCopied = await vantor.clipboard.writeText(name).then(
      () => true,
      () => false,
    );
    notice.textContent = isCopied ? "Reference name copied." : "Could not copy to the clipboard.";
  }

  /** One at a time: what is asked for meanwhile is dropped. */
  async function run(task: () => Promise<unknown>) {
    if (state.isBusy) return;
    state.isBusy = true;
    error.textContent = "";
    notice.textContent = "";
    paintControls();
    // The catch lets the lines below run after a failure too. Otherwise isBusy would stay set and
    // every later request would be dropped.
    await task().catch(showFailure);
    state.isBusy = false;
    paintControls();
  }

  async function importFromFile() {
    await run(importEnv);
    // A disabled button loses the keyboard.
    if (document.activeElement === document.body) parts.importEnv.focus();
  }

  // Any tab but Global is taken for a project's id. paintControls therefore disables both buttons
  // that lead here while UNAVAILABLE_TAB is open.
  function selectedPlace(): SecretPlace {
    return state.tab === GLOBAL_TAB
      ? { scope: "global" }
      : { scope: "project", projectId: state.tab };
  }

  function addKeyPair() {
    const scope = state.tab === GLOBAL_TAB ? "Global" : scopeText(state.tab, state.projects);
    dialogs.openAdd(selectedPlace(), scope);
  }

  // The counts are told after the refresh, when the list has been read anew. A cancelled import
  // says nothing.
  async function importEnv() {
    const { imported, skipped, cancelled } = await keyring.importEnv(selectedPlace());
    await refresh();
    if (!cancelled) notice.textContent = `Imported ${imported}. Skipped ${skipped}.`;
  }

  // The field is read and emptied only when the returned task runs, so a click that run drops
  // leaves the typed passphrase alone. It is emptied before the request, whatever the answer will
  // be.
  function withPassphrase(open: typeof keyring.unlock) {
    return async () => {
      const passphrase = parts.passphrase.value;
      parts.passphrase.value = "";
      await take(await open({ passphrase }));
    };
  }

  parts.add.addEventListener("click", addKeyPair);
  parts.importEnv.addEventListener("click", importFromFile);
  parts.create.addEventListener("click", () => run(withPassphrase(keyring.create)));
  parts.unlock.addEventListener("click", () => run(withPassphrase(keyring.unlock)));
  parts.lock.addEventListener("click", () => run(async () => take(await keyring.lock())));
  draw();
  void run(refresh);

  return {
    refresh,
    /** For whoever has changed what uses the secrets. */
    reloadDependents,
    refreshProjects(projects: readonly KeyringProject[]) {
      state.projects = projects;
      // With tab "p2" open and only "p1" left among the projects, "p2" is not found and the panel
      // goes back to Global. The two fixed tabs survive any list of projects.
      const isGone = ![GLOBAL_TAB, UNAVAILABLE_TAB, ...projects.map(({ id }) => id)].includes(
        state.tab,
      );
      if (isGone) state.tab = GLOBAL_TAB;
      draw();
      void reloadDependents();
    },
  };
}
