/*
 * Lets a change to a repository run only after the policy, the project and the repository have
 * been checked, and turns refusals into answers. When approval is needed, the first request is
 * refused with an approval id; the second brings that id back and must ask for the same thing. The
 * change itself calls requireApproval and has to do so before it alters anything. Refusals travel
 * as exceptions up to the guard, while other errors pass through unless the request was cancelled.
 */
import { existsSync } from "node:fs";
import { join, relative } from "node:path";
import type { GitActionResult } from "../../common/git-actions";
import type { PolicyDecision } from "../../common/settings";
import type { ProjectRoot } from "../projects/project-roots";
import { isInside } from "../projects/root-jail";
import { createPageRecords } from "./page-records";
import { openRepository, projectFolder, type Repository } from "./repository";
import type { AuthorizationScope, StagedAuthorizations } from "./staged-authorizations";

/**
 * Five minutes, measured by the clock that the caller may replace.
 */
const APPROVAL_LIFETIME_MS = 5 * 60 * 1000;
const SHOWN_CHANGED =
  "The branch or the staged content changed since you were asked. Check them, then commit again.";

export interface GitChangeInput {
  loadProjects(): Promise<readonly ProjectRoot[]>;
  /** Staging counts as a part of committing: both ask for "git.commit". */
  decision(): Promise<PolicyDecision>;
  safeguardEnabled(): Promise<boolean>;
  authorizations: StagedAuthorizations;
  env?: NodeJS.ProcessEnv;
  now?(): number;
}

/** Who asks, and how the request can be cancelled. */
export interface GitCaller {
  pageId: number;
  signal: AbortSignal;
}

interface GuardedRequest {
  projectId: string;
  /**
   * Null on the first request, later the id that came with the question.
   */
  approvalId: string | null;
}

export interface GuardedChange {
  repository: Repository;
  scope: AuthorizationScope;
  /**
   * Goes on when the policy allows it, or when the user has approved exactly this, while the same
   * was `shown`.
   */
  requireApproval(what: string, question: string, shown?: string): void;
}

/** Ends a request with an answer in place of an error. */
class Refusal extends Error {
  constructor(readonly answer: GitActionResult) {
    super(answer.message);
  }
}

/**
 * Never returns, so code after a call can rely on the case being ruled out.
 */
export function refuse(
  status: "blocked" | "failed" | "approval-required",
  message: string,
  more: Partial<GitActionResult> = {},
): never {
  throw new Refusal({ status, message, ...more });
}

/** Git leaves its lock behind when it is ended hard, and then refuses all that follows. */
export async function refuseWhenLocked(
  { root, gitFolder }: Repository,
  more?: Partial<GitActionResult>,
): Promise<void> {
  const lock = join(gitFolder, "index.lock");
  if (!existsSync(lock)) return;
  // The git folder may lie outside the project, and then the full path is shown.
  const name = isInside(root, lock) ? relative(root, lock) : lock;
  const text = `Git is locked by ${name}: another Git command is running, or one was ended early.`;
  refuse("failed", `${text} If none is running, delete that file and try again.`, more);
}

/** The road of every change to a repository: the policy, the repository itself, the approval. */
export function createChangeGuard(
  input: GitChangeInput,
  texts: { cancelled: string; approvalExpired: string },
) {
  const { loadProjects, env = process.env, now } = input;
  // Kept for the life of the guard, so that a later request finds what an earlier one asked.
  const approvals = createPageRecords<{ asked: string; shown: string }>(APPROVAL_LIFETIME_MS, now);

  async function guard(
    { projectId, approvalId }: GuardedRequest,
    { pageId, signal }: GitCaller,
    change: (guarded: GuardedChange) => Promise<GitActionResult>,
  ): Promise<GitActionResult> {
    const owner = { pageId, projectId };
    try {
      // Comes first, so a blocked request neither loads projects nor starts git.
      const decision = await input.decision();
      if (decision === "block") refuse("blocked", "Global Policy blocks git.commit.");
      const root = await projectFolder(await loadProjects(), projectId);
      const repository = await openRepository(root, { env, signal });
      if (repository === "no-git") return refuse("failed", "Git is unavailable.");
      if (repository === "no-repository") {
        return refuse("failed", "This folder is not a Git repository.");
      }
      // Awaited here, as otherwise a refusal from within the change would get past the catch
      // below.
      return await change({
        repository,
        scope: { ...owner, root },
        requireApproval(what, question, shown = "") {
          if (decision === "allow") return approvals.discard(approvalId, pageId);
          // As JSON the two texts keep their border: "a", "bc" and "ab", "c" don't become equal.
          const asked = JSON.stringify([what, question]);
          if (approvalId === null) {
            const id = approvals.put(owner, { asked, shown });
            refuse("approval-required", question, { approvalId: id });
          }
          const approved = approvals.use(approvalId, owner);
          // An id that finds no record leaves this undefined, which is refused like another
          // question.
          if (approved?.asked !== asked) refuse("blocked", texts.approvalExpired);
          // The question may be the same while the content behind it is not, so both must match.
          if (approved.shown !== shown) refuse("blocked", SHOWN_CHANGED);
        },
      });
    } catch (error) {
      // Asked first, since cancelling can surface as any kind of error.
      if (signal.aborted) return { status: "failed", message: texts.cancelled };
      if (!(error instanceof Refusal)) throw error;
      // A refused request uses up the approval it came with. One that was just created stays,
      // because its request brought null.
      approvals.discard(approvalId, pageId);
      return error.answer;
    }
  }

  return { guard, discardApproval: approvals.discard, clearPage: approvals.clearPage };
}

export type ChangeGuard = ReturnType<typeof createChangeGuard>;
