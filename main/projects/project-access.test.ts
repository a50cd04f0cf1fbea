import {
  mkdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ProjectAccessChoice, ProjectAccessPrompt } from "../../common/project-access";
import type { PolicyDecision } from "../../common/settings";
import { temporaryFolder } from "../../test/temporary-folder";
import { createProjectAccessBroker, type ProjectAccessRequest } from "./project-access";

/**
 * The base that tests vary by spreading. A permission for one turn is keyed by conversation, turn,
 * project and capability, so a changed `projectPath` alone leaves that key as it is.
 */
const request: ProjectAccessRequest = {
  conversationId: "c",
  turnId: 1,
  projectId: "p",
  projectName: "Shop",
  projectPath: "/shop",
  providerId: "claude",
  mode: "execute",
};
const nextTurn = { ...request, turnId: 2 };
const project = { id: "p", name: "Shop", path: "/shop" };

/** A broker whose prompts wait in `prompts` until `answer` is called. */
function setUp(userDataRoot = temporaryFolder()) {
  const prompts: ProjectAccessPrompt[] = [];
  const settle = new Map<string, (choice: ProjectAccessChoice) => void>();
  const revoked: unknown[] = [];
  // Kept in an object that the broker's `policy` reads at each call, so that a test can change the
  // policy midway.
  const state = { policy: "allow" as PolicyDecision };
  const broker = createProjectAccessBroker({
    userDataRoot,
    policy: () => state.policy,
    prompt: (prompt) => {
      prompts.push(prompt);
      return new Promise((resolve) => settle.set(prompt.requestId, resolve));
    },
    // Settles the waiting promise as a refusal. For a prompt that was answered before, this
    // changes nothing, as a promise settles once.
    cancelPrompt: (id) => settle.get(id)?.("deny"),
    onRevoke: (...what) => void revoked.push(what),
    // The broker takes the id before it shows the prompt, so the id is the prompt's index in
    // `prompts`: the first is `r0`.
    requestId: () => `r${prompts.length}`,
  });
  /** Asks, and answers the prompt if one appears. */
  async function ask(
    choice: ProjectAccessChoice,
    turn = request,
    capability: "read" | "write" = "read",
  ) {
    const shown = prompts.length;
    const outcome = broker.authorize(turn, capability);
    // Waits for whichever comes first: a decision without a prompt, or a prompt. Awaiting the
    // outcome alone would hang, since a prompt is answered on the next line.
    await Promise.race([outcome, expect.poll(() => prompts.length).toBeGreaterThan(shown)]);
    // Without a new prompt there is no such entry, and `choice` goes unused. That is why some
    // tests pass "deny" and still expect access.
    settle.get(`r${shown}`)?.(choice);
    return { allowed: await outcome, prompted: prompts.length > shown };
  }
  return {
    ...broker,
    ask,
    prompts,
    settle,
    revoked,
    state,
    file: join(userDataRoot, "project_access.json"),
  };
}

test("asks once, or never again when the user always allows it", async () => {
  const { ask, finishTurn, isAuthorized, file } = setUp();
  expect(await ask("allow-once")).toEqual({ allowed: true, prompted: true });
  expect(await ask("deny")).toEqual({ allowed: true, prompted: false });
  expect(await isAuthorized(request, "write")).toBe(false);
  finishTurn("c", 1);
  expect(await isAuthorized(request, "read")).toBe(false);

  // A new turn is needed here: turn 1 is finished, and the broker would refuse it without a
  // prompt.
  expect(await ask("always-allow", nextTurn, "write")).toEqual({ allowed: true, prompted: true });
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({
    version: 1,
    grants: [{ projectId: "p", projectPath: "/shop", read: false, write: true }],
  });
  // The mask drops the bits for the file's type and leaves the permissions: read and write for the
  // owner, nothing for others.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const restarted = setUp(join(file, ".."));
  expect(await restarted.isAuthorized(request, "write")).toBe(true);
  expect(await restarted.status(project)).toMatchObject({
    read: "not-allowed",
    write: "always-allow",
  });
});

test("lets the policy have the last word", async () => {
  const { ask, state, prompts, isAuthorized } = setUp();
  await ask("always-allow");
  state.policy = "ask";
  // Under "ask" the saved grant doesn't count and the prompt offers no lasting choice, so
  // "always-allow" is taken as a permission for turn 2. Turn 3 therefore has to ask again.
  expect(await ask("always-allow", nextTurn)).toEqual({ allowed: true, prompted: true });
  expect(prompts.map(({ allowAlways }) => allowAlways)).toEqual([true, false]);
  expect(await ask("deny", { ...request, turnId: 3 })).toEqual({ allowed: false, prompted: true });
  state.policy = "block";
  // Turn 2 still holds its permission from above, and "block" overrules that as well.
  expect(await ask("always-allow", nextTurn)).toEqual({ allowed: false, prompted: false });
  expect(await isAuthorized(nextTurn, "read")).toBe(false);
});

test("forgets what was allowed for another place of the same project", async () => {
  const { ask, status } = setUp();
  await ask("always-allow", request, "write");
  const moved = { ...nextTurn, projectPath: "/moved" };
  // A project has one grant, bound to one path. Allowing read at the new path replaces the write
  // grant of the old one, so neither place keeps write.
  expect(await ask("always-allow", moved)).toEqual({ allowed: true, prompted: true });
  const there = { ...project, path: "/moved" };
  expect(await status(there)).toMatchObject({ read: "always-allow", write: "not-allowed" });
  expect(await status(project)).toMatchObject({ read: "not-allowed", write: "not-allowed" });
});

test("shows one prompt to everybody who asks the same", async () => {
  const { authorize, prompts, settle } = setUp();
  // Both calls get past the policy before a prompt is answered. The second finds the first one's
  // pending entry and waits for the same outcome.
  const outcomes = Promise.all([authorize(request, "read"), authorize(request, "read")]);
  await expect.poll(() => prompts.length).toBe(1);
  settle.get("r0")?.("allow-once");
  expect(await outcomes).toEqual([true, true]);
  expect(prompts).toHaveLength(1);
});

test("asks nothing for a turn that ended while the policy was read, but for every other", async () => {
  const { ask, authorize, finishTurn, prompts } = setUp();
  const outcome = authorize(nextTurn, "read");
  // Runs while `authorize` still awaits the policy, so there is no prompt to cancel yet. The
  // broker has to remember that the turn is over.
  finishTurn("c", 2);
  expect(await outcome).toBe(false);
  expect(prompts).toEqual([]);
  // Turn 1 comes after turn 2 has ended and is asked all the same: a lower number doesn't mean
  // that a turn is over.
  expect(await ask("allow-once", request)).toEqual({ allowed: true, prompted: true });
});

test("takes access back, also from the turn that is being answered", async () => {
  const { ask, authorize, revoke, revoked, prompts, status, isAuthorized } = setUp();
  await ask("always-allow");
  await ask("always-allow", request, "write");
  await ask("allow-once", { ...request, projectPath: "/elsewhere" });
  // The grant is for "/shop", so this turn has to ask: the fourth prompt, left open for the revoke
  // to cancel.
  const waiting = authorize({ ...nextTurn, projectPath: "/elsewhere" }, "read");
  await expect.poll(() => prompts.length).toBe(4);
  await revoke("p", "read");
  expect(await waiting).toBe(false);
  // The permission given once for "/elsewhere" has the same key as this request. It would still
  // let the turn read if the revoke took back the grant alone.
  expect(await isAuthorized(request, "read")).toBe(false);
  expect(await status(project)).toMatchObject({ read: "not-allowed", write: "always-allow" });
  await revoke("p");
  expect(await status(project)).toMatchObject({ write: "not-allowed" });
  expect(revoked).toEqual([
    ["p", "read"],
    ["p", undefined],
  ]);
});

test("takes back what the user is just allowing for good", async () => {
  const { authorize, prompts, settle, revoke, isAuthorized } = setUp();
  const outcome = authorize(request, "write");
  await expect.poll(() => prompts.length).toBe(1);
  settle.get("r0")?.("always-allow");
  // The grant counts by now, and its file takes several steps more.
  await new Promise(setImmediate);
  await revoke("p", "write");
  // The revoke raised the project's count while the grant was being saved. The broker compares the
  // count again after saving, so the answer "always-allow" ends as a refusal.
  expect(await outcome).toBe(false);
  expect(await isAuthorized(request, "write")).toBe(false);
});

test("what is always allowed on a full disk counts at once, and can be taken back", async () => {
  const { ask, revoke, status, flush, file } = setUp();
  const other = { ...request, projectId: "q" };
  await ask("always-allow", other);
  const saved = readFileSync(file, "utf8");
  // A folder that isn't empty at this name makes each save fail, while the store itself can still
  // be read.
  mkdirSync(`${file}.tmp/in-the-way`, { recursive: true });
  expect(await ask("always-allow")).toEqual({ allowed: true, prompted: true });
  // The grant held in memory answers for the next turn, although the file lacks it.
  expect(await ask("deny", nextTurn)).toEqual({ allowed: true, prompted: false });
  await revoke("p", "read");
  expect(await status(project)).toMatchObject({ read: "not-allowed" });
  // It never held the grant, and others are in it.
  expect(readFileSync(file, "utf8")).toBe(saved);

  await ask("always-allow", { ...request, turnId: 3 });
  rmSync(`${file}.tmp`, { recursive: true });
  // The failed save left a retry scheduled, which is what `flush` looks for before it saves what
  // is in memory.
  await flush();
  expect(await setUp(join(file, "..")).isAuthorized(nextTurn, "read")).toBe(true);
});

test("what is revoked on a full disk stays so after a start, and the rest is saved later", async () => {
  const { ask, revoke, revoked, isAuthorized, status, flush, file } = setUp();
  const other = { ...request, projectId: "q" };
  await ask("always-allow");
  await ask("always-allow", other);
  mkdirSync(`${file}.tmp/in-the-way`, { recursive: true });
  // Resolves in spite of the failed save: the broker removes the whole file instead, since the
  // file still allowed "p".
  await revoke("p");
  expect(revoked).toHaveLength(1);
  expect(await isAuthorized(nextTurn, "read")).toBe(false);
  expect(await status(project)).toMatchObject({ read: "not-allowed" });
  const restart = () => setUp(join(file, ".."));
  // With the file gone, a new broker starts without grants. The one for "q" is lost to it too,
  // until the first broker saves again from memory.
  expect(await restart().isAuthorized(nextTurn, "read")).toBe(false);

  rmSync(`${file}.tmp`, { recursive: true });
  await flush();
  expect(await restart().isAuthorized(nextTurn, "read")).toBe(false);
  expect(await restart().isAuthorized(other, "read")).toBe(true);
});

test("a disk that can only be read leaves the revoke to be saved, by itself or by the next try", async () => {
  const { ask, revoke, revoked, isAuthorized, status, file } = setUp();
  await ask("always-allow");
  // Faked before the revoke, so that the retry it schedules waits on the fake clock and not for
  // ten real seconds.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  renameSync(file, `${file}.kept`);
  // With a folder in the file's place, both the save and the removal of the file fail, so the
  // revoke rejects with the error of the save.
  mkdirSync(file);
  await expect(revoke("p")).rejects.toThrow("EISDIR");
  expect(revoked).toHaveLength(1);
  expect(await isAuthorized(nextTurn, "read")).toBe(false);
  // Memory has dropped the grant, but the list last known to be written still has it; the status
  // tells the two apart.
  expect(await status(project)).toMatchObject({ read: "revoke-unsaved" });

  rmdirSync(file);
  renameSync(`${file}.kept`, file);
  // Starts the scheduled save at once. It then works asynchronously, hence the poll below.
  vi.runAllTimers();
  await expect.poll(() => status(project)).toMatchObject({ read: "not-allowed" });
  expect(await setUp(join(file, "..")).isAuthorized(nextTurn, "read")).toBe(false);
});

test("reads a store of another version as empty and leaves it until the next save", async () => {
  const folder = temporaryFolder();
  const other = JSON.stringify({ version: 2, grants: [] });
  writeFileSync(join(folder, "project_access.json"), other);
  const { ask, revoke, file } = setUp(folder);
  // There is no grant to take back, so nothing is saved and the other version's file stays as it
  // was.
  await revoke("p");
  expect(readFileSync(file, "utf8")).toBe(other);
  await ask("always-allow");
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({
    version: 1,
    grants: [{ read: true }],
  });
});

test("one failed read forgets no grant", async () => {
  const folder = temporaryFolder();
  await setUp(folder).ask("always-allow");
  const { ask, file, isAuthorized } = setUp(folder);
  renameSync(file, `${file}.kept`);
  mkdirSync(file);
  // The first look of this broker at its store, and it fails. The request is refused, but the
  // failure must not be remembered as an empty list.
  expect(await isAuthorized(request, "read")).toBe(false);
  rmdirSync(file);
  renameSync(`${file}.kept`, file);
  // Loads again and saves the old grant along with the new one. Had the failed read counted as
  // empty, this save would have left "q" alone in the file.
  await ask("always-allow", { ...request, projectId: "q" });
  expect(await isAuthorized(request, "read")).toBe(true);
});
