/*
 * Runs the real services on a temporary folder and checks what agents may read and change there,
 * over three routes: questions of ACP agents, file changes of Codex, and the tools given to a
 * model that is called directly. The tests share one services object, one policy and one tree of
 * documents, so their order counts: what one test sets or writes is there for the next.
 * openSharedDocuments resets the policy and the documents, while askAcp and askCodex turn a policy
 * into a function that answers for a single path.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { ProjectAccessPrompt } from "../../../common/project-access";
import type { Desktop } from "../../../desktop/desktop";
import { temporaryFolder } from "../../../test/temporary-folder";
import { rememberPage } from "../../core/app-sender";
import { answerRequest } from "../../core/requests";
import { registerProjectRequests } from "../../projects/requests";
import { decideCursorPermission } from "../../providers/acp/acp-permissions";
import { cursorShellNotice } from "../../providers/acp/acp-shell-notice";
import { judgeFileChange } from "../../providers/codex/codex-file-changes";
import { createServices } from "../../services";
import {
  type AcpPolicy,
  type ChatGptPermission,
  chatGptPermission,
  deniedClaudePermission,
  restrictPermission,
  type TurnProjectAccess,
} from "./provider-permissions";
import { createTurnPermissions } from "./turn-permissions";

const PAGE = "https://vantor.internal/";
const base = temporaryFolder(afterAll);
// Has to be set before createServices runs. The last test counts on the services' data lying
// inside the base folder.
process.env.XDG_CONFIG_HOME = join(base, "config");
const project = join(base, "app");
mkdirSync(project);
writeFileSync(join(project, "a.txt"), "one");

/** The user allows each access that a dialog asks for, once. */
const window = {
  pageId: 1,
  destroyed: false,
  onPageDestroyed: () => undefined,
  send(channel: string, payload: unknown) {
    if (channel !== "vantor:project-access:request") return;
    const { requestId } = payload as ProjectAccessPrompt;
    const answer = { requestId, choice: "allow-once" };
    const sender = { pageId: 1, mainFrame: true, url: PAGE, window };
    // Put off to a microtask, so that the answer arrives after `send` has returned, as a real
    // user's would.
    void Promise.resolve().then(() =>
      answerRequest("vantor:project-access:respond", answer, sender as never),
    );
  },
};
const services = createServices({
  windows: () => [window],
  focusedWindow: () => window,
} as unknown as Desktop);
// The window's answers go through the real request handling, so the handlers must be registered
// and the page known before the first question.
registerProjectRequests(services);
rememberPage(PAGE);

test.each([
  ["ask", true],
  ["block", false],
] as const)(
  "where the policy says %s, an agent gets what the user allows: %s",
  async (decision, isAllowed) => {
    const security = services.requireSecurity();
    for (const actionId of ["filesystem.read", "filesystem.write"]) {
      await security.setPreference({ actionId, decision });
    }
    const [root] = await services.projectRoots.addProjectRoot(project);
    const projectId = root?.id ?? "";
    // The decision serves as the conversation's id, so that what is allowed once under "ask"
    // belongs to a different conversation than the "block" case.
    const access = { conversationId: decision, turnId: 1, projectId, projectPath: project };
    const turn = { ...access, providerId: "claude-api", mode: "execute" } as const;
    // The window says yes to whatever it is asked, so a false under "block" can only come from the
    // policy.
    for (const capability of ["read", "write"] as const) {
      expect(await services.authorizeProjectAccess({ ...turn, capability })).toBe(isAllowed);
    }
    const permissions = createTurnPermissions(services);
    expect(await permissions.chatgptPermission?.(project)).toMatchObject({
      readAllowed: isAllowed,
      writeAllowed: isAllowed,
    });
    expect(await permissions.claudePermission?.(project)).toMatchObject({ editAllowed: isAllowed });
    // The folder has no git repository. NOT_A_REPOSITORY therefore means that the call got past
    // the access check, and NOT_AUTHORIZED that it did not.
    const git = await services.agentGitTool("git_status", {}, [project]);
    expect(git).toMatchObject({
      ok: false,
      code: isAllowed ? "NOT_A_REPOSITORY" : "NOT_AUTHORIZED",
    });
    // The held access claims both rights in both cases. That no mutation tools come back under
    // "block" shows that the policy is asked as well, not just the turn's accesses.
    const held = { ...access, readAllowed: true, writeAllowed: true };
    const tools = await services.agentHostParts.claudeApiWorkspace?.(
      projectId,
      project,
      "execute",
      [held],
      [],
    );
    expect(tools?.mutationTools.length ?? 0).toBe(isAllowed ? 3 : 0);
  },
);

/** A turn of the project that may do all, and what the shared documents hold. */
async function openSharedDocuments(projectPath = project) {
  // The test before leaves reading and writing on "block", so each action is set again. Renaming
  // is needed for the moves further down.
  const security = services.requireSecurity();
  for (const actionId of ["filesystem.read", "filesystem.write", "filesystem.rename"]) {
    await security.setPreference({ actionId, decision: "allow" });
  }
  const tree = join(services.userDataRoot, ".vantor");
  const files = [
    "handoff/app/1.md",
    "handoff/bank/1.md",
    "blueprints/app.md",
    "blueprints/bank.md",
  ];
  // Files are written anew on every call, which undoes the changes of an earlier test to these
  // names. Files that a test adds, such as handoff/app/new.md, stay.
  for (const name of [...files, "plans/in_queue/bank.md"]) {
    mkdirSync(dirname(join(tree, name)), { recursive: true });
    writeFileSync(join(tree, name), "one");
  }
  // The link lies in the folder of app but leads into that of bank, so a check of the written path
  // alone would let it pass. It is made once, because symlinkSync throws when the link exists.
  if (!existsSync(join(tree, "handoff/app/other"))) {
    symlinkSync(join(tree, "handoff/bank"), join(tree, "handoff/app/other"));
  }
  // The project must have been registered before, as the first test does for app; otherwise the id
  // is empty.
  const roots = await services.projectRoots.loadProjects();
  const projectId = roots.find(({ path }) => path === projectPath)?.id ?? "";
  const access = { conversationId: "shared", turnId: 1, projectId, projectPath };
  for (const capability of ["read", "write"] as const) {
    const turn = { ...access, providerId: "claude-api", mode: "execute", capability } as const;
    await services.authorizeProjectAccess(turn);
  }
  return { tree, held: { ...access, readAllowed: true, writeAllowed: true } };
}

/** Whether an agent that speaks ACP may read or edit a file. */
function askAcp(policy: AcpPolicy | undefined, held: TurnProjectAccess) {
  // With every list of titles empty, no tool call is recognized by its title, and the answer rests
  // on the kind and the path.
  const permission = {
    ...restrictPermission(policy ?? deniedClaudePermission(), held),
    retrievalMcpTitles: [],
    browserControlTitles: [],
    workspaceMoveTitles: [],
    brokeredMcpToolTitles: [],
    onSpoofedMcpTitle: () => undefined,
  };
  const options = ["allow-once", "reject"].map((optionId) => ({ optionId }));
  return async (kind: "read" | "edit", path: string) => {
    const question = { options, toolCall: { kind, locations: [{ path }] } };
    return (await decideCursorPermission(question, "execute", permission)) === "allow-once";
  };
}

/** Whether Codex may change a file. */
function askCodex(policy: ChatGptPermission | undefined, held: TurnProjectAccess) {
  // Stands in when there is no policy, so that a missing permission shows up as refused changes
  // and not as open ones.
  const none = { readAllowed: false, writeAllowed: false };
  const attached = { roots: [], attachmentsFolder: "" };
  const permission = chatGptPermission(policy ?? none, held, attached);
  const { extraRoots = [], deniedWriteRoots = [], protectedPatterns = [] } = permission;
  // The project's own documents lie outside its folder and come in as extra roots. Such a root
  // stays open even within a denied one, which the last test relies on.
  const writableRoots = [held.projectPath, ...extraRoots];
  const place = { writableRoots, deniedWriteRoots, protectedPatterns };
  return (path: string) => {
    const fileChanges = { [path]: { type: "update" } };
    const reported = { paths: [], deleted: [], moved: [] };
    return judgeFileChange({ fileChanges }, reported, place) === "accept";
  };
}

/**
 * The project's folder is called app, so the documents named app are its own and those named bank
 * belong to another project. Queued plans can be read but not written. The paths over `other` and
 * `..` begin in the own folder and lead out of it. A false for reading a new file only means that
 * it doesn't exist yet.
 */
const WHAT_AN_AGENT_REACHES: [name: string, reads: boolean, writes: boolean][] = [
  ["handoff/app/1.md", true, true],
  ["handoff/app/new.md", false, true],
  ["blueprints/app.md", true, true],
  ["plans/in_queue/bank.md", true, false],
  ["plans/in_queue/new.md", false, false],
  ["handoff/bank/1.md", false, false],
  ["handoff/app/other/1.md", false, false],
  ["handoff/app/../bank/1.md", false, false],
  ["blueprints/bank.md", false, false],
  ["blueprints/new.md", false, false],
  ["elsewhere/new.md", false, false],
];

test.each(["claudePermission", "cursorPermission"] as const)(
  "what is kept for other projects is closed to an agent that speaks ACP (%s)",
  async (provider) => {
    const { tree, held } = await openSharedDocuments();
    const may = askAcp(await createTurnPermissions(services)[provider]?.(project), held);
    for (const [name, reads, writes] of WHAT_AN_AGENT_REACHES) {
      // Glued together on purpose: `join` would fold handoff/app/../bank into handoff/bank, and
      // the check would never see the dots.
      const path = `${tree}/${name}`;
      const isRead = existsSync(path) && (await may("read", path));
      // The name is part of the compared value so that a failure tells which row it was.
      expect([name, isRead, await may("edit", path)]).toEqual([name, reads, writes]);
    }
  },
);

test("what is kept for other projects is closed to Codex", async () => {
  const { tree, held } = await openSharedDocuments();
  const mayChange = askCodex(
    await createTurnPermissions(services).chatgptPermission?.(project),
    held,
  );
  // Only the last column is checked, since judgeFileChange rules on changes and not on reading.
  for (const [name, , writes] of WHAT_AN_AGENT_REACHES) {
    expect([name, mayChange(`${tree}/${name}`)]).toEqual([name, writes]);
  }
});

test("what is kept for other projects is closed to a model that Vantor calls itself", async () => {
  const { tree, held } = await openSharedDocuments();
  const { claudeApiWorkspace } = services.agentHostParts;
  const tools = await claudeApiWorkspace?.(held.projectId, project, "execute", [held], []);
  const call = async (tool: string, input: object) =>
    JSON.parse((await tools?.call(tool, input))?.content ?? "");
  for (const [name, reads, writes] of WHAT_AN_AGENT_REACHES) {
    // A file that can't be read yields no hash, and the write then goes out with "missing". For
    // handoff/app/new.md that creates the file; for handoff/bank/1.md the write must still be
    // refused.
    const { ok, sha256 = "missing" } = await call("workspace_read_file", { path: name });
    // The short name and the full path of a document have to get the same answer.
    const isSame = await call("workspace_read_file", { path: `${tree}/${name}` });
    const change = { path: name, content: "two", expected_sha256: sha256 };
    const written = await call("workspace_write_file", change);
    expect([name, ok, isSame.ok, written.ok]).toEqual([name, reads, reads, writes]);
  }
  // A refusal must also leave the file as it was, not merely report a failure.
  expect(readFileSync(join(tree, "handoff/bank/1.md"), "utf8")).toBe("one");
  // The letter o is in "one" and in "two", so the bank files would match as well if the search
  // reached them. The glob keeps a.txt out, which also contains it.
  const found = await call("workspace_search", { query: "o", file_glob: "*.md" });
  const own = ["handoff/app/1.md", "handoff/app/new.md", "blueprints/app.md"];
  expect(found.hits.map(({ path }: { path: string }) => path).sort()).toEqual(
    own.map((name) => join(tree, name)).sort(),
  );
  // A move needs both ends to be open: within the own folder it works, out of it or into it from
  // another project's folder it doesn't.
  const moved = (from: string, to: string) => call("workspace_move_file", { from, to });
  expect(await moved("handoff/app/new.md", "handoff/app/old.md")).toMatchObject({ ok: true });
  expect(await moved("handoff/app/old.md", "handoff/bank/old.md")).toMatchObject({ ok: false });
  expect(await moved("handoff/bank/1.md", "handoff/app/2.md")).toMatchObject({ ok: false });
});

test("in a project that holds Vantor's own data, agents change only their documents there", async () => {
  // The base folder holds both app and the services' data, so here the data lie inside the project
  // and writing to them has to be denied expressly.
  await services.projectRoots.addProjectRoot(base);
  const { tree, held } = await openSharedDocuments(base);
  const { claudePermission, cursorPermission, chatgptPermission } = createTurnPermissions(services);
  const claude = askAcp(await claudePermission?.(base), held);
  const cursorPolicy = (await cursorPermission?.(base)) ?? deniedClaudePermission();
  expect(cursorShellNotice(cursorPolicy)).toContain("Vantor's own data lie in the project");
  const cursor = askAcp(cursorPolicy, held);
  const codex = askCodex(await chatgptPermission?.(base), held);
  const slug = basename(base);
  mkdirSync(join(tree, "handoff", slug));
  const cases: [path: string, writes: boolean][] = [
    [join(base, "new.md"), true],
    [join(tree, "handoff", slug, "new.md"), true],
    [join(tree, "handoff/bank/new.md"), false],
    [join(tree, "plans/in_queue/new.md"), false],
    [join(services.userDataRoot, "new.json"), false],
  ];
  // The blueprint is asked about only here and not in the loop below, which also moves files to a
  // new name: among the blueprints a single file is open, not the folder.
  const blueprint = join(tree, "blueprints", `${slug}.md`);
  for (const [path, writes] of [...cases, [blueprint, true] as const]) {
    const asked = [await claude("edit", path), await cursor("edit", path), codex(path)];
    expect([path, ...asked]).toEqual([path, writes, writes, writes]);
  }
  // Reading is wider here than in the table above: the documents of bank lie inside this project's
  // folder, and only writing to them is denied.
  expect(await claude("read", join(tree, "handoff/bank/1.md"))).toBe(true);

  const { claudeApiWorkspace } = services.agentHostParts;
  const tools = await claudeApiWorkspace?.(held.projectId, base, "execute", [held], []);
  const call = async (tool: string, input: object) => (await tools?.call(tool, input))?.ok;
  for (const [path, writes] of cases) {
    const name = relative(base, path);
    const change = { path: name, content: "two", expected_sha256: "missing" };
    expect([path, await call("workspace_write_file", change)]).toEqual([path, writes]);
    // Where the write was refused there may be no file to move, so an existing one from the
    // project is used. The refusal then comes from the target.
    const from = writes ? name : "app/a.txt";
    const move = { from, to: `${name}.txt` };
    expect([path, await call("workspace_move_file", move)]).toEqual([path, writes]);
  }
});
