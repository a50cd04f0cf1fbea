/*
 * Moves changes between the working tree and the index, for one path or for all at once. A request
 * passes the change guard, which hands its context to mutateOne or mutateAll; both ask for
 * approval and jail paths to the repository. Staging sends files through inspection and reports
 * what is held back, while unstaging revokes authorizations instead. A bulk stage also puts its
 * flagged files into the review store that the reviewed staging methods share. Page state lives in
 * the guardian, the reviews and the authorizations, so clearing a page has to reach all three.
 */
import type { GitActionResult, GitIndexMutation, GitSkippedPath } from "../../common/git-actions";
import type { GitStatusEntry } from "../../common/git-status";
import { type HeldBack, inspectedPortions, stageableFiles } from "./file-inspection";
import {
  createChangeGuard,
  type GitCaller,
  type GitChangeInput,
  type GuardedChange,
  refuse,
  refuseWhenLocked,
} from "./guarded-change";
import { changeIndex, changeIndexInChunks, type IndexVerb, indexQuestion } from "./index-changes";
import { jailGitPath } from "./repository";
import { createReviewedStaging } from "./reviewed-staging";
import { createStagingReviews } from "./staging-reviews";
import { allChanges, oldPath, renamedFrom } from "./status-list";

export type GitStaging = ReturnType<typeof createGitStaging>;

/** Puts changes into the index and takes them out again, as the policy and the safeguard allow. */
export function createGitStaging(input: GitChangeInput) {
  const { authorizations, safeguardEnabled } = input;
  const reviews = createStagingReviews(input.now);
  const guardian = createChangeGuard(input, {
    cancelled: "Git action was cancelled.",
    approvalExpired: "Git action approval is invalid or expired.",
  });

  async function mutateOne(
    { repository, scope, requireApproval }: GuardedChange,
    verb: IndexVerb,
    relativePath: string,
  ): Promise<GitActionResult> {
    const path = await jailGitPath(repository.root, relativePath);
    // The key names the verb and the jailed path together, so staging and unstaging one file are
    // separate approvals. It comes before the inspection, the revocation and the index change.
    requireApproval(JSON.stringify([verb, path]), indexQuestion(verb, "this change", repository));
    let files = [path];
    if (verb === "stage") {
      const stageable = await stageableFiles(repository, path, await safeguardEnabled());
      if ("held" in stageable) return refuse("blocked", heldText(stageable.held));
      files = stageable.files;
    } else {
      // With the new path alone the deletion of the old one would stay, and be committed.
      const from = await renamedFrom(repository, path, true);
      if (from !== undefined) files.push(from);
      // Both names of a rename lose their authorization. This happens before git runs, so it is
      // gone even when the unstaging then fails.
      for (const each of files) authorizations.revoke(scope, each);
    }
    const { done, failed } = await changeIndex(repository, verb, files);
    // An empty done list counts as a failure too, so that a run without effect is not reported as
    // a change.
    if (done.length === 0 || failed.length > 0) {
      await refuseWhenLocked(repository);
      return { status: "failed", message: `Git ${verb} failed.` };
    }
    return { status: "changed", message: `${past(verb)} change.` };
  }

  async function mutateAll(
    { repository, scope, requireApproval }: GuardedChange,
    verb: IndexVerb,
  ): Promise<GitActionResult> {
    requireApproval(`${verb}-all`, indexQuestion(verb, "all changes", repository));
    const changes = await allChanges(repository);
    if (changes === "failed") return refuse("failed", `Git ${verb} failed.`);
    if (changes === "too-many") {
      const more = `Nothing was changed; ${verb} them in a terminal.`;
      return refuse("failed", `There are too many changes to ${verb} at once. ${more}`);
    }

    const paths: string[] = [];
    const held: HeldBack[] = [];
    for (const wanted of wantedPaths(changes, verb)) {
      // One path that fails the jail is held back with its reason and the rest go on, whereas in
      // mutateOne the rejection ends the action.
      const path = await jailGitPath(repository.root, wanted).catch(() => undefined);
      if (path === undefined) held.push({ path: wanted, reason: "unsafe-path" });
      else paths.push(path);
    }
    // Held paths count here as well: if every path was unsafe, the run goes on and reports them as
    // skipped.
    if (paths.length + held.length === 0) {
      const nothing = verb === "stage" ? "No changes to stage." : "No staged changes.";
      return { status: "changed", message: nothing };
    }

    if (verb === "unstage") authorizations.revokeAll(scope);
    // Both verbs feed the same loop. Unstaging needs no inspection, so all its paths form a single
    // portion.
    const portions =
      verb === "stage"
        ? inspectedPortions(repository, paths, await safeguardEnabled())
        : [{ free: paths, held: [] }];
    let done = 0;
    let looked = 0;
    let failed: string[] = [];
    for await (const portion of portions) {
      // Relies on portions following the order of paths, with held ones counted. With 10 paths in
      // portions of 4, a failure in the second leaves looked at 8, and slice(8) adds the last two
      // as failed.
      looked += portion.free.length + portion.held.length;
      held.push(...portion.held);
      const change = await changeIndexInChunks(repository, verb, portion.free);
      held.push(...change.leftOut.map((path) => ({ path, reason: "left-out" as const })));
      done += change.done.length;
      if (change.failed.length === 0) continue;
      // Whatever kept git from going on keeps it from the others too.
      failed = [...change.failed, ...paths.slice(looked)];
      break;
    }
    // Asked only when nothing was changed; after some progress the caller needs the counts of what
    // was done.
    if (done === 0 && failed.length > 0) await refuseWhenLocked(repository);
    // Copies path and reason alone, so that the flagged details of held files stay out of the
    // result.
    const skipped = [
      ...held.map(({ path, reason }) => ({ path, reason })),
      ...failed.map((path) => ({ path, reason: "git-failed" as const })),
    ];
    const flagged = held.flatMap((item) => item.flagged ?? []);
    const review = verb === "stage" ? reviews.put(scope, flagged) : undefined;
    // Unstaging has no review, and spreading undefined adds no key.
    return { ...bulkOutcome(verb, done, skipped), ...(review && { review }) };
  }

  return {
    mutate: (request: GitIndexMutation, caller: GitCaller) =>
      guardian.guard(request, caller, (change) => {
        const verb = request.operation.startsWith("stage") ? "stage" : "unstage";
        const { relativePath } = request;
        return relativePath === null
          ? mutateAll(change, verb)
          : mutateOne(change, verb, relativePath);
      }),
    ...createReviewedStaging(input, guardian, reviews),
    dismissApproval: guardian.discardApproval,
    clearPage(pageId: number) {
      guardian.clearPage(pageId);
      reviews.clearPage(pageId);
      authorizations.clearPage(pageId);
    },
  };
}

const past = (verb: IndexVerb) => (verb === "stage" ? "Staged" : "Unstaged");

function heldText({ path, reason }: GitSkippedPath) {
  if (reason === "too-large") {
    return `This file is too large for Secret Safeguard to look at: ${path}. Stage and commit it in a terminal.`;
  }
  const text = `This file requires Secret Safeguard review before staging: ${path}.`;
  return `${text} No secret value was displayed.`;
}

/** Each once. A rename is two changes: the new path and the old one. */
function wantedPaths(entries: readonly GitStatusEntry[], verb: IndexVerb): Set<string> {
  // Conflicts are left out for both verbs. A file that was staged and then edited again is wanted
  // by either.
  const isWanted = ({ staged, unstaged, untracked, conflict }: GitStatusEntry) =>
    !conflict && (verb === "stage" ? unstaged || untracked : staged);
  // The old path comes from the side the verb works on: a rename with xy "R." adds it when
  // unstaging, not when staging.
  const paths = entries
    .filter(isWanted)
    .flatMap((entry) => [entry.path, oldPath(entry, verb === "unstage")])
    .filter((path) => path !== null);
  return new Set(paths);
}

/**
 * With nothing done, a git failure outranks held paths. For example, 3 done and 1 skipped gives
 * "partial" with "Staged 3 changes. 1 change not staged."
 */
function bulkOutcome(verb: IndexVerb, done: number, skipped: GitSkippedPath[]): GitActionResult {
  const staged = past(verb);
  if (skipped.length === 0) return { status: "changed", message: `${staged} ${changes(done)}.` };
  const more = { done, skipped };
  const left = changes(skipped.length);
  const nothing = `Nothing was ${staged.toLowerCase()}.`;
  if (done > 0) {
    const message = `${staged} ${changes(done)}. ${left} not ${staged.toLowerCase()}.`;
    return { status: "partial", message, ...more };
  }
  if (skipped.some(({ reason }) => reason === "git-failed")) {
    return { status: "failed", message: `Git ${verb} failed. ${nothing}`, ...more };
  }
  return { status: "blocked", message: `${nothing} ${left} need review.`, ...more };
}

const changes = (count: number) => `${count} ${count === 1 ? "change" : "changes"}`;
