import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { AgentEvent } from "../common/agent-events";
import type { AgentMode } from "../common/agent-status";
import type { ProjectAccessChoice } from "../common/project-access";
import type { App, AppOptions } from "./app";
import { agentScript, startAppWithAgent } from "./main-with-agent";
import type { AgentStep } from "./scripted-agent";

declare global {
  interface Window {
    heard: AgentEvent[];
  }
}

/** A window on one project, whose page notes every agent event. Access to the project is granted. */
export async function openChat({
  answer = "allow-once",
  isAllowed = false,
  ...options
}: AppOptions & {
  answer?: ProjectAccessChoice;
  /** Agents may work in the project for good: no dialog covers the window. */
  isAllowed?: boolean;
} = {}) {
  const home = options.home ?? (await mkdtemp(join(tmpdir(), "v-")));
  const userData = join(home, "Vantor Dev");
  const project = join(home, "app");
  if (!options.home) {
    await mkdir(project);
    await mkdir(userData);
    await writeFile(join(project, "README.md"), "# App\n\nCounts things.\n");
    const id = "aaaaaaaa-0000-4000-8000-000000000000";
    const roots = [{ id, path: project, visible: true }];
    await writeFile(join(userData, "projects.json"), JSON.stringify({ roots }));
    const grant = { projectId: id, projectPath: project, read: isAllowed, write: isAllowed };
    const access = JSON.stringify({ version: 1, grants: [grant] });
    if (isAllowed) await writeFile(join(userData, "project_access.json"), access);
  }
  const app = await startAppWithAgent({ ...options, home });
  onTestFinished(app.stop);
  await app.page.evaluate((choice) => {
    window.heard = [];
    vantor.agent.onEvent((event) => window.heard.push(event));
    vantor.projects.onAccessRequest(({ requestId }) =>
      vantor.projects.respondAccess({ requestId, choice }),
    );
  }, answer);
  return { app, home, userData, project };
}

export const send = ({ page }: App, mode: AgentMode, ...steps: AgentStep[]) =>
  page.evaluate((message) => vantor.agent.send(message), {
    ...{ mode, text: agentScript("Go on", ...steps) },
  });

/** Waits until this has been said, as text, status or exit. */
export const hear = ({ page }: App, text: string) =>
  page.waitForFunction(
    (wanted) => window.heard.some((event) => "text" in event && event.text.includes(wanted)),
    text,
  );
