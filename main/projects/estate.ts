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
const NO_ANSWER: AccessAnswer = { authorized: null, configured: null, environments: null };

export type Estate = ReturnType<typeof createEstate>;

/** One look at every registered project. Nothing of it is kept. */
export function createEstate(input: EstateInput) {
  const running = new Set<{ canceled: boolean }>();

  async function refreshEstateJson(): Promise<string> {
    const refresh = { canceled: false };
    running.add(refresh);
    try {
      return JSON.stringify(await observeAll(refresh));
    } finally {
      running.delete(refresh);
    }
  }

  async function observeAll(refresh: { canceled: boolean }): Promise<EstateSnapshot> {
    const lastObservedAt = new Date().toISOString();
    const roots = await input.listRoots();
    const [account, memorySettings, quorle] = await Promise.all([
      input.services?.().catch(() => SIGNED_OUT) ?? SIGNED_OUT,
      input.memorySettings?.().catch(() => undefined),
      input.quorleStatus?.().catch(() => undefined),
    ]);
    const memory = memorySettings?.enabled
      ? resolveMemoryBaseline(account, quorle?.state ?? "unavailable")
      : "Not configured";
    const projects: EstateProjectEntry[] = [];
    for (const root of roots) {
      if (refresh.canceled) return { complete: false, canceled: true, projects };
      projects.push(await observeProject(root));
    }
    return { complete: !refresh.canceled, canceled: refresh.canceled, projects };

    async function observeProject({ id, path }: ProjectRoot): Promise<EstateProjectEntry> {
      const identity = await readIdentity(path).catch(() => undefined);
      const logicalProjectId = identity?.logicalProjectId ?? folderNameOf(path);
      const git = await observeGit(id);
      const access = await observeAccess(account, logicalProjectId);
      const attention = estateAttentionText(memory, access);
      return {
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
      };
    }

    async function observeGit(projectId: string) {
      const nothing = { gitAhead: 0, gitBehind: 0 };
      try {
        const status = await input.gitStatus?.(projectId);
        if (!status?.available || !status.repository)
          return { git: "Unavailable", ...nothing } as const;
        const { entries = [], ahead = 0, behind = 0 } = status;
        const isDirty = entries.some(
          ({ staged, unstaged, untracked, conflict }) =>
            staged || unstaged || untracked || conflict,
        );
        return { git: isDirty ? "dirty" : "clean", gitAhead: ahead, gitBehind: behind } as const;
      } catch {
        return { git: refresh.canceled ? "Unknown" : "Unavailable", ...nothing } as const;
      }
    }
  }

  async function observeAccess(
    { account, services }: AccountServices,
    project: string,
  ): Promise<EstateAccessState> {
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
      for (const refresh of running) refresh.canceled = true;
      input.cancelGit?.();
    },
  };
}

const readIdentity = createFolderProbe(readProjectIdentity);

/** The same for every project: it is about the account and this computer. */
function resolveMemoryBaseline(
  { account, services }: AccountServices,
  quorle: QuorleState,
): EstateMemoryState {
  if (account.state === "signed-out" || account.state === "expired") return "Needs unlock";
  if (!services) return "Unavailable";
  const { enabled, state } = services.memory;
  if (!enabled) return "Not configured";
  if (state !== "ready") return state === "degraded" ? "Degraded" : "Unavailable";
  return ({ ready: "Connected", error: "Degraded", unavailable: "Local only" } as const)[quorle];
}

function accessFromEnvironments({
  environments,
  configured,
  authorized,
}: AccessAnswer): EstateAccessState {
  const stateOf = (one: Pick<AccessAnswer, "configured" | "authorized">) => {
    if (one.configured === false) return "Not configured";
    return one.authorized === false ? "Access required" : undefined;
  };
  if (!environments) return stateOf({ configured, authorized }) ?? "N/A";
  const states = new Set(environments.map((environment) => stateOf(environment) ?? "Ready"));
  const [state = "N/A"] = states;
  return states.size > 1 ? "Mixed" : state;
}

function estateAttentionText(
  memory: EstateMemoryState,
  access: EstateAccessState,
): EstateAttention {
  if (memory === "Unavailable") return "Memory unavailable";
  if (access === "Unavailable") return "Access unavailable";
  return access === "Not configured" ? "Environment not configured" : "-";
}
