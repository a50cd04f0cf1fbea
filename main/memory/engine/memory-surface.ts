import {
  type AccountServicesResult,
  type AccountState,
  type CorvendexFailure,
  describeCorvendexFailure,
  describeMemoryReason,
  type HostedServiceStatus,
  isSignedIn,
} from "../../../common/account";
import type { MemoryIndexView } from "../../../common/memory-engine";
import type { MemoryReason, MemorySurface } from "../../../common/memory-surface";
import type { Account } from "../../account/account";
import { createLastKnown } from "./last-known";
import { createSharedLooks, type SharedLooks } from "./shared-looks";

interface MemorySurfaceInput {
  focusedProject(): Promise<unknown>;
  indexView(): Promise<Pick<MemoryIndexView, "hasLocalData">>;
  countDocuments(): Promise<number>;
  looks: SharedLooks;
  account(): Pick<Account, "status" | "services">;
  /** As it is stored here: nobody is asked. A change means another session. */
  accountName(): Promise<string | null>;
}

interface Hosted {
  accountState: AccountState;
  memory: HostedServiceStatus | null;
  failure?: CorvendexFailure | undefined;
}

/** Where it can be browsed without the hosted service. */
type Local = Pick<MemorySurface, "hasLocalData" | "localDocumentCount">;

/** Windows ask every few seconds. This is how often their questions reach the hosted service. */
const HOSTED_MS = 30_000;
/** Where there are documents, some will be left for a while. */
const LOCAL_MS = { some: 30_000, none: 2000 };

/** Until the first answer. Whoever can't be asked may well be signed in. */
const UNKNOWN: Hosted = { accountState: "offline", memory: null };

export type MemorySurfaces = ReturnType<typeof createMemorySurface>;

/** Tells how things stand with the memory of the focused project. */
export function createMemorySurface(input: MemorySurfaceInput) {
  const hostedLooks = createSharedLooks();
  let lastName: string | null | undefined;

  async function askHosted(): Promise<Hosted> {
    const account = input.account();
    try {
      return toHosted(await account.services());
    } catch {
      return { accountState: (await account.status()).state, memory: null };
    }
  }

  const hosted = createLastKnown(async () => {
    const name = await input.accountName();
    // Whoever signs in again needs a new answer: the last one was that the session has run out.
    if (name !== lastName) hostedLooks.forget();
    lastName = name;
    return hostedLooks.share("account", askHosted, () => HOSTED_MS);
  }, UNKNOWN);

  async function localMemory(isActive: boolean): Promise<Local> {
    const { hasLocalData } = await input.indexView();
    if (hasLocalData) return { hasLocalData, localDocumentCount: 1 };
    return { hasLocalData, localDocumentCount: isActive ? await input.countDocuments() : 0 };
  }

  return {
    async read(): Promise<MemorySurface> {
      const isActive = (await input.focusedProject()) !== null;
      const local = input.looks.share(
        `documents of ${isActive ? "all" : "no"} projects`,
        () => localMemory(isActive),
        ({ localDocumentCount }) => (localDocumentCount > 0 ? LOCAL_MS.some : LOCAL_MS.none),
      );
      return memorySurface(isActive, await hosted(), await local);
    },
    isSignedIn: async (): Promise<boolean> => isSignedIn({ state: (await hosted()).accountState }),
    /** The user wants to know now how things stand with the hosted service. */
    askAgain: hostedLooks.forget,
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
    isSignedOut: hosted.accountState === "signed-out",
    remoteDetail: detailOf(memoryReason, hosted),
  };
}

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
  if (memory?.state === "degraded") return "Degraded";
  if (memory?.state === "unavailable") return "Error";
  return memory && reason === "" ? "Connected" : "Offline";
}

function detailOf(reason: MemoryReason | "", { memory, failure }: Hosted): string {
  if (reason === "" || reason === "not_signed_in") return "";
  if (!memory) return failure ? describeCorvendexFailure(failure) : "";
  if (memory.reason) return describeMemoryReason(memory.reason, memory.backendStatus);
  if (!memory.enabled) return describeMemoryReason("disabled");
  if (memory.state === "degraded") {
    return "Corvendex reports that Vantor Memory is degraded or not provisioned for your organization yet.";
  }
  return memory.state === "unavailable"
    ? "Corvendex reports that Vantor Memory is unavailable right now."
    : "";
}
