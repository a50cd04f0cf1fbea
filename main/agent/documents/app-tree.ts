import { lstat, readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { HOST_PATH_STYLE, lexicalInside } from "../../../base/path-containment";
import { atPinnedPath, inPinnedFolder } from "../../../base/pinned-folder";
import { createSerialQueue } from "../../../base/serial-queue";
import { isOneOf } from "../../../common/checks";
import { PLAN_STATUSES, type PlanStatus } from "../../../common/plans";
import { classifyMaterial } from "../../../common/secrets/protected-material";
import type { ProjectRoots } from "../../projects/project-roots";
import type { Conversation } from "../chats/conversation";
import {
  addFile,
  listMarkdown,
  makeFolder,
  readDocument,
  removeDocument,
  writeDocument,
} from "./app-tree-files";
import { type ReconcileOptions, reconcileVantorRoot } from "./app-tree-reconciler";
import {
  applyPlanStatusYaml,
  finalAssistantMarkdown,
  looksLikePlanDocument,
  normalizePlanMarkdown,
  planFilenameFromMarkdown,
  planMarkdownProblem,
  planProject,
} from "./plan-document";
import { normalizeStoredPlanPath, planDisplayName, planRelativeDirectory } from "./plan-paths";
import { projectSlug, vantorRootFor } from "./vantor-folder";

export const PLAN_BYTE_LIMIT = 512 * 1024;

/** An agent can read each of them, and has other things to do. */
const MAX_NAMED_PLANS = 20;

export type PlanSaveResult =
  | { ok: true; relativePath: string }
  | {
      ok: false;
      reason:
        | "no_project"
        | "empty"
        | "invalid"
        | "not_a_plan"
        | "too_large"
        | "safeguard"
        | "write_failed";
    };

export type AppTree = ReturnType<typeof createAppTree>;

/**
 * The folder tree of plans, handoffs and blueprints. Plans are saved, moved and put in order one at a
 * time: two turns that end together could take one name, and a plan that has just moved could come
 * back to life.
 */
export function createAppTree(
  userDataRoot: string,
  projects: Pick<ProjectRoots, "resolveProjectPath">,
) {
  const root = vantorRootFor(userDataRoot);
  const inTurn = createSerialQueue();

  function planAbsolutePath(relativePath: string): string {
    const path = normalizeStoredPlanPath(relativePath);
    if (!/^plans\/.*\.md$/is.test(path)) throw new Error("Not a Vantor plan path.");
    return lexicalInside(root, path, HOST_PATH_STYLE);
  }

  const readPlanArtifact = async (relativePath: string): Promise<string> =>
    readDocument(planAbsolutePath(relativePath));

  /** Writes the plan under its name, or under a free one, and answers its path. */
  async function addPlan(status: PlanStatus, name: string, text: string): Promise<string> {
    const folder = join(root, planRelativeDirectory(status));
    await makeFolder(folder);
    return inPinnedFolder(folder, async (pinned) => {
      const taken = new Set((await readdir(pinned)).map((each) => each.toLowerCase()));
      const free = uniquePlanFilename(name, (each) => taken.has(each.toLowerCase()));
      await addFile(join(pinned, free), text);
      return `${planRelativeDirectory(status)}/${free}`;
    });
  }

  async function saveConversationPlan(
    { projectId, turns }: Conversation,
    safeguardPatterns: readonly string[],
    submittedPlan?: string,
  ): Promise<PlanSaveResult> {
    const refused = (reason: Exclude<PlanSaveResult, { ok: true }>["reason"]) =>
      ({ ok: false, reason }) as const;
    if (!projectId?.trim()) return refused("no_project");
    const answer = (submittedPlan ?? finalAssistantMarkdown(turns)).trim();
    if (answer === "") return refused("empty");
    if (planMarkdownProblem(answer) !== null) return refused("invalid");
    if (submittedPlan === undefined && !looksLikePlanDocument(answer)) return refused("not_a_plan");
    const projectPath = await projects
      .resolveProjectPath({ rootId: projectId, relativePath: "" })
      .catch(() => undefined);
    if (projectPath === undefined) return refused("no_project");

    const plan = normalizePlanMarkdown(answer, projectSlug(projectPath), "draft");
    if (Buffer.byteLength(plan) > PLAN_BYTE_LIMIT) return refused("too_large");
    const name = planFilenameFromMarkdown(plan, Math.floor(Date.now() / 1000));
    const path = join(root, planRelativeDirectory("draft"), name);
    if (classifyMaterial(path, plan, safeguardPatterns).protected) return refused("safeguard");
    return { ok: true, relativePath: await inTurn(() => addPlan("draft", name, plan)) };
  }

  /** Moves the plan and answers its new path. It is never lost: at worst it is there twice. */
  async function setPlanStatus(relativePath: string, status: PlanStatus): Promise<string> {
    if (!isOneOf(status, PLAN_STATUSES)) throw new Error("Invalid plan status.");
    const source = planAbsolutePath(relativePath);
    const text = applyPlanStatusYaml(await readDocument(source), status);
    const name = planDisplayName(normalizeStoredPlanPath(relativePath));
    const path = `${planRelativeDirectory(status)}/${name}`;
    if (planAbsolutePath(path) === source) {
      await writeDocument(source, text);
      return path;
    }
    const moved = await addPlan(status, name, text);
    await removeDocument(source);
    return moved;
  }

  /** The project's plans that are carried out or wait for it, named from the tree's folder on. */
  async function activePlans(projectPath: string): Promise<string[]> {
    const slug = projectSlug(projectPath);
    const found: string[] = [];
    for (const status of ["in_progress", "in_queue"] as const) {
      const folder = planRelativeDirectory(status);
      for (const file of await listMarkdown(join(root, folder))) {
        const name = basename(file);
        // Any file may have come here: a line end in its name would begin a line of the prompt.
        if (found.length === MAX_NAMED_PLANS || /\p{C}/u.test(name)) continue;
        const text = await readDocument(file).catch(() => "");
        if (planProject(text) === slug) found.push(`${folder}/${name}`);
      }
    }
    return found;
  }

  return {
    root,
    activePlans,
    saveConversationPlan,
    setPlanStatus: (relativePath: string, status: PlanStatus) =>
      inTurn(() => setPlanStatus(relativePath, status)),
    planAbsolutePath,
    readPlanArtifact,
    async planArtifactExists(relativePath: string): Promise<boolean> {
      try {
        return (await atPinnedPath(planAbsolutePath(relativePath), lstat)).isFile();
      } catch {
        return false;
      }
    },
    reconcile: (options?: ReconcileOptions) => inTurn(() => reconcileVantorRoot(root, options)),
  };
}

/** The name itself when it is free, else with a number before its ending. */
function uniquePlanFilename(name: string, isTaken: (name: string) => boolean): string {
  if (!isTaken(name)) return name;
  const dot = name.lastIndexOf(".");
  const [stem, ending] = dot < 0 ? [name, ""] : [name.slice(0, dot), name.slice(dot)];
  for (let number = 1; number < 10_000; number += 1) {
    const candidate = `${stem}-${number}${ending}`;
    if (!isTaken(candidate)) return candidate;
  }
  return `${stem}-${Date.now()}${ending}`;
}
