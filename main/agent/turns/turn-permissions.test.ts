import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { ProjectAccessPrompt } from "../../../common/project-access";
import type { Desktop } from "../../../desktop/desktop";
import { temporaryFolder } from "../../../test/temporary-folder";
import { rememberPage } from "../../core/app-sender";
import { answerRequest } from "../../core/requests";
import { registerProjectRequests } from "../../projects/requests";
import { decideCursorPermission } from "../../providers/acp/acp-permissions";
import { judgeFileChange } from "../../providers/codex/codex-file-changes";
import { createServices } from "../../services";
import { deniedClaudePermission, restrictPermission } from "./provider-permissions";
import { createTurnPermissions } from "./turn-permissions";

const PAGE = "https://vantor.internal/";
const base = temporaryFolder(afterAll);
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
    void Promise.resolve().then(() =>
      answerRequest("vantor:project-access:respond", answer, sender as never),
    );
  },
};
const services = createServices({
  windows: () => [window],
  focusedWindow: () => window,
} as unknown as Desktop);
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
    const access = { conversationId: decision, turnId: 1, projectId, projectPath: project };
    const turn = { ...access, providerId: "claude-api", mode: "execute" } as const;
    for (const capability of ["read", "write"] as const) {
      expect(await services.authorizeProjectAccess({ ...turn, capability })).toBe(isAllowed);
    }
    const permissions = createTurnPermissions(services);
    expect(await permissions.chatgptPermission?.(project)).toMatchObject({
      readAllowed: isAllowed,
      writeAllowed: isAllowed,
    });
    expect(await permissions.claudePermission?.(project)).toMatchObject({ editAllowed: isAllowed });
    const git = await services.agentGitTool("git_status", {}, [project]);
    expect(git).toMatchObject({
      ok: false,
      code: isAllowed ? "NOT_A_REPOSITORY" : "NOT_AUTHORIZED",
    });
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

/** A turn of the project "app" that may do all, and what the shared documents hold. */
async function openSharedDocuments() {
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
  for (const name of [...files, "plans/in_queue/bank.md"]) {
    mkdirSync(dirname(join(tree, name)), { recursive: true });
    writeFileSync(join(tree, name), "one");
  }
  if (!existsSync(join(tree, "handoff/app/other"))) {
    symlinkSync(join(tree, "handoff/bank"), join(tree, "handoff/app/other"));
  }
  const [root] = await services.projectRoots.loadProjects();
  const projectId = root?.id ?? "";
  const access = { conversationId: "shared", turnId: 1, projectId, projectPath: project };
  for (const capability of ["read", "write"] as const) {
    const turn = { ...access, providerId: "claude-api", mode: "execute", capability } as const;
    await services.authorizeProjectAccess(turn);
  }
  return { tree, held: { ...access, readAllowed: true, writeAllowed: true } };
}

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
    const policy = await createTurnPermissions(services)[provider]?.(project);
    const permission = {
      ...restrictPermission(policy ?? deniedClaudePermission(), held),
      retrievalMcpTitles: [],
      browserControlTitles: [],
      workspaceMoveTitles: [],
      brokeredMcpToolTitles: [],
      onSpoofedMcpTitle: () => undefined,
    };
    const options = ["allow-once", "reject"].map((optionId) => ({ optionId }));
    const may = async (kind: string, name: string) => {
      const toolCall = { kind, locations: [{ path: `${tree}/${name}` }] };
      return (
        (await decideCursorPermission({ options, toolCall }, "execute", permission)) ===
        "allow-once"
      );
    };
    for (const [name, reads, writes] of WHAT_AN_AGENT_REACHES) {
      const isThere = existsSync(join(tree, name));
      expect([name, isThere && (await may("read", name)), await may("edit", name)]).toEqual([
        name,
        reads,
        writes,
      ]);
    }
  },
);

test("what is kept for other projects is closed to Codex", async () => {
  const { tree } = await openSharedDocuments();
  const permission = await createTurnPermissions(services).chatgptPermission?.(project);
  const place = {
    writableRoots: [project, ...(permission?.extraRoots ?? [])],
    deniedWriteRoots: [],
    protectedPatterns: [],
  };
  for (const [name, , writes] of WHAT_AN_AGENT_REACHES) {
    const fileChanges = { [`${tree}/${name}`]: { type: "update" } };
    const verdict = judgeFileChange({ fileChanges }, { paths: [], deleted: [], moved: [] }, place);
    expect([name, verdict]).toEqual([name, writes ? "accept" : "decline"]);
  }
});

test("what is kept for other projects is closed to a model that Vantor calls itself", async () => {
  const { tree, held } = await openSharedDocuments();
  const { claudeApiWorkspace } = services.agentHostParts;
  const tools = await claudeApiWorkspace?.(held.projectId, project, "execute", [held], []);
  const call = async (tool: string, input: object) =>
    JSON.parse((await tools?.call(tool, input))?.content ?? "");
  for (const [name, reads, writes] of WHAT_AN_AGENT_REACHES) {
    const { ok, sha256 = "missing" } = await call("workspace_read_file", { path: name });
    const isSame = await call("workspace_read_file", { path: `${tree}/${name}` });
    const change = { path: name, content: "two", expected_sha256: sha256 };
    const written = await call("workspace_write_file", change);
    expect([name, ok, isSame.ok, written.ok]).toEqual([name, reads, reads, writes]);
  }
  expect(readFileSync(join(tree, "handoff/bank/1.md"), "utf8")).toBe("one");
  const found = await call("workspace_search", { query: "o", file_glob: "*.md" });
  const own = ["handoff/app/1.md", "handoff/app/new.md", "blueprints/app.md"];
  expect(found.hits.map(({ path }: { path: string }) => path).sort()).toEqual(
    own.map((name) => join(tree, name)).sort(),
  );
  const moved = (from: string, to: string) => call("workspace_move_file", { from, to });
  expect(await moved("handoff/app/new.md", "handoff/app/old.md")).toMatchObject({ ok: true });
  expect(await moved("handoff/app/old.md", "handoff/bank/old.md")).toMatchObject({ ok: false });
  expect(await moved("handoff/bank/1.md", "handoff/app/2.md")).toMatchObject({ ok: false });
});
