import { slotLabel } from "../../common/language-slots";
import { askConfirm, isConfirmAsked } from "../shell/dialogs";

/** Asks before a language server runs that came with a project. */
export function installServerConsent(): void {
  vantor.languageServices.onConsent(({ requestId, projectName, slot }) => {
    void ask(`${projectName} brings its own ${slotLabel(slot)} language server.`).then((allowed) =>
      vantor.languageServices.answerConsent({ requestId, allowed }).catch(() => undefined),
    );
  });
}

/** Null while another question stands: it comes up again with the next file. */
async function ask(reason: string): Promise<boolean | null> {
  if (isConfirmAsked()) return null;
  const question = `${reason} It can do everything that you can on this computer. Run it only if you trust this project.`;
  return askConfirm(question, "Run Server", "unasked");
}
