import { createInlineNotice } from "../shell/notices";
import type { Panels } from "./panels";
import { showFailure } from "./startup-screen";
import { recoveries } from "./wire-files";
import type { Workspace } from "./workspace";

/** What is typed in this time before a crash is lost. */
const PAUSE_MS = 300;
/** A large text holds up the page while it is told: no more than a thirtieth of the time. */
const PAUSE_FOR_WORK = 30;

/**
 * Where system memory runs out, the page is the first to be ended. Its window loads it anew, and what
 * was typed comes back from the main process.
 */
export async function recoverFromCrash(panels: Panels, workspace: Workspace): Promise<void> {
  const texts = await vantor.app.unsavedBeforeCrash().catch(() => null);
  if (texts) {
    await panels.editor?.bringBackTexts(texts);
    panels.git?.bringBackCommitMessage(texts.commitMessage ?? "");
    tellOfCrash();
    // The text on show has led to its own project.
    await workspace.chosenProjectId();
    if (texts.project) await panels.files?.focusProject(texts.project).catch(() => undefined);
    await panels.chat?.bringBackMessage(texts);
    // Who was typing goes on, and presses no button that has the keyboard at the start.
    if (texts.keyboard) document.getElementById(texts.keyboard)?.focus();
    recoveries.postMessage(null);
  }
  panels.crashCopy = createCrashCopy(panels, workspace);
  panels.crashCopy.noteChange();
}

function tellOfCrash() {
  const title = "The window has crashed";
  const description = "Your unsaved texts and message are back.";
  const notice = createInlineNotice({ variant: "warning", title, description }, () =>
    notice.remove(),
  );
  showFailure(notice);
}

/** Not the editors: their caret is back at the start, and what is typed next would land there. */
const KEEP_KEYBOARD = "#agent-prompt, #terminal-host";

/** Tells the main process what is unsaved. */
function createCrashCopy({ editor, chat, git }: Panels, workspace: Workspace) {
  let told = new Map<string, unknown>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pauseMs = PAUSE_MS;

  function unsaved() {
    const project = workspace.focusedProjectId() ?? "";
    const keyboard = document.activeElement?.closest(KEEP_KEYBOARD)?.id ?? "";
    const commitMessage = git?.commitMessage() ?? "";
    return Object.entries({
      ...editor?.unsavedTexts(),
      ...chat?.unsentMessage(),
      ...(commitMessage !== "" && { commitMessage }),
      project,
      keyboard,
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

  document.addEventListener("focusin", noteChange);
  return { noteChange };
}
