/*
 * Builds the statuses that tell how the account stands, each from a state, a message and, where
 * known, the stored names. The more special builders rest on `accountStatus`, so the four basic
 * fields are present in whatever they return.
 */
import type { AccountState, AccountStatus } from "../../common/account";
import type { AccountFile } from "./account-file";

/**
 * Tests compare several of these texts word for word, so a new wording has to be changed there as
 * well.
 */
export const ACCOUNT_MESSAGES = {
  inProgress: "A sign-in is already in progress.",
  canceled: "Sign-in was canceled.",
  timeout: "Sign-in timed out.",
  failed: "Sign-in failed.",
  store: "Could not store the account.",
  browser: "Could not open the browser.",
  offline: "Corvendex is offline.",
  expired: "The session expired.",
  rejected: "Corvendex rejected the request.",
  unconfigured: "Corvendex sign-in is not configured.",
  credentialStorage: "Secure credential storage is unavailable on this system.",
  credentialsLocked:
    "Your sign-in is kept in the system's keyring, which is locked. “Refresh Team” in the account settings tries again.",
  credentialRecovery:
    "Account credential storage requires recovery. The original data was preserved.",
  authorizationExpired: "Authorization expired.",
  signInAgain: "Authorization expired. Sign in again.",
  orgSuspended: "Organization suspended.",
  loginCanceled: "Login canceled.",
  tooLarge: "Corvendex sent an account that is too large to store.",
  unverified: "The account or its team policy could not be verified.",
} as const;

/** The names are told while an account is known. */
export function accountStatus(
  state: AccountState,
  message: string | null = null,
  file?: AccountFile,
): AccountStatus {
  // Without a file both names become null, not undefined, which keeps the fields in the object.
  const { displayName = null, organizationName = null } = file ?? {};
  return { state, displayName, organizationName, message };
}

/**
 * The state is the same as after a sign-out. Only `isLocked` and the message tell that tokens may
 * still be there.
 */
export const lockedStatus = (): AccountStatus => ({
  ...accountStatus("signed-out", ACCOUNT_MESSAGES.credentialsLocked),
  isLocked: true,
});

/**
 * Given a file, the names stay visible although the session is over.
 */
export const expiredStatus = (file?: AccountFile): AccountStatus =>
  accountStatus("expired", ACCOUNT_MESSAGES.expired, file);

/** For an account whose service could not be reached. */
export const offlineStatus = (file?: AccountFile): AccountStatus =>
  file ? accountStatus("offline", ACCOUNT_MESSAGES.offline, file) : expiredStatus();
