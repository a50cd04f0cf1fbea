/*
 * Runs the real inventory against shell scripts in a temporary home and a local server in place of
 * the registries. machine must come first: it sets the environment and makes the folder into which
 * publish puts its npm. The tests then scan or update and read the rows, covering what is shown of
 * an output, how versions compare and are remembered, and when a tool's own updater is used.
 */
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ToolInventorySnapshot } from "../../../common/tool-inventory";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createToolInventoryService } from "./tool-inventory";
import { updateState } from "./tool-versions";

/** A machine on which only these scripts are installed, each told by its path below the home. */
function machine(scripts: Record<string, string>) {
  const home = temporaryFolder();
  for (const [path, script] of Object.entries(scripts)) {
    const file = join(home, path);
    // Several scripts share one folder, so it may already exist.
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `#!/bin/sh\n${script}\n`);
    chmodSync(file, 0o755);
  }
  // On POSIX systems homedir() follows HOME, so both the search and the working folder of the
  // commands move into the temporary home.
  vi.stubEnv("HOME", home);
  // The system folders stay, since the scripts need programs such as cat. Tools really installed
  // there may therefore turn up in a scan, so their rows can differ between machines.
  vi.stubEnv("PATH", `${join(home, "bin")}:/usr/bin:/bin`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const opened: string[] = [];
  const inventory = createToolInventoryService({
    appFolder: home,
    resourcesFolder: home,
    codexPath: () => null,
    cursorPath: () => null,
    openExternal: (url) => opened.push(url),
  });
  return { home, inventory, opened };
}

/** What the registries answer, by path. Others know nothing. The machine's npm names its own. */
async function publish(home: string, answers: Record<string, unknown>) {
  const server = createServer(({ url = "" }, response) => {
    // The url is compared as it was sent, still encoded, which is why the keys for scoped packages
    // contain %2F.
    const answer = answers[url];
    response.writeHead(answer ? 200 : 404).end(JSON.stringify(answer ?? {}));
  });
  // Port 0 lets the system pick a free one, so the address can be read only after listening has
  // begun.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The warning comes before the address to show that npmRegistry picks the address out of other
  // words. For any other arguments, such as --version, the test in brackets fails and the script
  // ends with an error.
  const npm = `#!/bin/sh\necho "npm warn old"; [ "$*" = "config get registry" ] && echo ${address}/npm/`;
  writeFileSync(join(home, "bin/npm"), npm, { mode: 0o755 });
  // Taken back by the unstubAllEnvs that machine has registered.
  for (const name of ["GITHUB", "NODE"]) vi.stubEnv(`VANTOR_${name}_ADDRESS`, address);
}

const row = ({ tools }: ToolInventorySnapshot, id: string) => tools.find((each) => each.id === id);

test("tells which tools are installed, and shows no line that may hold a secret", async () => {
  // Of the lines of muse the first looks like a secret and the second is empty, so the third is
  // shown, trimmed to "muse 1.2". The script named agent stands for Cursor by the second of its
  // command names.
  const { home, inventory } = machine({
    "bin/muse": 'echo "using bearer abc"; echo; echo " muse 1.2 "; echo more',
    "bin/copilot": 'echo "copilot 3.0"; exit 1',
    "bin/aws": 'echo "aws-cli/2.1" >&2',
    "bin/agent": "echo 2026.01",
  });
  const snapshot = await inventory.scan(false);
  // Tools that are not installed have a row too, in the order of the definitions.
  expect(snapshot.tools.map(({ id }) => id).join(" ")).toBe(
    "claude codex cursor muse aws copilot acp-claude acp-codex git rg node npm",
  );
  expect(row(snapshot, "muse")).toMatchObject({
    path: join(home, "bin/muse"),
    installed: "muse 1.2",
    status: "Observed",
    update: "Not checked",
    canUpdate: false,
  });
  // It printed a version but ended with code 1, so its output does not count.
  expect(row(snapshot, "copilot")).toMatchObject({ installed: "", status: "Unknown" });
  // Written to the error stream, which is read as well.
  expect(row(snapshot, "aws")).toMatchObject({ installed: "aws-cli/2.1" });
  expect(row(snapshot, "cursor")).toMatchObject({ installed: "2026.01" });
  expect(row(snapshot, "codex")).toMatchObject({ path: "", status: "Unavailable" });
});

test("compares with what is published, and remembers it", async () => {
  const { home, inventory } = machine({
    "bin/claude": "echo '2.10.0 (Claude Code)'",
    "bin/aws": "echo aws-cli/2.9.1 Python/3.1",
    "bin/copilot": "echo 1.0.0",
    "bin/claude-agent-acp": "echo 0.83.0",
  });
  // The numbers are chosen so that comparing them as text would go wrong: 2.10.0 is later than
  // 2.9.0. The tag "release" is no version and is passed over, and Node's 99.0.0 gives way to
  // 98.0.0 because it has no long support. Nothing is published for copilot.
  await publish(home, {
    "/npm/@agentclientprotocol%2Fclaude-agent-acp/latest": { version: "0.101.0" },
    "/npm/@anthropic-ai%2Fclaude-code/latest": { version: "2.9.0" },
    "/repos/aws/aws-cli/tags": [{ name: "release" }, { name: "v2.10.0" }],
    "/dist/index.json": [
      { version: "v99.0.0", lts: false },
      { version: "v98.0.0", lts: "Iron" },
    ],
  });
  const states = async (checkLatest: boolean) => {
    const snapshot = await inventory.scan(checkLatest);
    return ["claude", "aws", "copilot", "node"].map((id) => {
      const { latest, update } = row(snapshot, id) ?? {};
      return `${latest}: ${update}`;
    });
  };
  const known = ["2.9.0: Up to date", "2.10.0: Update available", ": Unknown"];
  expect((await states(true)).slice(0, 3)).toEqual(known);
  // This scan asks no registry; it shows what the one before it learned.
  expect((await states(false)).slice(0, 3)).toEqual(known);
  // Only the published version is checked, since whether node is installed depends on the machine.
  expect((await states(false))[3]).toMatch(/^98\.0\.0: /);
  // Vantor works with no later one.
  const adapter = row(await inventory.scan(false), "acp-claude");
  expect(adapter).toMatchObject({ latest: "0.101.0", update: "Up to date" });
});

test("updates only what can safely update itself", async () => {
  // Called with "update", the script writes 3.0 to a file, from which it then tells its version.
  // So 3.0 can appear only if the updater ran and the tool was probed again afterwards.
  const { home, inventory, opened } = machine({
    "bin/claude": 'if [ "$1" = update ]; then echo 3.0 > "$HOME/version"; fi; cat "$HOME/version"',
    version: "",
    "bin/aws": "echo 1.0",
  });
  // With no answers every look-up gets a 404, and the scans that follow an update stay on this
  // machine.
  await publish(home, {});
  const updated = await inventory.update("claude");
  expect(updated.message).toBe(
    "Claude Code updater finished; installed and latest versions were refreshed.",
  );
  expect(row(updated.snapshot, "claude")?.installed).toBe("3.0");
  expect(opened).toEqual([]);

  // The definition of aws has no updater, so its guidance is opened instead.
  expect((await inventory.update("aws")).message).toMatch(/^Opened installation guidance for AWS/);
  expect(opened).toEqual([row(updated.snapshot, "aws")?.updateInstructions]);
  await expect(inventory.update("python")).rejects.toThrow("Rejected tool update");
});

test("is not held up by a published version of nothing but digits", () => {
  expect(updateState("1.0", "0".repeat(1_000_000))).toBe("Unknown");
});
