import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { onTestFinished, TestRunner } from "vitest";
import type { AgentEvent } from "../common/agent-events";
import type { AgentMode } from "../common/agent-status";
import type { ProjectAccessChoice } from "../common/project-access";
import type { App, AppOptions } from "./app";
import { agentScript, startAppWithAgent } from "./main-with-agent";
import type { AgentStep } from "./scripted-agent";
import { openFirstProject, shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

declare global {
  interface Window {
    heard: AgentEvent[];
  }
}

const README = "# App\n\nCounts things.\n";

/** A fresh folder for Vantor's data, with one project in it. */
export async function prepareHome({
  home = temporaryFolder(),
  isAllowed = false,
  settings,
}: {
  home?: string;
  /** Agents may work in the project for good: no dialog covers the window. */
  isAllowed?: boolean;
  settings?: object;
} = {}) {
  const { userData, project } = placesIn(home);
  const store = (name: string, content: object) =>
    writeFile(join(userData, name), JSON.stringify(content));
  await mkdir(project);
  await mkdir(userData);
  await writeFile(join(project, "README.md"), README);
  const id = "aaaaaaaa-0000-4000-8000-000000000000";
  await store("projects.json", { roots: [{ id, path: project, visible: true }] });
  const grant = { projectId: id, projectPath: project, read: true, write: true };
  if (isAllowed) await store("project_access.json", { version: 1, grants: [grant] });
  if (settings) await store("settings.json", { theme: "dark", window: null, ...settings });
  return { home, userData, project };
}

const placesIn = (home: string) => ({
  userData: join(home, "Vantor Dev"),
  project: join(home, "app"),
});

/**
 * A window on one project, whose page notes every agent event. Access to the project is granted. It
 * ends with the test; who opens it for several stops it.
 */
export async function openChat({
  answer = "allow-once",
  isAllowed = false,
  ...options
}: AppOptions & { answer?: ProjectAccessChoice; isAllowed?: boolean } = {}) {
  const { home = (await prepareHome({ isAllowed })).home } = options;
  const app = await startAppWithAgent({ ...options, home });
  if (TestRunner.getCurrentTest()) onTestFinished(app.stop);
  await followAgent(app.page, answer);
  return { app, home, ...placesIn(home) };
}

/** The page notes every agent event, and answers when an agent wants to work in a project. */
export const followAgent = (page: Page, answer: ProjectAccessChoice = "allow-once") =>
  page.evaluate((choice) => {
    window.heard = [];
    vantor.agent.onEvent((event) => window.heard.push(event));
    vantor.projects.onAccessRequest(({ requestId }) => {
      document.querySelector<HTMLDialogElement>("#project-access-prompt")?.close();
      return vantor.projects.respondAccess({ requestId, choice });
    });
  }, answer);

/**
 * For tests that share a Vantor: each gets a new chat, on a project of its own, in a window like
 * that of `openChat`.
 */
export function shareChats() {
  const openWindow = shareApp(startAppWithAgent);
  return async (answer?: ProjectAccessChoice) => {
    const project = temporaryFolder();
    await writeFile(join(project, "README.md"), README);
    const app = await openWindow();
    await openFirstProject(app.page, project);
    await followAgent(app.page, answer);
    await app.page.click("#chats-new");
    return { app, project, userData: app.userData };
  };
}

export const send = ({ page }: App, mode: AgentMode, ...steps: AgentStep[]) =>
  page.evaluate((message) => vantor.agent.send(message), {
    mode,
    text: agentScript("Go on", ...steps),
  });

/** Waits until this has been said, as text, status or exit. */
export const hear = ({ page }: App, text: string) =>
  page.waitForFunction(
    (wanted) => window.heard.some((event) => "text" in event && event.text.includes(wanted)),
    text,
  );

export const isIdle = ({ page }: Pick<App, "page">) =>
  page.evaluate(async () => (await vantor.agent.status()).state === "idle");
