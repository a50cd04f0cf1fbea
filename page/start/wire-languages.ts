import { installServerConsent } from "../intel/language-server-consent";
import { mountLanguageServices } from "../intel/language-services-cards";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The language servers' cards in the settings, and the question whether a project's own may run. */
export function wireLanguages(panels: Panels, workspace: Workspace): void {
  installServerConsent();
  panels.languageServices = mountLanguageServices(workspace.focusedProjectId);
}
