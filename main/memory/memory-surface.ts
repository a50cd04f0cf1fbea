/*
 * Builds one picture of the focused project's memory from the project focus, the hosted service
 * and what can be browsed locally. `read` settles the focus first, because the local look depends
 * on it, and then awaits the other two together. Hosted answers are kept in `lastAsked` per
 * account, local ones in the shared looks. `memorySurface` then derives one reason, which together
 * with the hosted state decides the label, the online flag and the detail text.
 */
import {
  type AccountServicesResult,
  type AccountState,
  type CorvendexFailure,
  describeCorvendexFailure,
  describeMemoryReason,
  type HostedServiceStatus,
  isSignedIn,
} from "../../common/account";
import type { MemoryIndexView } from "../../common/memory-engine";
import type { MemoryReason, MemorySurface } from "../../common/memory-surface";
import type { Account } from "../account/account";
import type { SharedLooks } from "./shared-looks";

interface MemorySurfaceInput {
  /**
   * Only `null` counts as no focused project.
   */
  focusedProject(): Promise<unknown>;
  indexView(): Promise<Pick<MemoryIndexView, "hasLocalData">>;
  countDocuments(): Promise<number>;
  looks: SharedLooks;
  /** Without one everybody counts as signed out. */
  account(): Pick<Account, "status" | "services"> | undefined;
}

interface Hosted {
  accountState: AccountState;
  /**
   * `null` when nobody is signed in, when the request failed, or when the answer named no
   * services.
   */
  memory: HostedServiceStatus | null;
  failure?: CorvendexFailure | undefined;
}

/** Where it can be browsed without the hosted service. */
type Local = Pick<MemorySurface, "hasLocalData" | "localDocumentCount">;

/** Windows ask every few seconds. This is how often their questions reach the hosted service. */
const HOSTED_MS = 30_000;
/** Where there are documents, some will be left for a while. */
const LOCAL_MS = { some: 30_000, none: 2000 };

/** Tells how things stand with the memory of the focused project. */
export function createMemorySurface(input: MemorySurfaceInput) {
  // The promise is kept, not its result, so reads that come during a request share it. `at` is the
  // time of asking, not of the answer.
  let lastAsked: { account: string; at: number; answer: Promise<Hosted> } | undefined;

  async function hostedMemory(): Promise<Hosted> {
    const account = input.account();
    if (!account) return { accountState: "signed-out", memory: null };
    const status = await account.status();
    // The account status is asked for on each read; only the services request is spared. With the
    // same account, a read 29 s after the last request reuses its answer and one at 30 s asks
    // again. Another state or organization asks again at once.
    const isRecent = lastAsked && Date.now() - lastAsked.at < HOSTED_MS;
    const who = `${status.state} ${status.organizationName}`;
    if (!lastAsked || !isRecent || lastAsked.account !== who) {
      // A failed request becomes an ordinary answer without memory, so it too is kept for
      // `HOSTED_MS` instead of being repeated by each window.
      const answer = account.services().then(toHosted, () => ({
        accountState: status.state,
        memory: null,
      }));
      // No `await` may come between the check and this line, or two reads could both start a
      // request.
      lastAsked = { account: who, at: Date.now(), answer };
    }
    return lastAsked.answer;
  }

  async function localMemory(isActive: boolean): Promise<Local> {
    const { hasLocalData } = await input.indexView();
    // Here 1 merely stands for "some": it makes `canBrowseLocally` true without counting.
    if (hasLocalData) return { hasLocalData, localDocumentCount: 1 };
    return { hasLocalData, localDocumentCount: isActive ? await input.countDocuments() : 0 };
  }

  return {
    async read(): Promise<MemorySurface> {
      const isActive = (await input.focusedProject()) !== null;
      // The look's name carries `isActive`, since its answer depends on it; under one name, a 0
      // found without a focus would be shared with an active project.
      const [hosted, local] = await Promise.all([
        hostedMemory(),
        input.looks.share(
          `documents of ${isActive ? "all" : "no"} projects`,
          () => localMemory(isActive),
          ({ localDocumentCount }) => (localDocumentCount > 0 ? LOCAL_MS.some : LOCAL_MS.none),
        ),
      ]);
      return memorySurface(isActive, hosted, local);
    },
    /** The user wants to know how things stand with the hosted service now. */
    askAgain() {
      // Local looks stay as they are, and a request under way is not cancelled.
      lastAsked = undefined;
    },
  };
}

function toHosted({ account, services, failure }: AccountServicesResult): Hosted {
  return { accountState: account.state, memory: services?.memory ?? null, failure };
}

export function memorySurface(active: boolean, hosted: Hosted, local: Local): MemorySurface {
  const memoryReason = reasonOf(active, hosted);
  return {
    active,
    memoryMode: "team",
    memorySource: "TeamCorvendex",
    memoryReason,
    serviceLabel: labelOf(memoryReason, hosted.memory),
    remoteOnline: memoryReason === "",
    canBrowseLocally: local.localDocumentCount > 0,
    ...local,
    teamAuthRequired: memoryReason === "not_signed_in",
    remoteDetail: detailOf(memoryReason, hosted),
  };
}

/**
 * The first match wins, so a missing focus hides an account problem, and that hides the state of
 * the service. An empty reason means online. Memory that is enabled but "degraded" ends as
 * "request_failed", while its label says "Degraded".
 */
function reasonOf(active: boolean, { accountState, memory }: Hosted): MemoryReason | "" {
  const signedIn = isSignedIn({ state: accountState });
  if (!active) return "project_unresolved";
  if (accountState === "signed-out" || accountState === "expired") return "not_signed_in";
  if (!memory) return signedIn ? "service_unreachable" : "team_unavailable";
  if (!memory.enabled || memory.state === "unavailable") return "team_unavailable";
  return memory.state === "ready" && signedIn ? "" : "request_failed";
}

function labelOf(
  reason: MemoryReason | "",
  memory: HostedServiceStatus | null,
): MemorySurface["serviceLabel"] {
  // The service's own state goes before the reason: a degraded service is labelled so even when no
  // project is focused.
  if (memory?.state === "degraded") return "Degraded";
  if (memory?.state === "unavailable") return "Error";
  return memory && reason === "" ? "Connected" : "Offline";
}

function detailOf(reason: MemoryReason | "", { memory, failure }: Hosted): string {
  if (reason === "" || reason === "not_signed_in") return "";
  if (!memory) return failure ? describeCorvendexFailure(failure) : "";
  // A reason given by the service is more exact than the general texts below, so it comes first.
  if (memory.reason) return describeMemoryReason(memory.reason, memory.backendStatus);
  if (!memory.enabled) return describeMemoryReason("disabled");
  if (memory.state === "degraded") {
    return "Corvendex reports that Vantor Memory is degraded or not provisioned for your organization yet.";
  }
  return memory.state === "unavailable"
    ? "Corvendex reports that Vantor Memory is unavailable right now."
    : "";
}
