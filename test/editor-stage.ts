/*
 * Mounts the real editor in a browser page and plays the main process for it with files kept in an
 * object. Requests from the page arrive at the answers by channel, which read and change files,
 * previews and the promises in queue, disk and menu. Tests share these same objects, so they can
 * alter a file behind the editor's back, hold an answer or choose a name while the editor runs.
 * The helpers returned at the end call into the page or read it.
 */
import { createHash, randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { onTestFinished } from "vitest";
import type { DocumentSaveRequest } from "../common/documents";
import { previewKindFromFilename } from "../common/preview-kind";
import type { ProjectFileRef } from "../common/projects";
import type { Editor } from "../page/editor/mount-editor";
import type {} from "../page/start/page";
import { openStage, type StageOptions } from "./stage";

/**
 * The root under which files are opened and reported. The open and save handlers look at the
 * relative path alone, so they would not notice a wrong root.
 */
export const PROJECT = "00000000-0000-4000-8000-00000000000a";

/**
 * Runs in the page. The dialogs are installed before the editor is mounted, and the ready mark
 * comes last, so whoever waits for it finds window.editor in place. The lastClosed and told marks
 * on the body let a test see callbacks that have no other visible effect.
 */
const MOUNT = `
  import { installGoToFilePicker } from "./editor/go-to-file";
  import { installGoToLineDialog } from "./editor/go-to-line";
  import { mountEditor } from "./editor/mount-editor";
  import { installConfirm } from "./shell/dialogs";
  installConfirm();
  installGoToFilePicker();
  installGoToLineDialog();
  window.editor = mountEditor({
    projectName: () => "app",
    onActiveChange: () => undefined,
    onLastClosed: () => { document.body.dataset.lastClosed = ""; },
    onFocus: () => undefined,
    onSaved: () => undefined, onSavedAs: () => undefined, onUnsavedChange: () => undefined,
    onEditorPreference: (patch) => editor.applyEditorSettings(patch),
    onDocumentEdit: ({ text }) => { document.body.dataset.told = text; },
    beforeLanguageRequest: async () => undefined,
  });
  document.body.dataset.ready = "";
`;

/**
 * The revision depends on the text alone: putting the same text back makes an older revision valid
 * again.
 */
function revisionOf(text: string) {
  return createHash("sha256").update(text).digest("hex");
}

/** The editor alone, with files that live in memory: for what the real disk can't be made to do. */
export async function openEditorStage(
  files: Record<string, string>,
  answers: StageOptions["answers"] = {},
) {
  /** Saves wait for it, as they do while a dialog holds the main process's queue. */
  const queue = { free: Promise.resolve() };
  /** Files on a disk that takes its time are read when it is ready. */
  const disk: Record<string, Promise<void>> = {};
  /** What is chosen after a right click. */
  const menu = { chosen: Promise.resolve<string | null>(null) };

  /** The files of the preview sessions that have not ended. */
  const previews = new Map<string, string>();

  /** The name that is chosen to open, or for Save As; without one the dialog is cancelled. */
  const dialog = { chosen: "" };

  async function open({ relativePath }: ProjectFileRef) {
    // Without an entry this waits for nothing. The file is read after the wait, so what a test
    // changes in the meantime is what gets opened.
    await disk[relativePath];
    const text = files[relativePath];
    if (text === undefined) throw new Error("Rejected path");
    const stored = { byteLength: text.length, revision: revisionOf(text) };
    const kind = previewKindFromFilename(relativePath);
    const preview = kind && { kind, ...previewSession(relativePath) };
    // For previews other than HTML the editor gets an empty text, while length and revision still
    // describe the real file. Writing that text back would therefore empty the file.
    const shown = kind === undefined || kind === "html" ? text : "";
    return { text: shown, ...stored, newline: "lf", bom: false, preview };
  }

  function previewSession(relativePath: string) {
    const sessionId = randomUUID();
    // Each opening of a file with a preview adds a session, and it stays here until the editor
    // destroys it, so one left over is visible to a test.
    previews.set(sessionId, relativePath);
    return { sessionId, entryUrl: `vantor-preview://session/${sessionId}/doc/${relativePath}` };
  }

  async function save({ relativePath, text, revision }: DocumentSaveRequest) {
    // The wait comes before the comparison, so a file that changes while the save is held is found
    // to be changed.
    await queue.free;
    const before = files[relativePath];
    // A missing file is compared as an empty text. A save that began from an empty file thus
    // creates it again, while one that began from "a" fails with "no longer exists".
    if (revisionOf(before ?? "") !== revision) {
      throw new Error(`File ${before === undefined ? "no longer exists" : "changed"} on disk`);
    }
    files[relativePath] = text;
    return { byteLength: text.length, revision: revisionOf(text) };
  }

  // Neither waits for the queue nor compares revisions: the chosen file is overwritten at once.
  function saveAs({ text }: DocumentSaveRequest) {
    const { chosen } = dialog;
    if (chosen === "") return { cancelled: true };
    files[chosen] = text;
    const file = { rootId: PROJECT, relativePath: chosen, name: chosen };
    return { cancelled: false, ...file, byteLength: text.length, revision: revisionOf(text) };
  }

  async function pickOpen() {
    const file = { rootId: PROJECT, relativePath: dialog.chosen, name: dialog.chosen };
    return dialog.chosen === ""
      ? { cancelled: true }
      : { cancelled: false, ...file, ...(await open(file)) };
  }

  const confirm = `<dialog id="vantor-confirm"><p id="vantor-confirm-message"></p>
    <button id="vantor-confirm-cancel">Cancel</button><button id="vantor-confirm-accept"></button></dialog>`;
  const markup = ["editor.html", "editor-dialogs.html"]
    .map((file) => readFileSync(resolve(import.meta.dirname, "../page/editor", file), "utf8"))
    .join("");
  // The answers of the caller are spread last, so they can add channels or replace one of the
  // defaults.
  const stage = await openStage({
    script: MOUNT,
    markup: `<div style="position: fixed; inset: 0; display: flex">${markup}${confirm}</div>`,
    answers: {
      "vantor:documents:open": (request) => open(request as ProjectFileRef),
      "vantor:documents:save": (request) => save(request as DocumentSaveRequest),
      "vantor:documents:close": () => undefined,
      "vantor:documents:saveAs": (request) => saveAs(request as DocumentSaveRequest),
      "vantor:documents:pickOpen": () => pickOpen(),
      "vantor:editor:contextMenu": () => menu.chosen,
      "vantor:preview:create": () => undefined,
      "vantor:preview:attach": () => undefined,
      "vantor:preview:setBounds": () => undefined,
      "vantor:preview:reload": () => undefined,
      "vantor:preview:destroy": (view) =>
        void previews.delete((view as { sessionId: string }).sessionId),
      ...answers,
    },
  });
  // Registered before the wait for the page, so that the stage is closed even if the editor never
  // gets ready.
  onTestFinished(stage.close);
  const { page } = stage;
  await page.waitForSelector("[data-ready]");

  return {
    ...stage,
    files,
    queue,
    disk,
    menu,
    dialog,
    previews,
    // The function runs in the browser and cannot see the variables of the test, so name and
    // values travel as arguments and must be serializable. The promise settles when the editor's
    // method has, so a call that waits for a held save must not be awaited before the release.
    call: <Name extends keyof Editor>(
      name: Name,
      ...values: Parameters<Editor[Name]>
    ): Promise<Awaited<ReturnType<Editor[Name]>>> =>
      page.evaluate(
        ([operation, given]) =>
          (
            globalThis as unknown as { editor: Record<string, (...all: unknown[]) => never> }
          ).editor[operation as string]?.(...(given as unknown[])) as never,
        [name, values],
      ),
    // The path also serves as the name, which is why tab labels in the tests equal the paths.
    openFile: (relativePath: string) =>
      page.evaluate(
        ([rootId, path]) =>
          (globalThis as unknown as { editor: Editor }).editor.openGrantedFile(
            rootId as string,
            path as string,
            path as string,
          ),
        [PROJECT, relativePath],
      ),
    /** What each pane shows, the primary one first. */
    texts: () =>
      page.$$eval(".cm-content", (contents) =>
        contents.map((content) =>
          [...content.querySelectorAll(".cm-line")].map((line) => line.textContent).join("\n"),
        ),
      ),
    tabs: () => page.$$eval(".editor-tab-open", (tabs) => tabs.map((tab) => tab.ariaLabel)),
  };
}
