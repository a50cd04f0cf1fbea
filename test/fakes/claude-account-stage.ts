/*
 * Sets up a complete Claude Code run for one test, with a made-up model at the far end. A git
 * repository and an empty home are made in a temporary folder, then the model server starts, and
 * the account session is pointed at a wrapper program that leads Claude Code to that server. The
 * agent host opens last, with the session's adapter as its Claude provider. `choice` and `policy`
 * stay shared with the callbacks, so a test can change them later.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { deniedClaudePermission } from "../../main/agent/turns/provider-permissions";
import { createClaudeAccountSession } from "../../main/providers/acp/claude-account";
import type { ClaudeChoice } from "../../main/providers/acp/claude-account-turns";
import { openAgentHost } from "../agent-host-stage";
import { temporaryFolder } from "../temporary-folder";
import { type ModelReply, type ModelRequest, startClaudeModel } from "./claude-model";

/** The folder into which the real agents were installed with npm. */
export const realAgents = process.env.VANTOR_REAL_AGENTS;

/**
 * The real Claude Code behind its real adapter, in a real agent host on a git repository with one
 * file, `notes.txt`. Only the model is made up.
 */
export async function openClaudeStage(
  reply: (request: ModelRequest) => ModelReply | Promise<ModelReply>,
) {
  if (!realAgents) throw new Error("VANTOR_REAL_AGENTS is not set");
  const bin = join(realAgents, "node_modules", ".bin");
  const folder = temporaryFolder();
  const project = join(folder, "app");
  const home = join(folder, "home");
  for (const each of [project, home]) mkdirSync(each);
  writeFileSync(join(project, "notes.txt"), "one\n");
  const git = (...args: string[]) => execFileSync("git", ["-C", project, ...args]).toString();
  git("init", "--quiet", "--initial-branch=main");
  git("add", ".");
  // The identity goes along with this one command, because a commit fails where git knows no name
  // and email.
  git("-c", "user.name=V", "-c", "user.email=v@localhost", "commit", "--quiet", "-m", "Begin");

  const model = await startClaudeModel(reply);
  const choice: ClaudeChoice = { model: null, effort: null };
  const session = createClaudeAccountSession({
    adapter: { appFolder: folder, resourcesFolder: folder, applicationExecutable: "" },
    env: { HOME: home, PATH: `${bin}:${process.env.PATH}` },
    choice: async () => choice,
    signInFolder: join(folder, "sign-in"),
    sessionsFile: join(folder, "sessions.json"),
    openExternal: () => undefined,
    onStatus: () => undefined,
  });
  onTestFinished(session.stop);
  session.setSelected(true);
  session.setOverride(model.program(folder, join(bin, "claude")));
  await session.status();

  const policy: Partial<ReturnType<typeof deniedClaudePermission>> = { safeguardEnabled: false };
  const stage = await openAgentHost({
    folder,
    inputs: {
      providers: { claude: session.adapter },
      // `policy` is spread after the denied defaults but before the fields below, so through it a
      // test can change `safeguardEnabled` but not take back reading or editing. Without a project
      // path both lists of roots are empty.
      claudePermission: async (projectPath) => ({
        ...deniedClaudePermission(),
        ...policy,
        readAllowed: true,
        editAllowed: true,
        readableRoots: projectPath ? [projectPath] : [],
        writableRoots: projectPath ? [projectPath] : [],
      }),
    },
  });
  return { ...stage, model, session, project, home, git, choice, policy };
}
