import type { AccountStatus } from "../../common/account";
import type { Keyring } from "../security/keyring";
import { accountManageUrl, resolveAccountOrigin } from "./account-client";
import { type AccountSessionInput, createAccountSession } from "./account-session";
import { ACCOUNT_MESSAGES, accountStatus } from "./account-status";
import { createHostedServices } from "./hosted-services";
import { createSignIn, type SignInInput } from "./sign-in";
import type { TeamRefreshOutcome } from "./team-refresh";
import { moveTokensFromVault } from "./vault-tokens";

export interface AccountInput
  extends Omit<AccountSessionInput, "origin">,
    Pick<SignInInput, "openBrowser" | "browserMs"> {
  keyring(): Pick<Keyring, "isUnlocked" | "copySecretForOperation" | "delete">;
  origin?: AccountSessionInput["origin"];
}

/** A refresh that is lost with the process ends the session: quitting waits a moment for it. */
const LAST_ANSWER_MS = 1500;

export type Account = ReturnType<typeof createAccount>;

/** The user's account with the maker's service: one for the whole of Vantor. */
export function createAccount(input: AccountInput) {
  const { credentials, keyring, origin = resolveAccountOrigin } = input;
  const session = createAccountSession({ ...input, origin });
  const signIn = createSignIn({ ...input, origin, session });
  let moved: Promise<void> | undefined;

  /** Before anything else looks for tokens, once. Those that can't move now stay where they are. */
  function ready(): Promise<void> {
    moved ??= moveTokensFromVault(keyring(), credentials).catch((error) =>
      console.warn("The account's tokens stay in the keyring:", error),
    );
    return moved;
  }

  async function status(): Promise<AccountStatus> {
    await ready();
    return signIn.status();
  }

  const recovery = () => accountStatus("error", ACCOUNT_MESSAGES.credentialRecovery);

  return {
    ...createHostedServices({ session, status, origin }),

    async status(): Promise<AccountStatus> {
      try {
        return await status();
      } catch (error) {
        if (credentials.hasFailed()) return recovery();
        throw error;
      }
    },

    async signIn(): Promise<AccountStatus> {
      credentials.mayAskAgain();
      await ready();
      return signIn.signIn();
    },
    cancelSignIn: signIn.cancel,

    /** A sign-in that says beforehand when its tokens could not be stored, and ends one that waits. */
    async reauthenticate(): Promise<AccountStatus> {
      credentials.mayAskAgain();
      await ready();
      if (!(await credentials.isAvailable())) {
        return accountStatus("error", ACCOUNT_MESSAGES.credentialStorage);
      }
      if (!(await credentials.isReadable())) return recovery();
      signIn.endAll();
      return signIn.signIn();
    },

    async signOut(): Promise<AccountStatus> {
      signIn.endAll();
      await ready();
      return session.signOut();
    },

    /** Whatever the age of the tokens. */
    async refresh(): Promise<AccountStatus> {
      credentials.mayAskAgain();
      await ready();
      return session.refresh();
    },

    /** Keeps the organisation's policy new without the user. */
    async backgroundRefresh(): Promise<TeamRefreshOutcome> {
      await ready();
      if (signIn.isWaiting() || !(await session.canRefresh())) return "skipped";
      const { state } = await session.refresh();
      if (state === "authenticated") return "refreshed";
      return state === "offline" || state === "expired" ? state : "rejected";
    },

    /** The page where the user manages the account. */
    manageAccountUrl(): string | undefined {
      const service = origin();
      return service && accountManageUrl(service);
    },

    async dispose(): Promise<void> {
      signIn.endAll();
      const limit = new Promise((resolve) => setTimeout(resolve, LAST_ANSWER_MS).unref());
      await Promise.race([session.settled(), limit]);
    },
  };
}
