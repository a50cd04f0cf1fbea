/*
 * Runs two dialogs: one puts agents' access requests to the user, the other shows a project's
 * standing access and lets the user revoke it. Requests wait in a queue, and an answer or a
 * withdrawal closes the open question and brings up the next. The manager is opened by the
 * returned `manage` and repaints from the status that the main process reports after a revocation.
 * In both, the `value` of a button says what it stands for, so the markup must carry the values
 * used here.
 */
import type {
  ProjectAccessChoice,
  ProjectAccessPrompt,
  ProjectAccessStatus,
  ProjectCapability,
  StandingAccess,
} from "../../common/project-access";
import type { ProjectSummary } from "../../common/projects";
import { showDirectionControls } from "../../common/text-direction";
import { isAimed } from "../shell/aimed-click";
import { namedParts } from "../shell/named-parts";

const REQUESTED_ACCESS = { read: "Read project files", write: "Modify project files" };

/**
 * Keyed by the whole type, so a new kind of standing access won't compile without its text.
 */
const STANDING_ACCESS: Record<StandingAccess, string> = {
  "always-allow": "Always allowed",
  "not-allowed": "Not allowed",
  "revoke-unsaved": "Revoked, but not saved yet",
};

/** Asks the user about agents' access to projects, and shows what was allowed for good. */
export function installProjectAccess() {
  installPrompts(requireDialog("project-access-prompt"));
  return { manage: installManager(requireDialog("project-access-manager")) };
}

function requireDialog(id: string): HTMLDialogElement {
  const dialog = document.getElementById(id);
  if (dialog instanceof HTMLDialogElement) return dialog;
  throw new Error(`Missing ${id}`);
}

/** One question at a time, in the order in which they came. */
function installPrompts(dialog: HTMLDialogElement) {
  const { projects } = vantor;
  const fields = namedParts(dialog, ["project", "path", "access"]);
  const buttons = [...dialog.querySelectorAll<HTMLButtonElement>("button[value]")];
  let waiting: ProjectAccessPrompt[] = [];
  let current: ProjectAccessPrompt | undefined;
  let shownAt = 0;

  // Does nothing while a question is open, so it can be called after each arrival; `close` calls
  // it again for the rest of the queue.
  function showNext() {
    if (current) return;
    current = waiting.shift();
    if (!current) return;
    fields.project.textContent = showDirectionControls(current.projectName);
    fields.path.textContent = showDirectionControls(current.projectPath);
    fields.access.textContent = REQUESTED_ACCESS[current.capability];
    for (const button of buttons) {
      // Only the lasting permission can be ruled out; allowing in other ways and denying stay
      // possible.
      const isForbidden = button.value === "always-allow" && !current.allowAlways;
      button.disabled = isForbidden;
      button.title = isForbidden ? "Disabled by the global security policy" : "";
    }
    dialog.showModal();
    // Not on a button: whoever goes on typing would press it.
    dialog.focus();
    // Clicks and Escape are measured against this moment, so input meant for something else
    // doesn't answer a question that has just appeared.
    shownAt = performance.now();
  }

  function close() {
    // Has to be cleared before `showNext`, which would otherwise take the old question for an open
    // one and return.
    current = undefined;
    dialog.close();
    showNext();
  }

  function answer(choice: ProjectAccessChoice) {
    if (!current) return;
    // Taken before `close`, which may already put the next question in `current`.
    const { requestId } = current;
    // Refused when the question was withdrawn a moment ago: nothing is left to do then.
    projects.respondAccess({ requestId, choice }).catch(() => undefined);
    close();
  }

  for (const button of buttons) {
    button.addEventListener("click", () => {
      if (isAimed(shownAt)) answer(button.value as ProjectAccessChoice);
    });
  }
  dialog.addEventListener("cancel", (event) => {
    // Keeps the browser from closing the dialog by itself, which would leave `current` set and
    // hold up the queue.
    event.preventDefault();
    // A cancel that can't be prevented closes the dialog in any case, so it counts as a denial
    // however early it comes.
    if (isAimed(shownAt) || !event.cancelable) answer("deny");
  });
  projects.onAccessRequest((prompt) => {
    waiting.push(prompt);
    showNext();
  });
  projects.onAccessCancelled((requestId) => {
    // A withdrawn request may still be waiting or be on show, so both places are looked at.
    waiting = waiting.filter((prompt) => prompt.requestId !== requestId);
    if (current?.requestId === requestId) close();
  });
}

function installManager(dialog: HTMLDialogElement) {
  const { projects } = vantor;
  const fields = namedParts(dialog, ["project", "path", "read", "write", "error"]);
  const revokeButtons = [...dialog.querySelectorAll<HTMLButtonElement>("button[value]")];
  let projectId = "";

  function paint(status: ProjectAccessStatus) {
    // Remembers which project the dialog is about; `revoke` compares with it once its answer is
    // there.
    projectId = status.projectId;
    fields.project.textContent = status.projectName;
    fields.path.textContent = status.projectPath;
    fields.error.textContent = "";
    for (const button of revokeButtons) {
      const capability = button.value as ProjectCapability;
      fields[capability].textContent = STANDING_ACCESS[status[capability]];
      // A revocation that isn't saved yet leaves the button enabled, so that it can be tried
      // again.
      button.disabled = status[capability] === "not-allowed";
    }
  }

  async function revoke(button: HTMLButtonElement) {
    // Fixed before the first wait, as `manage` may paint another project meanwhile.
    const id = projectId;
    const capability = button.value as ProjectCapability;
    button.disabled = true;
    fields.error.textContent = "";
    try {
      const status = await projects.revokeAccess({ id, capability });
      // Turns are stopped first: by now the dialog may be about another project.
      if (id === projectId) paint(status);
    } catch {
      // The failed call doesn't tell what is in force now, so the status is asked for again; if
      // that fails too, the old texts stay.
      const status = await projects.accessStatus({ id }).catch(() => undefined);
      if (id !== projectId) return;
      if (status) paint(status);
      button.disabled = false;
      // The painted text already says that the revocation is in effect but unsaved; an error would
      // contradict it.
      if (status?.[capability] === "revoke-unsaved") return;
      fields.error.textContent = `Could not revoke ${capability} access.`;
    }
  }

  for (const button of revokeButtons) button.addEventListener("click", () => revoke(button));

  return async function manage({ id }: Pick<ProjectSummary, "id">) {
    // Painted before it is shown. If the status can't be read, the dialog stays closed and the
    // caller gets the failure.
    paint(await projects.accessStatus({ id }));
    dialog.showModal();
  };
}
