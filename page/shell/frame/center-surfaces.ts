import { requireElement } from "../page-regions";
import { type CenterSurface, resolveCenterSurface } from "./layout-sizes";
import type { LayoutState } from "./layout-state";
import { press } from "./layout-view";
import { focusSettings, mountSettingsSections, type SettingsSection } from "./settings-sections";

export interface CenterHooks {
  onCenterSurfaceChange?(center: CenterSurface): void;
  onSettingsSection?(section: SettingsSection): unknown;
  /** `reset`: the memory opens; else it is open already and shows another reference. */
  onMemoryOpen?(request: { reset: boolean; reference?: string }): unknown;
  onMemoryClose?(): unknown;
  onEstateOpen?(): unknown;
}

/** What the middle of the window shows: the editor, the memory, the estate or the settings. */
export function createCenterSurfaces(layout: LayoutState, repaint: () => void, hooks: CenterHooks) {
  const editorRegion = requireElement("#editor-region");
  const surfaces: [CenterSurface, HTMLElement][] = [
    ["editor", editorRegion],
    ["memory", requireElement("#memory-region")],
    ["estate", requireElement("#estate-region")],
    ["settings", requireElement("#settings-region")],
  ];
  const showSection = mountSettingsSections((section) => {
    settingsSection = section;
    repaint();
    enterSettings();
  });
  let settingsSection: SettingsSection = "account";
  let memoryOpen = false;
  let estateOpen = false;
  let reported: CenterSurface | undefined;

  function paint() {
    const shown = resolveCenterSurface({ estateOpen, memoryOpen, rail: layout.current.rail });
    for (const [surface, region] of surfaces) region.hidden = surface !== shown;
    press("#memory-link", memoryOpen);
    showSection(settingsSection);
    if (shown === reported) return;
    reported = shown;
    hooks.onCenterSurfaceChange?.(shown);
  }

  /** The settings are a rail of the layout, the others are not. */
  function open(surface: CenterSurface) {
    memoryOpen = surface === "memory";
    estateOpen = surface === "estate";
    if (surface === "settings") layout.update({ rail: "settings" });
    else if (layout.current.rail === "settings") layout.update({ rail: "files" });
    else repaint();
  }

  function enterSettings() {
    focusSettings();
    hooks.onSettingsSection?.(settingsSection);
  }

  function openMemory(reference?: string) {
    open("memory");
    requireElement("#memory-query").focus();
    hooks.onMemoryOpen?.({ reset: true, ...(reference && { reference }) });
  }

  function showEditor() {
    if (memoryOpen) hooks.onMemoryClose?.();
    open("editor");
  }

  return {
    paint,
    showEditor,
    /** For what is done with the text: mostly it is in sight, and nothing is drawn anew. */
    revealEditor() {
      if (editorRegion.hidden) showEditor();
    },
    /** For what goes on beside the centre, but not beside the memory. */
    leaveMemory() {
      if (memoryOpen) showEditor();
    },
    /** A second time it goes back to the editor. */
    showMemory() {
      if (memoryOpen) showEditor();
      else openMemory();
    },
    showMemoryObject(text: string) {
      const reference = text.trim();
      if (reference === "") return;
      if (memoryOpen) hooks.onMemoryOpen?.({ reset: false, reference });
      else openMemory(reference);
    },
    showEstate() {
      open("estate");
      requireElement("#estate-region h2").focus();
      hooks.onEstateOpen?.();
    },
    openSettings(section: SettingsSection) {
      if (memoryOpen) hooks.onMemoryClose?.();
      settingsSection = section;
      open("settings");
      enterSettings();
    },
  };
}
