/*
 * Opens a stage whose page holds only the settings-security section and the page's dialogs. The
 * caller's answers play the main process, and what the page sends can be read back by channel. The
 * stage closes when the running test ends, so it has to be opened from inside a test.
 */
import { onTestFinished } from "vitest";
import { openStage, type StageOptions } from "./stage";

export const SHOP = "00000000-0000-4000-8000-000000000001";
export const BANK = "00000000-0000-4000-8000-000000000002";
export const GONE = "00000000-0000-4000-8000-000000000003";

/** The Security page alone, for two projects and a hidden one, on a scripted main process. */
export async function openSecurityStage(answers: StageOptions["answers"]) {
  const stage = await openStage({
    script: `
      import { mountSecurityPanels } from "./security/security-panels";
      import { installDialogs } from "./start/wire-dialogs";
      installDialogs();
      const section = document.getElementById("settings-security");
      section.hidden = false;
      document.body.replaceChildren(section, ...document.querySelectorAll("body > dialog"));
      document.body.style.overflow = "auto";
      const panels = mountSecurityPanels({ onKeyringStatus() {}, onPolicyChanged() {} });
      panels.refreshProjects([
        { id: "${SHOP}", name: "Shop", visible: true },
        { id: "${BANK}", name: "Bank", visible: true },
        { id: "${GONE}", name: "Hidden", visible: false },
      ]);
    `,
    answers,
  });
  onTestFinished(stage.close);
  // Filters stage.sent anew at each call, so the list also has what the page sent while mounting,
  // oldest first.
  const payloads = (channel: string) =>
    stage.sent.filter((request) => request.channel === channel).map(({ payload }) => payload);
  return { ...stage, payloads };
}
