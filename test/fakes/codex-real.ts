/*
 * Runs the real Codex against a made-up model service, for tests that are skipped when
 * `VANTOR_REAL_AGENTS` is unset or empty. A small shell script starts Codex with its base
 * addresses turned to that service. The agent host is opened first, because the session needs its
 * user data folder. The session for the chosen provider is then made, selected and asked for its
 * status before it is entered among the host's providers.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, test, vi } from "vitest";
import type { AgentHostInputs } from "../../main/agent/turns/agent-host-inputs";
import { createChatGptSession } from "../../main/providers/codex/chatgpt-session";
import { createOpenAiApiSession } from "../../main/providers/codex/openai-api";
import { adapterOf } from "../../main/providers/provider-adapters";
import { createKeyring } from "../../main/security/keyring";
import { openAgentHost } from "../agent-host-stage";
import {
  type ModelItem,
  type ModelRequest,
  SIGNED_IN_FILE,
  startModelApi,
} from "./openai-responses";

const agents = process.env.VANTOR_REAL_AGENTS ?? "";

/** With the real Codex, in the folder of installed agents that `VANTOR_REAL_AGENTS` names. */
export const codexTest = test.skipIf(!agents);

/** The real Codex as a program that asks the services at this address in place of OpenAI's. */
export function realCodexProgram(folder: string, address: string): string {
  const program = join(folder, "codex");
  const settings = {
    openai_base_url: `${address}/v1`,
    chatgpt_base_url: `${address}/backend-api`,
  };
  // The single quotes are for the shell, and the double quotes inside make the value a TOML
  // string. With an address `A` the first option becomes `-c 'openai_base_url="A/v1"'`. Neither
  // the address nor the path of Codex may contain a single quote, which would end the quoting
  // early.
  const options = Object.entries(settings).map(([key, value]) => `-c '${key}="${value}"'`);
  const codex = join(agents, "node_modules", ".bin", "codex");
  writeFileSync(
    program,
    `#!/bin/sh
exec '${codex}' ${options.join(" ")} -c features.enable_request_compression=false "$@"
`,
  );
  chmodSync(program, 0o755);
  return program;
}

type Answer = (request: ModelRequest) => ModelItem[] | "hang" | Promise<ModelItem[]>;

/**
 * The agent host with the real Codex and a made-up model, in a git repository with the file
 * `a.txt`, "one". The user grants everything, deletions only with `letsDelete`.
 */
export async function openRealCodex(
  provider: "openai-api" | "openai-chatgpt",
  answer: Answer,
  inputs: Partial<AgentHostInputs> = {},
  letsDelete = false,
) {
  const api = await startModelApi(answer);
  vi.stubEnv("VANTOR_OPENAI_ADDRESS", api.address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const mayAll = async () => ({ readAllowed: true, writeAllowed: true });
  const stage = await openAgentHost({
    inputs: {
      openaiApiPermission: mayAll,
      chatgptPermission: mayAll,
      authorizeProjectAccess: async () => true,
      ...inputs,
    },
  });
  const { folder, userDataRoot } = stage;
  // This folder has to exist once the host is open, as git runs inside it. Nothing is committed,
  // so `a.txt` begins as an untracked file.
  const project = join(folder, "app");
  execFileSync("git", ["init", "--quiet"], { cwd: project });
  writeFileSync(join(project, "a.txt"), "one\n");

  const program = realCodexProgram(folder, api.address);
  const common = {
    userDataRoot,
    codexPath: () => program,
    onStatus: () => undefined,
    approveUnnamedChange: async () => false,
    approveDeletion: async () => letsDelete,
  };
  const home = join(userDataRoot, "codex-home");
  const openSession = async () => {
    if (provider === "openai-api") {
      const keyring = createKeyring({ userDataRoot, knownProjectIds: async () => [] });
      await keyring.create({ passphrase: "correct horse" });
      const session = createOpenAiApiSession({ ...common, keyring });
      await session.connect({ key: api.key });
      return session;
    }
    // `openExternal` does nothing here, so the signed-in state comes from this file, written
    // before the session is made.
    mkdirSync(home, { recursive: true });
    writeFileSync(join(home, "auth.json"), SIGNED_IN_FILE);
    return createChatGptSession({ ...common, openExternal: async () => undefined });
  };
  const session = await openSession();
  onTestFinished(session.stop);
  session.setSelected(true);
  await session.status();
  const require = Object.assign(() => session, { existing: () => session });
  // Changes the providers object in place, since the host was opened before there was a session.
  // `require` and its `existing` both give this same session.
  Object.assign(stage.inputs.providers, { [provider]: adapterOf(require, () => "Blocked") });
  stage.agent.choose();
  return { ...stage, api, project, session };
}
