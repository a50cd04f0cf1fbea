/*
 * Adds folders to a scope tab in one go by opening a draft, letting the user pick into it and
 * applying it. The draft's id is kept until applying succeeds, so that every other way out cancels
 * it.
 */
import type { ScopeTab } from "../../common/scope";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";

interface ScopeAddOutcome {
  status: "applied" | "unchanged" | "error";
  error: string | null;
}

/** Lets the user pick folders and takes them into the scope at once: all of them or none. */
export async function addScopeFolder(tab: ScopeTab): Promise<ScopeAddOutcome> {
  const { scope } = vantor;
  let draftId: string | undefined;
  try {
    const before = await scope.begin();
    draftId = before.draftId;
    // Tokens from before the picking. If the list afterwards has none besides these, as when
    // nothing was picked, the outcome is "unchanged" and nothing is applied.
    const known = new Set(before[tab].map(({ token }) => token));
    const picked = await scope.addFolders({ draftId, tab });
    if (picked.error) return { status: "error", error: picked.error };
    if (picked[tab].every(({ token }) => known.has(token))) {
      return { status: "unchanged", error: null };
    }
    const { applied, error } = await scope.apply({ draftId });
    if (!applied) return { status: "error", error: error ?? "Could not apply scope." };
    // An applied draft needs no cancelling, so the id is forgotten before the finally block looks
    // at it.
    draftId = undefined;
    return { status: "applied", error: null };
  } catch (failure) {
    return { status: "error", error: safeProductMessage(userText(failure)) };
  } finally {
    // Runs after the early returns too. It isn't awaited, so a slow or failed cancel neither
    // delays nor changes the outcome.
    if (draftId) scope.cancel({ draftId }).catch(() => undefined);
  }
}
