export type AccountState =
  | "signed-out"
  /** The browser is waited for. */
  | "authenticating"
  | "authenticated"
  /** Signed in, but the service could not be reached the last time. */
  | "offline"
  | "expired"
  /** Answers one operation that failed; the next status tells again how things stand. */
  | "error";

export interface AccountStatus {
  state: AccountState;
  displayName: string | null;
  organizationName: string | null;
  message: string | null;
  /** There is an account, but the system's keyring doesn't let Vantor at it. */
  isLocked?: true;
}

/** Why a request to the account service failed. */
export interface CorvendexFailure {
  category: "network" | "timeout" | "redirect" | "malformed" | "too-large" | "http";
  /** The HTTP status, where there was an answer. */
  status?: number;
  /** The service's own word for it. */
  code?: string;
}

export const SERVICE_REASONS = [
  "disabled",
  "not_configured",
  "organization_unprovisioned",
  "membership_key_missing",
  "health_failed",
  "whoami_failed",
  "organization_mismatch",
  "service_unreachable",
] as const;

type ServiceReason = (typeof SERVICE_REASONS)[number];

export const HOSTED_SERVICE_STATES = ["ready", "degraded", "unavailable"] as const;

export interface HostedServiceStatus {
  enabled: boolean;
  state: (typeof HOSTED_SERVICE_STATES)[number];
  reason?: ServiceReason;
  /** The HTTP status that the backend gave the service. */
  backendStatus?: number;
}

export interface AccountServicesResult {
  account: AccountStatus;
  services: { memory: HostedServiceStatus; access: HostedServiceStatus } | null;
  failure?: CorvendexFailure;
}

export interface AccountMemoryRow {
  id: string;
  title: string;
  summary: string;
}

/** What the account page's own search finds. */
export interface AccountMemorySearchResult {
  account: AccountStatus;
  results: AccountMemoryRow[] | null;
}

/** A piece of hosted memory. Texts that the service left out are empty. */
export interface HostedMemoryCandidate {
  id: string;
  project: string;
  kind: string;
  title: string;
  summary: string;
  status: string;
  supersededBy: string;
  sourceType: string;
  confidence: string;
  updatedAt: string;
  createdAt: string;
  stale: boolean;
  sensitive: boolean;
}

export interface HostedMemorySearch {
  ok: boolean;
  /** For the user; may be empty when all went well. */
  message: string;
  /** Some may have come although the search as a whole failed. */
  candidates: HostedMemoryCandidate[];
}

export interface AccessEnvironment {
  id: string;
  name: string;
  authorized: boolean;
  configured: boolean;
}

export interface AccessEnvironments {
  account: AccountStatus;
  authorized: boolean | null;
  configured: boolean | null;
  environments: AccessEnvironment[] | null;
}

export interface ManageAccountResult {
  ok: boolean;
  message: string;
}

/** Both are signed in: one only can't reach the service just now. */
export function isSignedIn({ state }: Pick<AccountStatus, "state">): boolean {
  return state === "authenticated" || state === "offline";
}

export function describeCorvendexFailure({ category, status, code }: CorvendexFailure): string {
  switch (category) {
    case "network":
      return "Vantor could not reach Corvendex over the network.";
    case "timeout":
      return "Corvendex did not answer in time.";
    case "redirect":
      return "Corvendex redirected the request, which Vantor does not follow.";
    case "malformed":
      return `Corvendex sent an unreadable response${inBrackets(status && `HTTP ${status}`)}.`;
    case "too-large":
      return "Corvendex sent a response that was too large.";
    case "http":
      return `Corvendex answered ${status ? `HTTP ${status}` : "an error"}${inBrackets(code)}.`;
  }
}

/** Why the hosted memory is not to be had. */
export function describeMemoryReason(reason: ServiceReason, backendStatus?: number): string {
  const status = inBrackets(backendStatus && `HTTP ${backendStatus}`);
  switch (reason) {
    case "disabled":
      return "Corvendex reports that Vantor Memory is disabled for your account.";
    case "not_configured":
      return "Corvendex has no Memory backend configured. This is a server setting an administrator must fix.";
    case "organization_unprovisioned":
      return "Your organization has no hosted Memory yet. It must be provisioned in Corvendex.";
    case "membership_key_missing":
      return "Your membership has no Memory key yet. Corvendex has not provisioned one for your account.";
    case "health_failed":
      return `The hosted Memory backend failed its health check${status}.`;
    case "whoami_failed":
      return `The hosted Memory backend rejected your organization's Memory key${status}.`;
    case "organization_mismatch":
      return "The Memory key belongs to a different organization than Corvendex has on record.";
    case "service_unreachable":
      return "Corvendex could not reach the hosted Memory backend.";
  }
}

function inBrackets(text: string | number | undefined): string {
  return text ? ` (${text})` : "";
}
