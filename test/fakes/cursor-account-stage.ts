import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { CursorConnection } from "../../common/provider-snapshots";
import {
  type AcpPolicy,
  defaultCursorPermission,
} from "../../main/agent/turns/provider-permissions";
import { createCursorAccountSession } from "../../main/providers/acp/cursor-account";
import { openAgentHost } from "../agent-host-stage";
import { temporaryFolder } from "../temporary-folder";

interface ToolUse {
  kind: string;
  title?: string;
  locations?: { path: string }[];
  /** What the agent then writes, if it may. */
  write?: string;
  /** Ids of the answers that it offers. */
  options?: string[];
}

export type CursorStep =
  | { say: string }
  | { waitMs: number }
  /** Says what stands in a file, read in each way that Node knows. */
  | { read: string }
  /** Asks for a tool, and says what the answer was. */
  | { use: ToolUse }
  | { die: true }
  | { freeze: true };

export function cursorScript(...steps: CursorStep[]): string {
  return `cursor-script ${JSON.stringify(steps)}`;
}

/** The Cursor provider in a real agent host, with a stand-in for Cursor's command line. */
export async function openCursorStage({ isSignedIn = true } = {}) {
  const folder = temporaryFolder();
  const [project, home, state, bin] = ["app", "home", "state", "bin"].map((name) => {
    const path = join(folder, name);
    mkdirSync(path);
    return path;
  }) as [string, string, string, string];
  const program = join(import.meta.dirname, "cursor-agent.mjs");
  writeFileSync(
    join(bin, "cursor-agent"),
    `#!/bin/sh\nexec "${process.execPath}" ${program} "$@"\n`,
  );
  chmodSync(join(bin, "cursor-agent"), 0o755);
  const touch = (name: string) => writeFileSync(join(state, name), "");
  if (isSignedIn) touch("account");

  const views: CursorConnection[] = [];
  const openedPages: string[] = [];
  const session = createCursorAccountSession({
    isolationFolder: join(folder, "isolation"),
    env: { ...process.env, HOME: home, PATH: `${bin}:/usr/bin:/bin`, CURSOR_STATE: state },
    openExternal: (url) => openedPages.push(url),
    onStatus: (view) => views.push(view),
  });
  onTestFinished(session.stop);
  session.setSelected(true);
  await session.status();

  const policy: { current: AcpPolicy } = { current: defaultCursorPermission([project]) };
  const stage = await openAgentHost({
    folder,
    inputs: {
      providers: { cursor: session.adapter },
      cursorPermission: async () => policy.current,
    },
  });
  const logFile = join(state, "log");
  return {
    ...stage,
    session,
    project,
    home,
    state,
    touch,
    views,
    openedPages,
    policy,
    /** What the command line was asked, one line each. */
    log: () => (existsSync(logFile) ? readFileSync(logFile, "utf8").trim().split("\n") : []),
  };
}
