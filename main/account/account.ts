import type {
  AccessEnvironments,
  AccountMemorySearchResult,
  AccountServicesResult,
  AccountStatus,
  HostedMemoryCandidate,
  HostedMemorySearch,
} from "../../common/account";

/** The user's account with the maker's service: one for the whole of Vantor. */
export interface Account {
  status(): Promise<AccountStatus>;
  signIn(): Promise<AccountStatus>;
  /** A sign-in that may also bring another policy of the same organisation. */
  reauthenticate(): Promise<AccountStatus>;
  cancelSignIn(): Promise<AccountStatus>;
  signOut(): Promise<AccountStatus>;
  refresh(): Promise<AccountStatus>;

  services(): Promise<AccountServicesResult>;
  memorySearch(query: string): Promise<AccountMemorySearchResult>;
  accessEnvironments(project?: string): Promise<AccessEnvironments>;
  searchProjectMemory(query: string, projectId: string): Promise<HostedMemoryCandidate[]>;
  searchProjectMemoryDetailed(query: string, projectId: string): Promise<HostedMemorySearch>;
  searchWorkspaceMemoryDetailed(query: string): Promise<HostedMemorySearch>;
  projectMemoryContext(projectId: string): Promise<HostedMemorySearch>;
}
