import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAgentHost } from "../../test/agent-host-stage";
import {
  lastInput,
  type ModelItem,
  type ModelRequest,
  patch,
  say,
  startModelApi,
} from "../../test/fakes/openai-responses";
import { createOpenAiApiSession } from "./openai-api";
import { adapterOf } from "./provider-sessions";

const agents = process.env.VANTOR_REAL_AGENTS ?? "";
const codex = join(agents, "node_modules", ".bin", "codex");
/** They need the real Codex, in the folder that the variable names. */
const realTest = test.skipIf(!agents);

async function open(answer: (request: ModelRequest) => ModelItem[] | "hang") {
  const api = await startModelApi(answer);
  vi.stubEnv("VANTOR_OPENAI_ADDRESS", api.address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const stage = await openAgentHost();
  const program = join(stage.folder, "codex");
  writeFileSync(
    program,
    `#!/bin/sh\nexec ${codex} -c 'openai_base_url="${api.address}/v1"' "$@"\n`,
  );
  chmodSync(program, 0o755);
  const project = join(stage.folder, "app");
  execFileSync("git", ["init", "--quiet"], { cwd: project });
  writeFileSync(join(project, "a.txt"), "one\n");

  const session = createOpenAiApiSession({
    userDataRoot: stage.userDataRoot,
    codexPath: () => program,
    keyring: keyringWith(api.key),
    approveUnnamedChange: async () => false,
    onStatus: () => undefined,
  });
  session.setSelected(true);
  onTestFinished(session.stop);
  Object.assign(stage.inputs.providers, {
    "openai-api": adapterOf(
      Object.assign(() => session, { existing: () => session }),
      () => "",
    ),
  });
  stage.agent.choose();
  return { ...stage, api, project, session };
}

function keyringWith(key: string) {
  return {
    isUnlocked: () => true,
    status: async () => ({ state: "unlocked" }),
    copySecretForOperation: () => Buffer.from(key),
    put: async () => undefined,
    delete: async () => undefined,
  } as never;
}

realTest("edits a project", { timeout: 60_000 }, async () => {
  const stage = await open((request) =>
    lastInput(request).role === "user"
      ? [say("On it.\nNow"), patch("*** Update File: a.txt", "@@", "-one", "+two")]
      : [say("Done.")],
  );
  stage.inputs.openaiApiPermission = async () => ({ readAllowed: true, writeAllowed: true });
  stage.inputs.authorizeProjectAccess = async () => true;
  await stage.host.send({ mode: "execute", text: "Change a.txt" });
  await stage.settled();
  expect(readFileSync(join(stage.project, "a.txt"), "utf8")).toBe("two\n");
  expect(existsSync(join(stage.userDataRoot, "codex-api-home", "auth.json"))).toBe(false);
});
