/*
 * Binds the controls of the terminal settings page to the preferences and the profile catalog in
 * the shared state. A change is sent off through run, the answer goes into the state, and the page
 * is painted from there; the hooks then let the panel follow. The panel itself calls setCatalog
 * and paintControls after its first load, and showFailure when any of its tasks fails.
 */
import { DECISION_LABELS, POLICY_DECISIONS, type PolicyDecision } from "../../common/settings";
import type { TerminalProfile, TerminalProfileCatalog } from "../../common/terminal";
import {
  TERMINAL_CHOICES,
  TERMINAL_RANGES,
  type TerminalPreferences,
} from "../../common/terminal-preferences";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { ansiColours, PALETTES, terminalPalette } from "./colour-themes";
import type { PanelState } from "./panel-state";
import { terminalSettingsFailure } from "./status-texts";

interface SettingsHooks {
  /** Tells what goes wrong, here and in the panel. */
  run(task: () => Promise<void>): Promise<void>;
  /**
   * Runs at the end of each paintControls, so after the first load as well as after a save.
   */
  onPreferences(): void;
  onCatalog(): void;
}

/**
 * The keys of these three tables are names of preferences, which lets the loops below read, paint
 * and save by key. They are split by how a control holds its value: as text, as a number or as
 * checked.
 */
const SELECTS = {
  mouse: "select#terminal-mouse",
  theme: "select#terminal-theme",
  font: "select#terminal-font",
  cursor: "select#terminal-cursor",
  shellIntegrationSsh: "select#terminal-integration-ssh",
} as const;

const NUMBERS = {
  fontSize: "input#terminal-font-size",
  lineHeight: "input#terminal-line-height",
} as const;

const SWITCHES = {
  cursorBlink: "input#terminal-cursor-blink",
  showScrollbar: "input#terminal-scrollbar",
  shellIntegration: "input#terminal-integration",
  shellIntegrationPowerShell: "input#terminal-integration-powershell",
  shellIntegrationUnix: "input#terminal-integration-unix",
} as const;

/**
 * Object.keys is typed as plain strings. The cast holds for these tables because they are literals
 * with no further keys.
 */
const keysOf = <T extends object>(table: T) => Object.keys(table) as (keyof T)[];

/** The Terminal page of the settings. It shows the same state as the panel. */
export function mountTerminalSettings(state: PanelState, hooks: SettingsHooks) {
  const { run, onPreferences, onCatalog } = hooks;
  const selects = elements(SELECTS);
  const numbers = elements(NUMBERS);
  const switches = elements(SWITCHES);
  const parts = elements({
    status: "#terminal-settings-status",
    defaultPolicy: "select#terminal-default-policy",
    mouseHelp: "#terminal-mouse-help",
    preview: "#terminal-preview",
    refresh: "button#terminal-refresh",
    profiles: "#terminal-settings-profiles",
  });
  // The options must exist before paintControls sets the theme, as a select can't show a value it
  // has no option for.
  selects.theme.replaceChildren(
    ...PALETTES.map(({ id, label }) => el("option", { value: id }, label)),
  );

  // Any text that is not an error also takes away the error look, and an empty one clears the
  // line.
  function note(text: string, isError = false) {
    parts.status.textContent = text;
    parts.status.classList.toggle("settings-error", isError);
  }

  // Needs the preferences and the catalog in the state. Setting a control's value from code fires
  // no change event, so painting does not save anything.
  function paintControls() {
    const { catalog, preferences } = state;
    parts.defaultPolicy.value = catalog.defaultAgentPolicy;
    for (const key of keysOf(selects)) selects[key].value = preferences[key];
    for (const key of keysOf(numbers)) numbers[key].value = String(preferences[key]);
    for (const key of keysOf(switches)) {
      const [on, off] = key === "showScrollbar" ? ["Shown", "Hidden"] : ["On", "Off"];
      switches[key].checked = preferences[key];
      // The word that tells the switch's state is the element just before the input.
      const word = switches[key].previousElementSibling;
      if (word) word.textContent = preferences[key] ? on : off;
    }
    parts.mouseHelp.textContent = mouseHelp(preferences.mouse);
    paintPreview(preferences.theme);
    onPreferences();
  }

  function paintPreview(theme: string) {
    const palette = terminalPalette(theme);
    const { background, foreground, muted } = palette;
    const { cyan, yellow, green, red } = ansiColours(palette);
    const colours = { background, foreground, muted, cyan, yellow, green, red };
    // Each colour becomes a custom property of the preview, such as --preview-cyan, for the styles
    // to use.
    for (const [name, colour] of Object.entries(colours)) {
      parts.preview.style.setProperty(`--preview-${name}`, colour);
    }
  }

  // The state takes the preferences that come back, not the patch, and the controls are painted
  // from them. If the request rejects, the state stays as it was.
  function save(patch: Partial<TerminalPreferences>) {
    return run(async () => {
      state.preferences = await vantor.terminal.savePreferences(patch);
      paintControls();
      // A patch with shellIntegrationSsh gets the note, and one with fontSize clears it.
      const isForNew = Object.keys(patch).some((key) => key.startsWith("shellIntegration"));
      note(isForNew ? "Applies to new terminal sessions." : "");
    });
  }

  // Every new catalog comes in here, whether from the first load, the panel's menu or this page,
  // so that the state, the rows and the panel change together.
  function setCatalog(catalog: TerminalProfileCatalog) {
    state.catalog = catalog;
    state.catalogState = "ready";
    parts.defaultPolicy.value = catalog.defaultAgentPolicy;
    paintProfiles();
    onCatalog();
  }

  function paintProfiles() {
    const { profiles } = state.catalog;
    // The rows are all made anew, so a control from an earlier paint is no longer on the page
    // afterwards.
    parts.profiles.replaceChildren(
      ...(profiles.length > 0
        ? profiles.map(profileRow)
        : [el("p", { className: "settings-empty" }, "No terminal profiles discovered.")]),
    );
  }

  function profileRow({ id: profileId, name, enabled, agentPolicy, isDefault }: TerminalProfile) {
    /** A change that fails shows the earlier state again. */
    async function change(
      control: HTMLButtonElement | HTMLInputElement | HTMLSelectElement,
      request: () => Promise<TerminalProfileCatalog>,
      done?: string,
    ) {
      // Stays disabled while the request runs, so it can't be changed twice; the row made anew has
      // an enabled one.
      control.disabled = true;
      await run(async () => {
        setCatalog(await request());
        if (done) note(done);
      });
      // The panel's run does not reject, so this is reached after a failure too. The catalog is
      // then unchanged, and the new row puts a checkbox that was ticked in vain back to unticked.
      paintProfiles();
    }

    const toggle = el("input", { type: "checkbox", checked: enabled, ariaLabel: `Enable ${name}` });
    toggle.addEventListener("change", () => {
      const request = { profileId, enabled: toggle.checked };
      void change(toggle, () => vantor.terminal.setEnabled(request));
    });
    const policy = el(
      "select",
      { ariaLabel: `${name} agent policy` },
      ...(["block", "ask", "allow"] as const).map((each) =>
        el("option", { value: each }, DECISION_LABELS[each]),
      ),
    );
    policy.value = agentPolicy;
    policy.addEventListener("change", () => {
      // The cast holds because the options are made from just these three decisions.
      const request = { profileId, agentPolicy: policy.value as PolicyDecision };
      void change(policy, () => vantor.terminal.setPolicy(request));
    });
    const choose = el("button", { type: "button" }, isDefault ? "Default" : "Make default");
    choose.addEventListener("click", () => {
      const done = `${name} is the default terminal.`;
      void change(choose, () => vantor.terminal.setDefault({ profileId }), done);
    });
    return el(
      "div",
      { className: "settings-row terminal-profile" },
      el("span", { className: "settings-switch" }, toggle),
      el("div", { className: "settings-text truncate" }, name),
      policy,
      choose,
    );
  }

  for (const key of keysOf(selects)) {
    selects[key].addEventListener("change", () => {
      // A select gives any string. Looking it up among the allowed choices gives it the right
      // type, and a value not found there is not saved.
      const value = TERMINAL_CHOICES[key].find((each) => each === selects[key].value);
      if (value) void save({ [key]: value });
    });
  }
  for (const key of keysOf(numbers)) {
    numbers[key].addEventListener("change", () => {
      const { min, max } = TERMINAL_RANGES[key];
      const value = numbers[key].valueAsNumber;
      // An empty field gives NaN, which is no integer and so saves the least value, as does a
      // fraction. Were the range 8 to 32, then 40 would be saved as 32, 5 as 8 and 14.5 as 8.
      void save({ [key]: Number.isInteger(value) ? Math.min(max, Math.max(min, value)) : min });
    });
  }
  for (const key of keysOf(switches)) {
    switches[key].addEventListener("change", () => void save({ [key]: switches[key].checked }));
  }
  parts.defaultPolicy.addEventListener("change", () => {
    const agentPolicy = POLICY_DECISIONS.find((each) => each === parts.defaultPolicy.value);
    if (!agentPolicy) return;
    void run(async () => {
      setCatalog(await vantor.terminal.setDefaultPolicy({ agentPolicy }));
      // Clears what an earlier action left on the line; after a failure this is skipped and the
      // error stays.
      note("");
    });
  });
  parts.refresh.addEventListener("click", async () => {
    parts.refresh.disabled = true;
    await run(async () => {
      setCatalog(await vantor.terminal.refresh());
      note("Terminals refreshed.");
    });
    // Reached after a failure as well, since run deals with that itself, so the button does not
    // stay disabled.
    parts.refresh.disabled = false;
  });

  return {
    setCatalog,
    paintControls,
    // The raw message is filtered first, so one that holds a path shows as a general sentence.
    showFailure: (message: string) => note(terminalSettingsFailure(message), true),
  };
}

function mouseHelp(mode: TerminalPreferences["mouse"]) {
  const menu = "Right-click for Copy, Paste, and Select All.";
  return mode === "highlight-copy" ? `Selecting text copies it. ${menu}` : menu;
}
