import type {
  AccessEnvironments,
  AccountMemorySearchResult,
  AccountServicesResult,
  AccountStatus,
  ManageAccountResult,
} from "../../common/account";

export interface AccountRequests {
  "vantor:account:status": () => AccountStatus;
  /** Ends with the sign-in, which may wait minutes for the browser. */
  "vantor:account:signIn": () => AccountStatus;
  /** A sign-in that may also bring another policy of the same organisation. */
  "vantor:account:reauthenticate": () => AccountStatus;
  "vantor:account:cancelSignIn": () => AccountStatus;
  "vantor:account:signOut": () => AccountStatus;
  "vantor:account:refresh": () => AccountStatus;
  "vantor:account:manage": () => ManageAccountResult;
  "vantor:account:services": () => AccountServicesResult;
  "vantor:account:memorySearch": (request: { query: string }) => AccountMemorySearchResult;
  "vantor:account:accessEnvironments": (request?: { project?: string }) => AccessEnvironments;
}
