/*
 * Gives the memory tests their common ground: a surface for a user who is not signed in, builders
 * for documents and browse answers, and a stage that runs the app's own wiring in a page.
 * `openMemoryStage` hides the regions beside the memory, makes `panels` global so that tests can
 * call into it, and opens the home page only after `wireMemory` has run.
 */
import type { MemoryBrowsePage, MemoryObject } from "../common/memory-documents";
import type { MemorySurface } from "../common/memory-surface";
import { openStage, type StageOptions } from "./stage";

/** Nobody is signed in, and there is something to read. */
export const LOCAL: MemorySurface = {
  active: true,
  memoryMode: "team",
  memorySource: "TeamCorvendex",
  memoryReason: "not_signed_in",
  serviceLabel: "Offline",
  remoteOnline: false,
  canBrowseLocally: true,
  localDocumentCount: 3,
  hasLocalData: false,
  teamAuthRequired: true,
  isSignedOut: false,
  remoteDetail: "",
};

export function memoryObject(title: string, fields: Partial<MemoryObject> = {}): MemoryObject {
  // "Font icons" becomes `handoff/app/font-icons.md`. Another `project` or `kind` in `fields` does
  // not change this path.
  const path = `handoff/app/${title.toLowerCase().replaceAll(" ", "-")}.md`;
  // `fields` comes last and wins over the defaults. The title doubles as the id, so titles should
  // differ within one list.
  return {
    id: title,
    project: "app",
    kind: "handoff",
    title,
    summary: `What ${title} is about.`,
    when: Date.UTC(2025, 0, 5, 12),
    origin: "local",
    displayPath: path,
    sourcePath: `/home/me/.vantor/${path}`,
    workspace: "",
    onDisk: true,
    stale: false,
    status: "",
    ...fields,
  };
}

export function browsePage(objects: MemoryObject[], query = ""): MemoryBrowsePage {
  // One row for each project, in order of first appearance: app, shop, app gives app with a count
  // of 2, then shop with 1. A project has at least one object here, so `Math.max` gets a value.
  const rows = [...new Set(objects.map(({ project }) => project))].map((project) => {
    const own = objects.filter((object) => object.project === project);
    return { project, latest: Math.max(...own.map(({ when }) => when)), count: own.length };
  });
  // A query of blanks counts as home too. `results` is then empty, while `found` and `documents`
  // still cover all objects.
  const isHome = query.trim() === "";
  return {
    projectName: "app",
    page: isHome ? "home" : "results",
    latest: isHome ? rows : [],
    frequent: isHome ? rows.toSorted((one, other) => other.count - one.count) : [],
    results: isHome ? [] : objects,
    found: objects.length,
    documents: objects,
    note: "",
    isPartial: false,
    isWithoutArchive: false,
  };
}

/** The memory in the middle of the window, with the main process's answers by channel. */
export function openMemoryStage(options: Pick<StageOptions, "answers" | "size">) {
  // The panels beside it keep their widths; only the window's frame would give way.
  return openStage({
    ...options,
    script: `
      import { installDialogs } from "./start/wire-dialogs";
      import { wireMemory } from "./start/wire-memory";
      import { paintIcons } from "./shell/icons";
      import { requireElement } from "./shell/page-regions";
      paintIcons();
      installDialogs();
      requireElement("#startup-screen").hidden = true;
      for (const place of ["#editor-region", "#agent-column", "#chats-column"]) {
        requireElement(place).hidden = true;
      }
      requireElement("#memory-region").hidden = false;
      globalThis.panels = {};
      wireMemory(panels);
      panels.memoryPage.openHome();
      panels.memoryChrome?.refresh();
    `,
  });
}
