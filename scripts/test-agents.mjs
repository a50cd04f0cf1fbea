// The tests with real agents and language servers, which `npm test` leaves out: what they need takes
// 1.2 GB. It is installed once; who deletes out-agents/ gets the newest versions.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { installBrowser, installPackages, installTools, requireNode } from "./needs.mjs";

const PROGRAMS = [
  "@openai/codex",
  "@anthropic-ai/claude-code",
  // As `CLAUDE_ACP_PINNED_VERSION` has it.
  "@agentclientprotocol/claude-agent-acp@0.83.0",
  // The last one that language servers can use.
  "typescript@5",
  "typescript-language-server",
  "pyright",
  "vscode-langservers-extracted",
];

const root = join(dirname(fileURLToPath(import.meta.url)), "..");
const programs = join(root, "out-agents");

requireNode();
installPackages();
installBrowser();
installTools({ git: "git", rg: "ripgrep" });
if (!existsSync(programs)) installPrograms();

run(process.execPath, ["scripts/build.mjs"]);
process.env.VANTOR_REAL_AGENTS = programs;
process.env.VANTOR_REAL_LANGUAGE_SERVERS = programs;
run("node_modules/.bin/vitest", ["run", "real"]);

function installPrograms() {
  console.log("Installing agents and language servers. This takes a minute, once.");
  const fresh = `${programs}-new`;
  rmSync(fresh, { recursive: true, force: true });
  mkdirSync(fresh);
  const options = ["--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"];
  run("npm", ["install", "--prefix", fresh, ...options, ...PROGRAMS]);
  // Puts the program for this machine in its place.
  run(process.execPath, [join(fresh, "node_modules/@anthropic-ai/claude-code/install.cjs")]);
  renameSync(fresh, programs);
}

function run(file, args) {
  const { status } = spawnSync(file, args, { cwd: root, stdio: "inherit" });
  if (status !== 0) process.exit(status ?? 1);
}
