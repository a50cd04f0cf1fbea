/*
 * Opens a page with the files panel alone and answers its requests from a tree of folders held in
 * memory. openFilesStage hands the mount script and the answers to openStage; a listing request
 * then ends in folderAt, which finds the project by id and walks the disk under its name. The
 * panel's callbacks push entries onto a list in the page, which told reads back, while rows reads
 * the drawn tree. The projects and the disk are looked up anew on each request, so a test that
 * mutates them changes later answers.
 */
import { onTestFinished } from "vitest";
import type { ProjectFileRef, ProjectListingEntry, ProjectSummary } from "../common/projects";
import type {} from "../page/start/page";
import { openStage } from "./stage";

/**
 * This text runs in the page and sees none of the variables here. The ready mark is set after
 * files.ready, and openFilesStage waits for it.
 */
const MOUNT = `
  import { mountFiles } from "./files/files-panel";
  import { installConfirm } from "./shell/dialogs";
  import { askFileName, installFileNamePrompt } from "./editor/file-name-prompt";
  document.getElementById("startup-screen").remove();
  installConfirm();
  installFileNamePrompt();
  window.told = [];
  const tell = (what) => (...details) => { told.push([what, ...details]); };
  window.files = mountFiles({
    askFileName,
    activeDocument: () => null,
    openFile: tell("open"),
    onTreeChanged: tell("changed"),
    onEntryChanged: () => undefined,
    onFocus: (project) => told.push(["focus", project?.name ?? null]),
    onProjects: (projects) => told.push(["projects", projects.map(({ name }) => name).join()]),
    onManageScope: tell("scope"), onFindInFolder: tell("find"), onSendToChat: tell("chat"),
    onManageAccess: tell("access"), onOpenSourceControl: tell("git"),
  }, { startBlank: false });
  vantor.fs.onChanged(files.applyFilesystemSync);
  await files.ready;
  document.body.dataset.ready = "";
`;

/** Folders hold further entries, files hold nothing. */
export interface Disk {
  [name: string]: Disk | null;
}

/**
 * The digit tells projects apart: "1" gives an id that starts with 11111111, so two projects in
 * one test need different digits.
 */
export function project(digit: string, name: string, more: Partial<ProjectSummary> = {}) {
  const id = `${digit.repeat(8)}-0000-4000-8000-000000000000`;
  const summary = { id, name, visible: true, logicalProjectId: name, hasRegistry: false };
  return { ...summary, registryError: null, ...more };
}

/** The files panel alone. Each project's files are those of the disk under its name. */
export async function openFilesStage(
  projects: ProjectSummary[],
  disk: Disk,
  answers: Record<string, (payload: never) => unknown> = {},
) {
  function folderAt({ rootId, relativePath }: ProjectFileRef): Disk {
    const root = disk[projects.find(({ id }) => id === rootId)?.name ?? ""];
    const pieces = relativePath.split("/").filter(Boolean);
    // For "src/lib" this reads root.src and then its lib. A missing name gives undefined and a
    // file gives null; both end in the error below.
    const folder = pieces.reduce<Disk | null | undefined>((at, piece) => at?.[piece], root);
    if (!folder) throw new Error("ENOENT: no such file or directory, scandir '/home/me/x'");
    return folder;
  }

  const stage = await openStage({
    script: MOUNT,
    answers: {
      "vantor:projects:list": () => projects,
      "vantor:files:list": (request): ProjectListingEntry[] =>
        Object.entries(folderAt(request as ProjectFileRef)).map(([name, content]) => ({
          name,
          directory: content !== null,
        })),
      ...(answers as Record<string, (payload: unknown) => unknown>),
    },
  });
  // Registered before the wait below, so the stage is closed even if the panel never becomes
  // ready.
  onTestFinished(() => stage.close());
  const { page } = stage;
  await page.waitForSelector("[data-ready]");
  return {
    ...stage,
    folderAt,
    /** The rows that are seen, indented by depth; the selected one is marked. */
    rows: () =>
      page.$$eval("#tree [role=treeitem], #tree .tree-note", (rows) =>
        rows.map((row) => {
          // Levels count from 1, so level 3 is indented by four spaces. A row without a level
          // counts as level 2.
          const depth = Number(row.ariaLevel ?? 2) - 1;
          const name = row.querySelector(".tree-name")?.textContent ?? row.textContent;
          return `${"  ".repeat(depth)}${name}${row.ariaSelected === "true" ? " <" : ""}`;
        }),
      ),
    /** What the panel told the rest of the page. */
    told: () => page.evaluate(() => (globalThis as unknown as { told: unknown[][] }).told),
  };
}
