/*
 * Puts the account together from its stores and the desktop, and gives out a lazy account and the
 * team refresh that uses it. The account is created at the first `requireAccount()`, and `later()`
 * is called only then, so the other services needn't exist while this function runs. The account
 * and the status strip share one account file.
 */
import { type Lazy, lazy } from "../../common/lazy";
import type { ReadyServices, Services } from "../services";
import { type Account, createAccount } from "./account";
import { createAccountFile } from "./account-file";
import { createAccountCredentials } from "./credential-store";
import { createTeamRefresh, type TeamRefresh } from "./team-refresh";

export interface AccountServices {
  requireAccount: Lazy<Account>;
  teamRefresh: TeamRefresh;
}

export function createAccountServices(
  { desktop, statusStripSources, userDataRoot }: ReadyServices,
  later: () => Services,
): AccountServices {
  const accountFile = createAccountFile(userDataRoot);
  const requireAccount = lazy(() =>
    createAccount({
      accountFile,
      credentials: createAccountCredentials(userDataRoot, desktop.encryption),
      teamPolicy: later().teamPolicy,
      keyring: later().requireKeyring,
      openBrowser: desktop.openUrl,
    }),
  );
  // Asked every second: the account itself might ask the service, or the user for a password.
  statusStripSources.accountName = async () => (await accountFile.load())?.displayName ?? null;

  // The refresh gets a function, not the account, so setting it up here doesn't create the account
  // early.
  return {
    requireAccount,
    teamRefresh: createTeamRefresh(() => requireAccount().backgroundRefresh()),
  };
}
