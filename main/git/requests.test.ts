import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { Answer, ChannelName, Payload } from "../../bridge/contract";
import type { DesktopWindow } from "../../desktop/desktop";
import { gitProject } from "../../test/git-project";
import { rememberPage } from "../core/app-sender";
import { answerRequest } from "../core/requests";
import { createToolSlots } from "../core/tool-slots";
import type { Services } from "../services";
import { registerGitRequests } from "./requests";
import { createGitServices } from "./services";

const PAGE = "https://vantor.internal/";
const id = "11111111-1111-4111-8111-111111111111";
const state = { project: undefined as ReturnType<typeof gitProject> | undefined };
/**
 * Not emptied between tests: the handlers follow a window only once, so a listener left in an
 * earlier test is the one that a later test has to call.
 */
const left = new Map<number, () => void>();
const windows = [1, 2].map((pageId) => ({
  pageId,
  onPageDestroyed: (listener: () => void) => void left.set(pageId, listener),
})) as unknown as DesktopWindow[];

const services = {
  toolSlots: createToolSlots(),
  projectRoots: { loadProjects: async () => state.project?.loadProjects() ?? [] },
  // With "ask", a change sent without an approval comes back with an approvalId instead of being
  // done.
  requireSecurity: () => ({
    decision: async () => "ask",
    policy: async () => ({ safeguard: { enabled: true } }),
  }),
} as unknown as Services;
Object.assign(
  services,
  createGitServices(services, () => services),
);
registerGitRequests(services);
rememberPage(PAGE);

function ask<C extends ChannelName>(channel: C, payload?: Payload<C>, pageId = 1) {
  const window = windows.find((each) => each.pageId === pageId);
  const sender = { pageId, mainFrame: true, url: PAGE, window };
  return answerRequest(channel, payload, sender) as Promise<Answer<C>>;
}

beforeEach(() => {
  state.project = gitProject(id);
  // There git finds a name to commit with.
  vi.stubEnv("HOME", state.project.home);
  // Committed as "a", then rewritten as "b", so that status and diff have one unstaged change to
  // show.
  state.project.commit({ "a.txt": "a" });
  state.project.write({ "a.txt": "b" });
});

test("a newer status ends the page's older one, and nothing else", async () => {
  const status = (pageId?: number) => ask("vantor:git:status", { projectId: id }, pageId);
  const older = status();
  const diff = ask("vantor:git:diff", { projectId: id, relativePath: "a.txt", staged: false });
  const elsewhere = status(2);
  const newer = status();
  await expect(older).rejects.toThrow("Cancelled");
  for (const answer of [newer, elsewhere]) {
    expect(await answer).toMatchObject({ entries: [{ path: "a.txt" }] });
  }
  expect(await diff).toMatchObject({ binary: false });

  // The expectation is attached before the cancel, so that the rejection never goes unhandled.
  const waiting = expect(status()).rejects.toThrow("Cancelled");
  await ask("vantor:git:cancel");
  await waiting;
  await expect(ask("vantor:git:cancel", {} as never)).rejects.toThrow("Rejected git request");
});

test("changes wait for each other, unless they are cancelled or their page is gone", async () => {
  const project = state.project as ReturnType<typeof gitProject>;
  project.git("add", "a.txt");
  project.write({ "b.txt": "b" });
  const begun = join(project.home, "begun");
  // The hook marks its start, then sleeps far longer than the test may take, so that only a cancel
  // ends the commit in time.
  const hook = `#!/bin/sh\ntouch '${begun}'\nsleep 60\n`;
  writeFileSync(join(project.root, ".git/hooks/pre-commit"), hook, { mode: 0o755 });

  const commit = (approvalId: string | null) =>
    ask("vantor:git:commit", { projectId: id, message: "Say it", approvalId });
  const stage = (approvalId: string | null) =>
    ask(
      "vantor:git:index-mutate",
      { projectId: id, operation: "stage", relativePath: "b.txt", approvalId },
      2,
    );
  // Both approvals are fetched before the commit hangs, since asking for one goes through the same
  // queue and would wait behind it.
  const approvals = [await commit(null), await stage(null)].map(
    ({ approvalId = "" }) => approvalId,
  );
  const hanging = commit(approvals[0] ?? "");
  // From here on the commit is known to hold the project's queue, so the stage after it has to
  // wait.
  await expect.poll(() => existsSync(begun)).toBe(true);
  const waiting = stage(approvals[1] ?? "");
  await ask("vantor:git:cancel", undefined, 2);
  expect(await waiting).toMatchObject({ message: "Git action was cancelled." });

  // The cancelled stage has not used up its approval, so the same id serves again. This one waits
  // until page 1 goes, which ends the hanging commit and frees the queue.
  const next = stage(approvals[1] ?? "");
  left.get(1)?.();
  expect(await hanging).toMatchObject({ message: "Git commit was cancelled." });
  expect(await next).toMatchObject({ message: "Staged change." });
});

test("a page that is gone leaves no approval behind", async () => {
  const request = { projectId: id, message: "Say it", approvalId: null };
  state.project?.git("add", "-A");
  const { approvalId = "" } = await ask("vantor:git:commit", request);
  // Page 1 asks again under the same number and with the same id, so only the clearing at its end
  // can explain the refusal.
  left.get(1)?.();
  expect(await ask("vantor:git:commit", { ...request, approvalId })).toMatchObject({
    message: "Git commit approval is invalid or expired.",
  });
});

// Each payload is refused by its parser, and the error has to contain the given text. 4097 letters
// are one over the limit, and " \n" is empty once trimmed.
test.each<[ChannelName, unknown, string]>([
  ["vantor:git:status", { projectId: id, path: "/" }, "Rejected git request"],
  ["vantor:git:status", { projectId: "7" }, "Unknown project"],
  ["vantor:git:diff", { projectId: id, relativePath: ".", staged: true }, "Rejected path"],
  [
    "vantor:git:index-mutate",
    { projectId: id, operation: "stage-all", relativePath: "a", approvalId: null },
    "Rejected git request",
  ],
  [
    "vantor:git:index-mutate",
    { projectId: id, operation: "stage", relativePath: "a/../b", approvalId: null },
    "Rejected path",
  ],
  [
    "vantor:git:stage-reviewed",
    { projectId: id, reviewId: id, relativePaths: [], approvalId: null },
    "Rejected git request",
  ],
  ["vantor:git:commit", { projectId: id, message: " \n", approvalId: null }, "Enter a commit"],
  [
    "vantor:git:commit",
    { projectId: id, message: "x".repeat(4097), approvalId: null },
    "The commit message is too long.",
  ],
])("%s refuses %j", async (channel, payload, refusal) => {
  await expect(ask(channel, payload as never)).rejects.toThrow(refusal);
});
