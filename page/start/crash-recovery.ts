import { askConfirm } from "../shell/dialogs";
import { createInlineNotice } from "../shell/notices";
import type { Panels } from "./panels";
import { showFailure } from "./startup-screen";
import { recoveries } from "./wire-files";
import type { Workspace } from "./workspace";

/** What is typed in this time before a crash is lost. */
const PAUSE_MS = 300;
/** A large text holds up the page while it is told: no more than a thirtieth of the time. */
const PAUSE_FOR_WORK = 30;

/** The window is covered until all is back. */
const DISK_PATIENCE_MS = 5000;

/**
 * Where system memory runs out, the page is the first to be ended. Its window loads it anew, and what
 * was typed comes back from the main process.
 */
export async function recoverFromCrash(panels: Panels, workspace: Workspace): Promise<void> {
  const texts = await vantor.app.unsavedBeforeCrash().catch(() => null);
  if (texts) {
    const limit = new Promise<undefined>((resolve) => setTimeout(resolve, DISK_PATIENCE_MS));
    await panels.editor?.bringBackTexts(texts, limit);
    panels.git?.bringBackCommit(texts);
    tellOfCrash();
    // The text on show has led to its own project.
    await Promise.race([workspace.chosenProjectId(), limit]);
    if (texts.project) await panels.files?.focusProject(texts.project).catch(() => undefined);
    await panels.chat?.bringBackMessage(texts);
    recoveries.postMessage(null);
  }
  panels.crashCopy = createCrashCopy(panels, workspace);
  panels.crashCopy.noteChange();
}

const NOT_BACK =
  "The window has crashed, and your unsaved texts are not back yet. Close it and lose them?";

/** For a window that closes before it has its texts back, or has failed to start. */
export function createLossQuestion(panels: Panels) {
  let givenUp = "";
  return async (attempt: string): Promise<boolean> => {
    if (panels.crashCopy || givenUp === attempt) return true;
    const texts = await vantor.app.unsavedBeforeCrash().catch(() => null);
    if (!texts || !panels.editor?.hasUnsavedTexts(texts)) return true;
    if (!(await askConfirm(NOT_BACK, "Close", "danger"))) return false;
    givenUp = attempt;
    return true;
  };
}

function tellOfCrash() {
  const title = "The window has crashed";
  const description = "Your unsaved texts and message are back.";
  const notice = createInlineNotice({ variant: "warning", title, description }, () =>
    notice.remove(),
  );
  showFailure(notice);
}

/** Tells the main process what is unsaved. */
function createCrashCopy({ editor, chat, git }: Panels, workspace: Workspace) {
  let told = new Map<string, unknown>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pauseMs = PAUSE_MS;

  function unsaved() {
    const project = workspace.focusedProjectId() ?? "";
    return Object.entries({
      ...editor?.unsavedTexts(),
      ...chat?.unsentMessage(),
      ...git?.unsentCommit(),
      project,
    });
  }

  function tell() {
    clearTimeout(timer);
    timer = undefined;
    const begun = performance.now();
    const texts: Record<string, string | null> = {};
    const next = new Map<string, unknown>();
    for (const [name, text] of unsaved()) {
      const { version, read } =
        typeof text === "string" ? { version: text, read: () => text } : text;
      texts[name] = told.get(name) === version ? null : read();
      next.set(name, version);
    }
    const isSame = next.size === told.size && Object.values(texts).every((text) => text === null);
    told = next;
    if (isSame) return;
    vantor.app.keepUnsaved(texts).catch(() => told.clear());
    pauseMs = Math.max(PAUSE_MS, PAUSE_FOR_WORK * (performance.now() - begun));
  }

  function noteChange() {
    const names = new Set(unsaved().map(([name]) => name));
    // What was sent, saved or given up must not come back.
    if ([...told.keys()].some((name) => !names.has(name))) tell();
    else timer ??= setTimeout(tell, pauseMs);
  }

  return { noteChange };
}
