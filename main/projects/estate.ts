/*
 * Takes one snapshot of the registered projects and returns it as JSON. A refresh starts the
 * questions about account and memory, meanwhile walks the folders one by one for identity and git
 * state, then joins both into rows and adds access and attention. Rejected answers from these
 * sources become column values, but a failing listRoots fails the refresh. The set of running
 * refreshes is the only state shared between calls; a cancel reaches them through it, and a
 * cancelled refresh still returns the rows it has gathered.
 */
import { createFolderProbe } from "../../base/folder-probe";
import type {
  EstateAccessState,
  EstateAttention,
  EstateMemoryState,
  EstateProjectEntry,
  EstateSnapshot,
} from "../../common/estate";
import type { GitStatusEntry } from "../../common/git-status";
import { folderNameOf, readProjectIdentity } from "./project-metadata";
import type { ProjectRoot } from "./project-roots";

interface HostedService {
  enabled: boolean;
  state: "ready" | "degraded" | "unavailable";
}

interface AccountServices {
  account: { state: string };
  services: { memory: HostedService; access: HostedService } | null;
}

/**
 * Null means that nothing was said. Only an explicit false counts against a project, so an answer
 * made of nulls ends as "N/A".
 */
interface AccessAnswer {
  authorized: boolean | null;
  configured: boolean | null;
  environments: { authorized: boolean; configured: boolean }[] | null;
}

interface GitState {
  available: boolean;
  repository?: boolean;
  ahead?: number;
  behind?: number;
  entries?: readonly GitStatusEntry[];
}

/** All but the first stay away until their subsystem has joined: their columns then say so. */
export interface EstateInput {
  listRoots(): Promise<readonly ProjectRoot[]>;
  services?(): Promise<AccountServices>;
  memorySettings?(): Promise<{ enabled: boolean }>;
  quorleStatus?(): Promise<{ state: QuorleState }>;
  accessEnvironments?(project: string): Promise<AccessAnswer>;
  gitStatus?(projectId: string): Promise<GitState>;
  cancelGit?(): void;
}

type QuorleState = "ready" | "unavailable" | "error";

const SIGNED_OUT: AccountServices = { account: { state: "signed-out" }, services: null };
/** Of one that has not answered yet. */
const UNKNOWN_ACCOUNT: AccountServices = { account: { state: "offline" }, services: null };
const NO_ANSWER: AccessAnswer = { authorized: null, configured: null, environments: null };

export type Estate = ReturnType<typeof createEstate>;

/** One look at every registered project. Nothing of it is kept. */
export function createEstate(input: EstateInput) {
  // Refreshes may overlap, so each has its own controller here and removes it when it ends, even
  // by an error.
  const running = new Set<AbortController>();

  async function refreshEstateJson(): Promise<string> {
    const refresh = new AbortController();
    running.add(refresh);
    try {
      return JSON.stringify(await observeAll(refresh.signal));
    } finally {
      running.delete(refresh);
    }
  }

  async function observeAll(canceled: AbortSignal): Promise<EstateSnapshot> {
    // Taken once before the first look, so all rows of a snapshot carry the same time.
    const lastObservedAt = new Date().toISOString();
    const roots = await input.listRoots();
    // The service may take its time, and the folders are here.
    const hosted = observeHosted(canceled);
    const folders: Awaited<ReturnType<typeof observeFolder>>[] = [];
    for (const root of roots) {
      // Checked between folders: the look under way still gets its row, and the projects after it
      // get none.
      if (canceled.aborted) break;
      folders.push(await observeFolder(root, canceled));
    }
    const { account, memory } = await hosted;
    const projects: EstateProjectEntry[] = [];
    for (const { id, path, identity, git } of folders) {
      const logicalProjectId = identity?.logicalProjectId ?? folderNameOf(path);
      // After a cancel no further access question is asked, but the folders already looked at keep
      // their rows.
      const access: EstateAccessState = canceled.aborted
        ? "N/A"
        : await unlessCanceled(observeAccess(account, logicalProjectId), canceled, "N/A");
      const attention = estateAttentionText(memory, access);
      projects.push({
        projectId: id,
        displayName: identity?.displayName ?? folderNameOf(path),
        repositoryRoots: [path],
        ...git,
        build: "Not checked",
        memory,
        access,
        accessUniform: access !== "Mixed",
        lastObservedAt,
        archetype: identity?.registry?.archetypeId ?? "",
        maintenance: identity?.registry?.maintenanceProfileId || "Not checked",
        maintenanceObservedAt: "",
        attention,
        attentionCount: attention === "-" ? 0 : 1,
        attentionDetail: "",
      });
    }
    // Read at the very end: a cancel during the access questions makes the snapshot incomplete
    // even if no row is absent.
    return { complete: !canceled.aborted, canceled: canceled.aborted, projects };
  }

  /** What is the same for every project. */
  async function observeHosted(canceled: AbortSignal) {
    // A rejected account call counts as signed out, a cancelled wait as offline. With memory
    // enabled, the first reads "Needs unlock" and the second "Unavailable".
    const [account, memorySettings, quorle] = await Promise.all([
      unlessCanceled(
        input.services?.().catch(() => SIGNED_OUT) ?? Promise.resolve(SIGNED_OUT),
        canceled,
        UNKNOWN_ACCOUNT,
      ),
      input.memorySettings?.().catch(() => undefined),
      input.quorleStatus?.().catch(() => undefined),
    ]);
    // Settings that failed to load count as switched off, whatever the account says.
    const memory: EstateMemoryState = memorySettings?.enabled
      ? resolveMemoryBaseline(account, quorle?.state ?? "unavailable")
      : "Not configured";
    return { account, memory };
  }

  async function observeFolder({ id, path }: ProjectRoot, canceled: AbortSignal) {
    const identity = await readIdentity(path).catch(() => undefined);
    return { id, path, identity, git: await observeGit(id, canceled) };
  }

  async function observeGit(projectId: string, canceled: AbortSignal) {
    const nothing = { gitAhead: 0, gitBehind: 0 };
    try {
      const status = await input.gitStatus?.(projectId);
      if (!status?.available || !status.repository)
        return { git: "Unavailable", ...nothing } as const;
      const { entries = [], ahead = 0, behind = 0 } = status;
      // An entry with none of these four flags leaves the project clean.
      const isDirty = entries.some(
        ({ staged, unstaged, untracked, conflict }) => staged || unstaged || untracked || conflict,
      );
      return { git: isDirty ? "dirty" : "clean", gitAhead: ahead, gitBehind: behind } as const;
    } catch {
      // A call that fails after a cancel tells nothing about the repository, so it must not pass
      // for an unavailable one.
      return { git: canceled.aborted ? "Unknown" : "Unavailable", ...nothing } as const;
    }
  }

  async function observeAccess(
    { account, services }: AccountServices,
    project: string,
  ): Promise<EstateAccessState> {
    // Asked before the sign-in: where the service is off or absent, signing in would change
    // nothing.
    if (!services?.access.enabled) return "N/A";
    if (services.access.state === "unavailable") return "Unavailable";
    if (account.state !== "authenticated") return "Access required";
    const answer = await input.accessEnvironments?.(project).catch(() => NO_ANSWER);
    return accessFromEnvironments(answer ?? NO_ANSWER);
  }

  return {
    refreshEstateJson,
    /** Stops the refreshes that run now; later ones are not affected. */
    requestEstateRefreshCancel(): void {
      // The signal ends the loop and the waits in this module, but gitStatus is never given it;
      // cancelGit is there for the git call under way.
      for (const refresh of running) refresh.abort();
      input.cancelGit?.();
    },
  };
}

/** The work itself goes on: nobody waits for it any longer. */
function unlessCanceled<T>(work: Promise<T>, canceled: AbortSignal, otherwise: T): Promise<T> {
  return new Promise((resolve, reject) => {
    work.then(resolve, reject);
    const giveUp = () => resolve(otherwise);
    canceled.addEventListener("abort", giveUp, { once: true });
    // A signal that was aborted earlier fires no event any more, so without this line the wait
    // would last as long as the work. The first settlement counts and later ones do nothing.
    if (canceled.aborted) giveUp();
  });
}

const readIdentity = createFolderProbe(readProjectIdentity);

/** One answer for all projects: it is about the account and this computer. */
function resolveMemoryBaseline(
  { account, services }: AccountServices,
  quorle: QuorleState,
): EstateMemoryState {
  // Has to come before the check for services: a signed-out account has none either and would read
  // "Unavailable".
  if (account.state === "signed-out" || account.state === "expired") return "Needs unlock";
  if (!services) return "Unavailable";
  const { enabled, state } = services.memory;
  if (!enabled) return "Not configured";
  if (state !== "ready") return state === "degraded" ? "Degraded" : "Unavailable";
  // The hosted memory is ready here, so the local engine decides.
  return ({ ready: "Connected", error: "Degraded", unavailable: "Local only" } as const)[quorle];
}

function accessFromEnvironments({
  environments,
  configured,
  authorized,
}: AccessAnswer): EstateAccessState {
  // Configuration goes first: false for both gives "Not configured". Undefined means no objection,
  // which the callers turn into "N/A" or "Ready".
  const stateOf = (one: Pick<AccessAnswer, "configured" | "authorized">) => {
    if (one.configured === false) return "Not configured";
    return one.authorized === false ? "Access required" : undefined;
  };
  if (!environments) return stateOf({ configured, authorized }) ?? "N/A";
  const states = new Set(environments.map((environment) => stateOf(environment) ?? "Ready"));
  // Two ready environments collapse into one state, "Ready"; an empty list leaves no state and
  // takes the default.
  const [state = "N/A"] = states;
  return states.size > 1 ? "Mixed" : state;
}

function estateAttentionText(
  memory: EstateMemoryState,
  access: EstateAccessState,
): EstateAttention {
  // A row has room for one text, so memory goes before access.
  if (memory === "Unavailable") return "Memory unavailable";
  if (access === "Unavailable") return "Access unavailable";
  return access === "Not configured" ? "Environment not configured" : "-";
}
