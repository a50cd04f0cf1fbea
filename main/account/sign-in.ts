import type { AccountStatus } from "../../common/account";
import { corvendexRequest, TOKEN_PATH } from "./account-client";
import type { AccountSession } from "./account-session";
import { ACCOUNT_MESSAGES, accountStatus } from "./account-status";
import { type BrowserSignInRequest, signInWithBrowser } from "./browser-sign-in";
import { readTokenAnswer } from "./token-answer";

export interface SignInInput extends Pick<BrowserSignInRequest, "openBrowser" | "browserMs"> {
  session: AccountSession;
  /** Of the account service; nothing when the setting can't be used. */
  origin(): string | undefined;
}

export type SignIn = ReturnType<typeof createSignIn>;

/** One sign-in at a time. A new one, or a sign-out, ends what is left of the one before. */
export function createSignIn({ session, origin, openBrowser, browserMs }: SignInInput) {
  let newest: AbortController | undefined;
  /** The sign-in whose browser is waited for. */
  let waiting: AbortController | undefined;

  function endAll() {
    newest?.abort();
    newest = undefined;
    waiting = undefined;
  }

  async function signIn(): Promise<AccountStatus> {
    if (waiting) return accountStatus("error", ACCOUNT_MESSAGES.inProgress);
    const service = origin();
    if (!service) return accountStatus("signed-out", ACCOUNT_MESSAGES.unconfigured);
    endAll();
    const mine = new AbortController();
    newest = mine;
    waiting = mine;
    const { signal } = mine;
    const request = { origin: service, openBrowser, browserMs, signal };
    const outcome = await signInWithBrowser(request);
    if (waiting === mine) waiting = undefined;
    if (outcome.kind !== "code") return accountStatus("error", ACCOUNT_MESSAGES[outcome.kind]);

    const { form } = outcome;
    const result = await corvendexRequest({ origin: service, path: TOKEN_PATH, form, signal });
    const isWanted = () => newest === mine;
    if (!isWanted()) return status();
    const answer = readTokenAnswer(result);
    switch (answer.kind) {
      case "tokens":
        return session.begin(answer.bundle, { isWanted });
      case "transient":
      case "rejected":
        return accountStatus("error", ACCOUNT_MESSAGES.failed);
      default:
        return accountStatus("error", answer.message);
    }
  }

  async function status(): Promise<AccountStatus> {
    return waiting ? accountStatus("authenticating") : session.status();
  }

  return {
    signIn,
    status,
    isWaiting: () => waiting !== undefined,
    /** For the user who no longer wants it. One whose browser has come back goes on. */
    async cancel(): Promise<AccountStatus> {
      if (!waiting) return status();
      endAll();
      return accountStatus("error", ACCOUNT_MESSAGES.canceled);
    },
    endAll,
  };
}
