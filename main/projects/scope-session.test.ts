import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ScopeTab } from "../../common/scope";
import { temporaryFolder } from "../../test/temporary-folder";
import { createKnowledgeFolders } from "./knowledge-folders";
import { createProjectRoots } from "./project-roots";
import {
  addScopeCandidate,
  addScopeFolders,
  changeScopeRoot,
  removeScopeFolder,
  type ScopeDraft,
  scopeDraftView,
  setScopePrimary,
} from "./scope-draft";
import { createScopeSession } from "./scope-session";

/** The projects app and web and the knowledge folder docs, all in the folder "work". */
async function setUp() {
  const userDataRoot = join(temporaryFolder(), "data");
  const work = join(userDataRoot, "../work");
  const folder = (name: string) => {
    mkdirSync(join(work, name), { recursive: true });
    return join(work, name);
  };
  const projectRoots = createProjectRoots(userDataRoot);
  const knowledgeFolders = createKnowledgeFolders(userDataRoot);
  await projectRoots.addProjectRoot(folder("app"));
  const [app, web] = await projectRoots.addProjectRoot(folder("web"));
  await projectRoots.setProjectVisible(web?.id ?? "", false);
  const [docs] = await knowledgeFolders.addKnowledgeRoot(folder("docs"));
  const state = { chatRuns: false };
  const session = createScopeSession({
    userDataRoot,
    projectRoots,
    knowledgeFolders,
    anyRunning: () => state.chatRuns,
  });
  const ids = { app: app?.id ?? "", web: web?.id ?? "", docs: docs?.id ?? "" };
  const store = (name: string) => readFileSync(join(userDataRoot, `${name}.json`), "utf8");
  return { userDataRoot, folder, projectRoots, knowledgeFolders, session, state, ids, store };
}

const row = (draft: ScopeDraft, tab: ScopeTab, name: string) =>
  draft[tab].folders.find(({ path }) => path.endsWith(`/${name}`))?.token ?? "";

test("applies all of a draft: known folders keep their ids, removed ones are remembered", async () => {
  const { folder, projectRoots, knowledgeFolders, session, ids, store } = await setUp();
  const draft = await session.begin();
  removeScopeFolder(draft, "workspace", row(draft, "workspace", "app"));
  await addScopeFolders(draft, "workspace", [folder("new")]);
  await addScopeFolders(draft, "knowledge", [folder("app")]);
  removeScopeFolder(draft, "knowledge", row(draft, "knowledge", "docs"));
  expect(await session.applyScopeDraft(draft)).toEqual({
    error: null,
    removedProjects: [ids.app],
    removedKnowledge: [ids.docs],
  });
  expect(await projectRoots.loadProjects()).toMatchObject([
    { id: ids.web, path: folder("web"), visible: false },
    { path: folder("new"), visible: true },
  ]);
  expect(await knowledgeFolders.listKnowledge()).toMatchObject([
    { name: "app", agentVisible: true },
  ]);
  const work = folder("");
  expect(JSON.parse(store("scope"))).toEqual({
    projectDiscoveryRoot: work,
    knowledgeDiscoveryRoot: work,
    projectRecents: [folder("app")],
    knowledgeRecents: [folder("docs")],
  });
  expect(() => session.requireScopeDraft(draft.id)).toThrow("Rejected scope request");

  const again = await session.begin();
  expect((await scopeDraftView(again)).discovery.workspace.recent).toMatchObject([{ name: "app" }]);
});

test.each(["projects", "knowledge", "scope"])(
  "changes no store when %s.json can't be written",
  async (broken) => {
    const { userDataRoot, folder, session, store } = await setUp();
    const before = [store("projects"), store("knowledge")];
    const draft = await session.begin();
    await addScopeFolders(draft, "workspace", [folder("new")]);
    removeScopeFolder(draft, "knowledge", row(draft, "knowledge", "docs"));
    mkdirSync(join(userDataRoot, `${broken}.json.tmp/in-the-way`), { recursive: true });
    expect(await session.applyScopeDraft(draft)).toMatchObject({ error: "Could not apply scope." });
    expect([store("projects"), store("knowledge")]).toEqual(before);
    expect(existsSync(join(userDataRoot, "scope.json"))).toBe(false);

    rmSync(join(userDataRoot, `${broken}.json.tmp`), { recursive: true });
    expect(await session.applyScopeDraft(draft)).toMatchObject({ error: null });
  },
);

test("a start finds none or all of a change that a crash cut short", async () => {
  const { userDataRoot, folder, projectRoots, knowledgeFolders, session, store } = await setUp();
  const before = [store("projects"), store("knowledge")];
  const draft = await session.begin();
  await addScopeFolders(draft, "workspace", [folder("new")]);
  removeScopeFolder(draft, "knowledge", row(draft, "knowledge", "docs"));
  const crashed = new Promise<never>(() => undefined);
  const start = (replaceKnowledgeSources: typeof knowledgeFolders.replaceKnowledgeSources) =>
    createScopeSession({
      userDataRoot,
      projectRoots,
      anyRunning: () => false,
      knowledgeFolders: { ...knowledgeFolders, replaceKnowledgeSources },
    });
  void start(() => crashed).applyScopeDraft(draft);
  await expect.poll(() => store("projects")).not.toBe(before[0]);
  const again = start(knowledgeFolders.replaceKnowledgeSources);
  expect([store("projects"), store("knowledge")]).toEqual(before);

  expect(await again.applyScopeDraft(draft)).toMatchObject({ error: null });
  const after = [store("projects"), store("knowledge"), store("scope")];
  start(knowledgeFolders.replaceKnowledgeSources);
  expect([store("projects"), store("knowledge"), store("scope")]).toEqual(after);
});

test("keeps folders that another window registered meanwhile", async () => {
  const { folder, projectRoots, session } = await setUp();
  const draft = await session.begin();
  await projectRoots.addProjectRoot(folder("other"));
  removeScopeFolder(draft, "workspace", row(draft, "workspace", "app"));
  await session.applyScopeDraft(draft);
  const names = (await projectRoots.listProjects()).map(({ name }) => name);
  expect(names).toEqual(["web", "other"]);
});

test("does not take projects from running chats", async () => {
  const { folder, session, state, store } = await setUp();
  state.chatRuns = true;
  const draft = await session.begin();
  await addScopeFolders(draft, "knowledge", [folder("guides")]);
  expect(await session.applyScopeDraft(draft)).toMatchObject({ error: null });
  const before = store("projects");
  const next = await session.begin();
  setScopePrimary(next, row(next, "workspace", "web"));
  const error = "Finish or stop running chats before changing project folders.";
  expect(await session.applyScopeDraft(next)).toMatchObject({ error });
  expect(store("projects")).toBe(before);
});

test("never has a folder in both scopes", async () => {
  const { folder, session } = await setUp();
  const draft = await session.begin();
  await addScopeFolders(draft, "workspace", [folder("one"), folder("docs"), folder("two")]);
  expect(await scopeDraftView(draft)).toMatchObject({
    workspace: [{ name: "app", primary: true }, { name: "web" }, { name: "one" }, { name: "two" }],
    error:
      "This folder is already in Knowledge Scope. Remove it there before adding it to Workspace Scope.",
  });
  await addScopeFolders(draft, "knowledge", [folder("app")]);
  expect(draft.error).toBe(
    "This folder is already in Workspace Scope. Remove it there before adding it to Knowledge Scope.",
  );
  await addScopeFolders(draft, "knowledge", [folder("docs")]);
  expect([draft.error, draft.knowledge.folders.length]).toEqual([null, 1]);
});

test("says which folders are gone, and refuses only new ones", async () => {
  const { folder, session } = await setUp();
  const draft = await session.begin();
  rmSync(folder("docs"), { recursive: true });
  expect((await scopeDraftView(draft)).knowledge).toMatchObject([{ name: "docs", missing: true }]);
  expect(await session.applyScopeDraft(draft)).toMatchObject({ error: null });

  const next = await session.begin();
  await addScopeFolders(next, "knowledge", [folder("short-lived")]);
  rmSync(folder("short-lived"), { recursive: true });
  const knowledgeError = "A newly selected Knowledge folder is unavailable.";
  expect(await session.applyScopeDraft(next)).toMatchObject({ error: knowledgeError });
  rmSync(folder("web"), { recursive: true });
  const workspaceError = "A selected Workspace folder is unavailable.";
  expect(await session.applyScopeDraft(next)).toMatchObject({ error: workspaceError });
});

test("does not bring back what another window has removed since", async () => {
  const { folder, projectRoots, knowledgeFolders, session, ids } = await setUp();
  const draft = await session.begin();
  await addScopeFolders(draft, "knowledge", [folder("guides")]);
  await projectRoots.removeProjectRoot(ids.web);
  await knowledgeFolders.removeKnowledge(ids.docs);
  expect(await session.applyScopeDraft(draft)).toMatchObject({ error: null });
  expect(await projectRoots.loadProjects()).toMatchObject([{ id: ids.app }]);
  expect(await knowledgeFolders.listKnowledge()).toMatchObject([{ name: "guides" }]);
});

test("offers the folders beside the primary project, with what is in them", async () => {
  const { folder, session } = await setUp();
  mkdirSync(join(folder("b-tools"), ".git"));
  for (const file of ["package.json", "requirements.txt", "Tools.SLN"]) {
    writeFileSync(join(folder("b-tools"), file), "");
  }
  writeFileSync(join(folder("Archive"), ".git"), "gitdir: elsewhere");
  symlinkSync("app", join(folder(""), "link"));
  const draft = await session.begin();
  const { discovery } = await scopeDraftView(draft);
  expect(discovery.workspace).toMatchObject({
    rootName: "work",
    discovered: [
      { name: "Archive", badges: ["FOLDER"] },
      { name: "b-tools", badges: ["GIT", "NODE", "PYTHON", ".NET"] },
      { name: "docs" },
    ],
  });
  await addScopeCandidate(draft, "workspace", discovery.workspace.discovered[1]?.token ?? "");
  expect((await scopeDraftView(draft)).discovery.workspace.discovered).toHaveLength(2);
  await expect(addScopeCandidate(draft, "knowledge", "unknown")).rejects.toThrow();

  await changeScopeRoot(draft, "workspace", join(folder(""), "gone"));
  expect(draft.error).toBe("The discovery folder is unavailable.");
});
