/*
 * Builds the menu of a project and carries out its choices. Each change to the registry is sent
 * through vantor, and the list it answers with goes to show, so the page does not work out the new
 * list itself.
 */
import type { ProjectSummary } from "../../common/projects";
import { askConfirm } from "../shell/dialogs";
import type { PopupMenuEntry } from "../shell/popup-menu";

interface Context {
  /** Takes over the list that the main process answered with. */
  show(projects: ProjectSummary[]): Promise<void>;
  focus(project: ProjectSummary): Promise<void>;
  onManageAccess(project: ProjectSummary): void;
}

/** What can be done with a registered project. Its folder always stays as it is. */
export function createProjectActions({ show, focus, onManageAccess }: Context) {
  const { projects } = vantor;

  async function markAsPrimary(project: ProjectSummary) {
    // The new list has to be taken over before the project is focused.
    await show(await projects.setPrimary({ id: project.id }));
    await focus(project);
  }

  async function remove({ id, name }: ProjectSummary) {
    const question = `Remove ${name} from Vantor? The folder stays on disk.`;
    // Unless the user confirms, nothing is sent and the list stays as it is.
    if (await askConfirm(question, "Remove", "danger")) await show(await projects.remove({ id }));
  }

  return {
    menu(project: ProjectSummary, isPrimary: boolean): PopupMenuEntry[] {
      const { id, visible } = project;
      return [
        ...(isPrimary ? [] : [{ label: "Mark as Primary", run: () => markAsPrimary(project) }]),
        { label: "AI Access…", run: () => onManageAccess(project) },
        "separator",
        {
          label: visible ? "Hide" : "Show",
          // The value of visible is the one from when the menu was built, so the choice does what
          // its label says.
          run: async () => show(await projects.setVisible({ id, visible: !visible })),
        },
        { label: "Remove", run: () => remove(project) },
      ];
    },
  };
}
