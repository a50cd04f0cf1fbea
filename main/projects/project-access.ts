import { rm } from "node:fs/promises";
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { isPlainObject } from "../../common/checks";
import type {
  ProjectAccessChoice,
  ProjectAccessPrompt,
  ProjectAccessStatus,
  ProjectCapability,
} from "../../common/project-access";
import type { PolicyDecision } from "../../common/settings";

/** One turn of a conversation that wants to work in a project. */
export interface ProjectAccessRequest {
  conversationId: string;
  turnId: number;
  projectId: string;
  projectName: string;
  projectPath: string;
  providerId: string;
  mode: string;
}

export interface ProjectAccessTarget {
  id: string;
  name: string;
  path: string;
}

interface ProjectAccessInput {
  userDataRoot: string;
  policy(capability: ProjectCapability): PolicyDecision | Promise<PolicyDecision>;
  prompt(prompt: ProjectAccessPrompt): Promise<ProjectAccessChoice>;
  /** Withdraws a prompt, whose answer is then "deny". */
  cancelPrompt(requestId: string): void;
  onRevoke(projectId: string, capability?: ProjectCapability): void | Promise<void>;
  requestId(): string;
}

/** What the user always allows. It counts only while the project lies where it lay then. */
interface ProjectAccessGrant {
  projectId: string;
  projectPath: string;
  read: boolean;
  write: boolean;
}

/** What one turn holds or waits for. */
interface TurnAccess {
  conversationId: string;
  turnId: number;
  projectId: string;
  capability: ProjectCapability;
}

interface PendingPrompt extends TurnAccess {
  requestId: string;
  outcome: Promise<boolean>;
}

/** A full disk may have room by then. */
const SAVE_AGAIN_MS = 10_000;

export type ProjectAccessBroker = ReturnType<typeof createProjectAccessBroker>;

/** Decides whether an agent's turn may read or write a project, and asks the user where needed. */
export function createProjectAccessBroker(input: ProjectAccessInput) {
  const path = join(input.userDataRoot, "project_access.json");
  const store = createJsonStore<ProjectAccessGrant[]>({
    path,
    parse: parseGrants,
    empty: () => [],
    serialize: (grants) => ({ version: 1, grants }),
    indent: 2,
    ownerOnly: true,
    broken: "never",
  });
  let loading: Promise<Map<string, ProjectAccessGrant>> | undefined;
  /** As the file has them. After a save that failed it may still allow what no longer counts. */
  let written: readonly ProjectAccessGrant[] = [];
  /** Set as long as the file lacks what counts. */
  let nextSave: NodeJS.Timeout | undefined;
  const allowedOnce = new Map<string, TurnAccess>();
  const pending = new Map<string, PendingPrompt>();
  /** Turns that are over. Their ids need not count up: each caller has its own way to number them. */
  const finished = new Set<string>();
  /** Counts up with every revoke: an answer to an earlier prompt no longer counts. */
  const revokes = new Map<string, number>();

  /** Held in memory from the first look on, so that a revoke counts even when it can't be saved. */
  async function grantsById() {
    loading ??= store.load().then((grants) => {
      written = grants;
      return new Map(grants.map((grant) => [grant.projectId, grant]));
    });
    try {
      return await loading;
    } catch (error) {
      // Taken for none, the next save would forget them all.
      loading = undefined;
      throw error;
    }
  }

  /** Changes what counts at once, and then saves it. */
  async function setGrant(
    grants: Map<string, ProjectAccessGrant>,
    projectId: string,
    grant: ProjectAccessGrant | undefined,
  ) {
    if (grant && (grant.read || grant.write)) grants.set(projectId, grant);
    else grants.delete(projectId);
    await save();
  }

  async function save() {
    const grants = await grantsById();
    try {
      written = await store.update(() => [...grants.values()]);
      clearTimeout(nextSave);
      nextSave = undefined;
    } catch (error) {
      clearTimeout(nextSave);
      nextSave = setTimeout(() => save().catch(() => undefined), SAVE_AGAIN_MS).unref();
      throw error;
    }
  }

  async function isAlwaysAllowed(projectId: string, path: string, capability: ProjectCapability) {
    const grants = await grantsById().catch(() => undefined);
    const grant = grants?.get(projectId);
    return grant?.projectPath === path && grant[capability];
  }

  async function isAllowed(
    request: ProjectAccessRequest,
    capability: ProjectCapability,
    decision: PolicyDecision,
  ) {
    const { projectId, projectPath } = request;
    if (decision === "allow" && (await isAlwaysAllowed(projectId, projectPath, capability))) {
      return true;
    }
    return allowedOnce.has(turnKey(request, capability));
  }

  async function isAuthorized(request: ProjectAccessRequest, capability: ProjectCapability) {
    const decision = await input.policy(capability);
    return decision !== "block" && (await isAllowed(request, capability, decision));
  }

  async function authorize(
    request: ProjectAccessRequest,
    capability: ProjectCapability,
  ): Promise<boolean> {
    const decision = await input.policy(capability);
    if (decision === "block") return false;
    if (await isAllowed(request, capability, decision)) return true;
    const key = turnKey(request, capability);
    const open = pending.get(key);
    if (open) return open.outcome;

    const { conversationId, turnId, projectId } = request;
    if (finished.has(nameOfTurn(conversationId, turnId))) return false;
    const access = { conversationId, turnId, projectId, capability };
    const requestId = input.requestId();
    const outcome = ask(request, access, requestId, decision === "allow")
      .catch(() => false)
      .finally(() => pending.delete(key));
    pending.set(key, { ...access, requestId, outcome });
    return outcome;
  }

  async function ask(
    request: ProjectAccessRequest,
    access: TurnAccess,
    requestId: string,
    allowAlways: boolean,
  ): Promise<boolean> {
    const { projectId, projectName, projectPath, providerId, mode } = request;
    const { capability } = access;
    const revokesBefore = revokes.get(projectId);
    const choice = await input.prompt({
      requestId,
      projectId,
      projectName,
      projectPath,
      capability,
      providerId,
      mode,
      allowAlways,
    });
    const isRevoked = () => revokes.get(projectId) !== revokesBefore;
    if (choice === "deny" || isRevoked()) return false;
    if (choice === "always-allow" && allowAlways) {
      const grants = await grantsById();
      if (isRevoked()) return false;
      const known = grants.get(projectId);
      const none = { projectId, projectPath, read: false, write: false };
      const grant = known?.projectPath === projectPath ? known : none;
      // It counts all the same when the disk is full, and is saved later.
      await setGrant(grants, projectId, { ...grant, [capability]: true }).catch(() => undefined);
      // Saving takes a moment, too.
      return !isRevoked();
    }
    allowedOnce.set(turnKey(request, capability), access);
    return true;
  }

  /** Takes back what turns hold and wait for. */
  function drop(matches: (access: TurnAccess) => boolean) {
    for (const [key, access] of allowedOnce) if (matches(access)) allowedOnce.delete(key);
    for (const prompt of pending.values())
      if (matches(prompt)) input.cancelPrompt(prompt.requestId);
  }

  async function revoke(projectId: string, capability?: ProjectCapability): Promise<void> {
    revokes.set(projectId, (revokes.get(projectId) ?? 0) + 1);
    drop(
      (access) =>
        access.projectId === projectId && (!capability || access.capability === capability),
    );
    // The running turns stop all the same: they must not go on because the store can't be written.
    await Promise.all([takeBack(projectId, capability), input.onRevoke(projectId, capability)]);
  }

  async function takeBack(projectId: string, capability?: ProjectCapability) {
    const grants = await grantsById();
    const known = grants.get(projectId);
    const lastWritten = () => written.find((grant) => grant.projectId === projectId);
    if (!known && !lastWritten()) return;
    const rest = known && capability && { ...known, [capability]: false };
    try {
      await setGrant(grants, projectId, rest);
    } catch (error) {
      const last = lastWritten();
      // It has never been saved.
      if (!last || (capability && !last[capability])) return;
      // Without the file the user is asked again. A full disk lets go of it, and has room for the next.
      await rm(path, { force: true }).catch(() => {
        throw error;
      });
      written = [];
      await save().catch(() => undefined);
    }
  }

  async function status({ id, name, path }: ProjectAccessTarget): Promise<ProjectAccessStatus> {
    const of = async (capability: ProjectCapability) => {
      if (await isAlwaysAllowed(id, path, capability)) return "always-allow";
      const last = written.find(({ projectId }) => projectId === id);
      const isStillWritten = last?.projectPath === path && last[capability];
      return isStillWritten ? "revoke-unsaved" : "not-allowed";
    };
    return {
      projectId: id,
      projectName: name,
      projectPath: path,
      read: await of("read"),
      write: await of("write"),
    };
  }

  return {
    authorize,
    /** Whether the turn has access by now. Never asks the user. */
    isAuthorized,
    finishTurn(conversationId: string, turnId: number): void {
      finished.add(nameOfTurn(conversationId, turnId));
      drop((access) => access.conversationId === conversationId && access.turnId === turnId);
    },
    status,
    revoke,
    /** Tries once more to save what could not be saved before. */
    flush: async () => nextSave && save(),
  };
}

function nameOfTurn(conversationId: string, turnId: number) {
  return `${conversationId}\n${turnId}`;
}

function turnKey(
  { conversationId, turnId, projectId }: ProjectAccessRequest,
  capability: ProjectCapability,
) {
  return [nameOfTurn(conversationId, turnId), projectId, capability].join("\n");
}

function parseGrants(value: unknown): ProjectAccessGrant[] {
  if (!isPlainObject(value) || value.version !== 1 || !Array.isArray(value.grants)) {
    throw new Error("Invalid project access store");
  }
  return value.grants.map(parseGrant);
}

function parseGrant(value: unknown): ProjectAccessGrant {
  if (isPlainObject(value)) {
    const { projectId, projectPath, read, write } = value;
    const isText = typeof projectId === "string" && typeof projectPath === "string";
    if (isText && typeof read === "boolean" && typeof write === "boolean") {
      return { projectId, projectPath, read, write };
    }
  }
  throw new Error("Invalid project access grant");
}
