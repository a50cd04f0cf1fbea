/*
 * Asks the account service about hosted services, memory and access environments for the signed-in
 * account. The public methods check their arguments and the account's state, then hand a path and
 * query to `ask`, which borrows a token from the session, sends, and renews the token once if
 * needed. Readers turn the JSON into results. Expected failures come back as values with the
 * account's status, which is read again after a request because the request itself may have
 * changed it.
 */
import {
  type AccessEnvironments,
  type AccountMemorySearchResult,
  type AccountServicesResult,
  type AccountStatus,
  type CorvendexFailure,
  describeCorvendexFailure,
  type HostedMemoryCandidate,
  type HostedMemorySearch,
  isSignedIn,
} from "../../common/account";
import { hasExactKeys, textOf } from "../../common/checks";
import {
  type CorvendexRefusal,
  type CorvendexResult,
  corvendexFailureOf,
  corvendexRequest,
} from "./account-client";
import type { AccountSession, TokenLoan } from "./account-session";
import { ACCOUNT_MESSAGES, accountStatus } from "./account-status";
import { readAccess, readMemoryRows, readMemorySearch, readServices } from "./hosted-answers";

const MEMORY_SEARCH_PATH = "/api/vantor/memory/search";
const MAX_QUERY_LENGTH = 512;
const MAX_PROJECT_LENGTH = 128;

interface HostedServicesInput {
  session: AccountSession;
  status(): Promise<AccountStatus>;
  /** Of the account service; nothing when the setting can't be used. */
  origin(): string | undefined;
}

/**
 * Callers tell the two apart by whether the key `json` is there, not by its value, which may well
 * be null.
 */
type HostedAnswer =
  | { json: unknown }
  /** Why there is none, and how the account stands now. */
  | { account: AccountStatus; failure?: CorvendexFailure };

/** What the signed-in account may read from the maker's services. */
export function createHostedServices({ session, status, origin }: HostedServicesInput) {
  /** Asks once more when the token had run out. */
  async function ask(path: string, query: Record<string, string> = {}): Promise<HostedAnswer> {
    // Read once, so that a second try goes to the same service as the first.
    const service = origin();
    // Takes the loan as an argument because the second try has a new token. The signal of the
    // loan's era aborts the request when that era ends, for instance at a sign-out.
    const send = ({ token, era }: TokenLoan) =>
      corvendexRequest({
        origin: service ?? "",
        path,
        query,
        bearer: token,
        signal: era.end.signal,
      });
    let loan = await session.lend();
    if (!loan) return { account: accountStatus("signed-out") };
    if (!service) return { account: accountStatus("signed-out", ACCOUNT_MESSAGES.unconfigured) };
    let result = await send(loan);
    if (isUnauthorized(result)) {
      // Is given the refused loan, so that requests that fail together with the same token can
      // share one renewal.
      const renewed = await session.renewAfter(loan);
      if (renewed.state !== "authenticated") return { account: renewed };
      // The first loan still holds the old token. The account may also have been signed out during
      // the renewal, so there may be nothing to lend.
      loan = await session.lend();
      if (!loan) return { account: accountStatus("signed-out") };
      result = await send(loan);
      // A fresh token was refused as well, so another renewal would not help and the session ends.
      if (isUnauthorized(result)) return { account: await session.endAfter(loan) };
    }
    // It is about an account that is no longer signed in.
    if (!session.isCurrent(loan)) return { account: await status() };
    if (!result.ok) return explain(result, loan);
    session.noteReached(loan, true);
    return { json: result.json };
  }

  // Decides whether a refusal changes the account's state. A 503 with an error code leaves it
  // alone, a 503 without one or a timeout makes the account offline, and a 404 only adds the
  // "rejected" message.
  async function explain(refusal: CorvendexRefusal, loan: TokenLoan): Promise<HostedAnswer> {
    const failure = corvendexFailureOf(refusal);
    const { kind, status: httpStatus = 0 } = refusal;
    const isServerError = kind === "status" && httpStatus >= 500;
    // Has to come before the offline case, which would otherwise take every server error. An error
    // code shows that the service itself has answered.
    if (isServerError && failure?.code) return { account: await status(), failure };
    if (isServerError || kind === "network" || kind === "timeout") {
      session.noteReached(loan, false);
      return { account: await session.offline(), failure };
    }
    return { account: await rejected(), failure };
  }

  // Keeps the state and replaces only the message, so a bad request or answer doesn't sign anybody
  // out.
  const rejected = async () => ({ ...(await status()), message: ACCOUNT_MESSAGES.rejected });

  async function searchMemory(
    query: Record<string, string>,
    projectId?: string,
  ): Promise<HostedMemorySearch> {
    const account = await status();
    // Offline is not enough here. Only `services()` goes on asking then, so searches don't each
    // wait for a service that is away.
    if (account.state !== "authenticated") return noMemory(account);
    const answer = await ask(MEMORY_SEARCH_PATH, query);
    return "json" in answer
      ? readMemorySearch(answer.json, projectId)
      : noMemory(answer.account, answer.failure);
  }

  async function searchProjectMemoryDetailed(query: string, projectId: string) {
    if (!isLength(query, MAX_QUERY_LENGTH) || !isLength(projectId, MAX_PROJECT_LENGTH)) {
      return NOTHING_TO_SEARCH;
    }
    // The project is sent to the service and also used to filter its answer, so rows of other
    // projects are dropped even if they are sent.
    return searchMemory({ q: query, project: projectId, limit: "100" }, projectId);
  }

  return {
    async services(): Promise<AccountServicesResult> {
      const account = await status();
      // Lets an offline account through too, because a successful answer here is how it gets back
      // online.
      if (!isSignedIn(account)) return { account, services: null };
      const answer = await ask("/api/vantor/services/status");
      if (!("json" in answer)) return { ...answer, services: null };
      const services = readServices(answer.json);
      return { account: services ? await status() : await rejected(), services };
    },

    /** For the account page. */
    async memorySearch(payload: unknown): Promise<AccountMemorySearchResult> {
      // The payload is of unknown type: it must have `query` and no other key, with a text of 1 to
      // 200 characters.
      if (!hasExactKeys(payload, ["query"]) || !isPageQuery(payload.query)) {
        return { account: await rejected(), results: null };
      }
      const account = await status();
      if (account.state !== "authenticated") return { account, results: null };
      const answer = await ask(MEMORY_SEARCH_PATH, { q: payload.query, limit: "50" });
      if (!("json" in answer)) return { account: answer.account, results: null };
      const results = readMemoryRows(answer.json) ?? null;
      return { account: results ? await status() : await rejected(), results };
    },

    searchProjectMemoryDetailed,
    searchProjectMemory: async (
      query: string,
      projectId: string,
    ): Promise<HostedMemoryCandidate[]> =>
      (await searchProjectMemoryDetailed(query, projectId)).candidates,
    async searchWorkspaceMemoryDetailed(query: string): Promise<HostedMemorySearch> {
      if (!isLength(query, MAX_QUERY_LENGTH)) return NOTHING_TO_SEARCH;
      return searchMemory({ q: query, limit: "100" });
    },
    async projectMemoryContext(projectId: string): Promise<HostedMemorySearch> {
      // The name becomes a segment of the path, so only word characters, dots and hyphens are
      // allowed. "a/b" would add a segment.
      if (!/^[\w.-]{1,128}$/.test(projectId)) {
        return { ok: false, message: "Project is not bound.", candidates: [] };
      }
      const account = await status();
      if (account.state !== "authenticated") return noMemory(account);
      const path = `/api/vantor/memory/projects/${projectId}/context`;
      const answer = await ask(path, { limit: "50" });
      return "json" in answer ? readMemorySearch(answer.json, projectId) : noMemory(answer.account);
    },

    /** Of one project, or of all. */
    async accessEnvironments(payload: unknown = {}): Promise<AccessEnvironments> {
      const nothing = { authorized: null, configured: null, environments: null };
      // No payload or an empty object asks for all projects. Anything else must name exactly one,
      // or nothing is sent.
      const query = hasExactKeys(payload, []) ? {} : projectQuery(payload);
      if (!query) return { account: await rejected(), ...nothing };
      const account = await status();
      if (account.state !== "authenticated") return { account, ...nothing };
      const answer = await ask("/api/vantor/access/environments", query);
      if (!("json" in answer)) return { account: answer.account, ...nothing };
      const access = readAccess(answer.json);
      if (!access) return { account: await rejected(), ...nothing };
      return { account: await status(), ...access };
    },
  };
}

/**
 * An empty or overlong search is no failure. All callers get this same object, so nobody may add
 * to its list.
 */
const NOTHING_TO_SEARCH: HostedMemorySearch = { ok: true, message: "", candidates: [] };

/**
 * The failure explains more than the account does, so it goes first. The offline text is for an
 * account without a message.
 */
function noMemory({ message }: AccountStatus, failure?: CorvendexFailure): HostedMemorySearch {
  const text = failure ? describeCorvendexFailure(failure) : (message ?? ACCOUNT_MESSAGES.offline);
  return { ok: false, message: text, candidates: [] };
}

const isPageQuery = textOf(1, 200);
const isProject = textOf(1, MAX_PROJECT_LENGTH);

/** Nothing for what can't be a project's name. */
function projectQuery(payload: unknown): { project: string } | undefined {
  if (!hasExactKeys(payload, ["project"]) || !isProject(payload.project)) return undefined;
  const { project } = payload;
  return /:\/\/|\\|^\/\//.test(project) ? undefined : { project };
}

const isLength = ({ length }: string, longest: number) => length > 0 && length <= longest;

/** Only what the service itself has said counts, not a page that somebody put before it. */
const isUnauthorized = (result: CorvendexResult) =>
  !result.ok && result.kind === "status" && result.status === 401;
