import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { ProjectAccessPrompt } from "../../../common/project-access";
import type { Desktop } from "../../../desktop/desktop";
import { temporaryFolder } from "../../../test/temporary-folder";
import { rememberPage } from "../../core/app-sender";
import { answerRequest } from "../../core/requests";
import { registerProjectRequests } from "../../projects/requests";
import { createServices } from "../../services";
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
