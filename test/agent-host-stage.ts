import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { AgentEvent } from "../common/agent-events";
import type { AgentMode } from "../common/agent-status";
import { createAgentHost } from "../main/agent/agent-host";
import { createAppTree } from "../main/agent/documents/app-tree";
import { createJobsSession } from "../main/agent/jobs/jobs-store";
import type { AgentHostInputs } from "../main/agent/turns/agent-host-inputs";
import { createTurnGrants } from "../main/agent/turns/turn-grants";
import { createProjectRoots } from "../main/projects/project-roots";
import { type AgentStep, agentScript, createScriptedAgent } from "./scripted-agent";
import { temporaryFolder } from "./temporary-folder";

export type AgentHostStage = Awaited<ReturnType<typeof openAgentHost>>;

/** An agent host on real files with a scripted agent, and what it tells the windows. */
export async function openAgentHost({
  inputs = {},
  folder = temporaryFolder(),
  projects = ["app"],
}: {
  inputs?: Partial<AgentHostInputs>;
  folder?: string;
  /** Names of project folders; the first one is the primary project. */
  projects?: string[];
} = {}) {
  const userDataRoot = join(folder, "data");
  const projectRoots = createProjectRoots(userDataRoot);
  for (const name of projects) {
    mkdirSync(join(folder, name), { recursive: true });
    await projectRoots.addProjectRoot(join(folder, name));
  }
  const agent = createScriptedAgent();
  const jobs = createJobsSession({ userDataRoot });
  const events: AgentEvent[] = [];
  const watchers = new Set<() => void>();
  const all: AgentHostInputs = {
    userDataRoot,
    turnGrants: createTurnGrants(),
    projects: projectRoots,
    appTree: createAppTree(userDataRoot, projectRoots),
    providers: agent.providers,
    jobs,
    emit(event) {
      events.push(event);
      for (const watch of watchers) watch();
    },
    ...inputs,
  };
  const host = createAgentHost(all);
  onTestFinished(() => host.stopAll());

  /** Settles when the condition holds, which only an event can change. */
  function until(isDone: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      const watch = () => {
        if (!isDone()) return;
        watchers.delete(watch);
        resolve();
      };
      watchers.add(watch);
      watch();
    });
  }

  /** Events in short, as "status: Completed". Those of activity are left out. */
  const told = (conversationId?: string) =>
    events
      .filter((event) => !conversationId || event.conversationId === conversationId)
      .flatMap((event) => ("text" in event ? [`${event.kind}: ${event.text}`] : []));

  return {
    /** A test may change them from one turn to the next. */
    inputs: all,
    host,
    agent,
    jobs,
    events,
    userDataRoot,
    folder,
    projectRoots,
    until,
    told,
    send: (mode: AgentMode, ...steps: AgentStep[]) =>
      host.send({ mode, text: agentScript("Go on", ...steps) }),
    /** Until no turn runs. */
    settled: () => until(() => !host.anyRunning()),
  };
}
