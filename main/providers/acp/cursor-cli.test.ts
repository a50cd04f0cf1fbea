import { expect, test } from "vitest";
import { type CursorPlace, cursorLaunchCandidates } from "./cursor-cli";

const BUNDLES =
  "/home/u/.config/Cursor/User/globalStorage/anysphere.cursor-agent-worker/agent-cli/.local/share/cursor-agent/versions";

/** A machine with these files. */
function machine(files: string[], more: Partial<CursorPlace> = {}): CursorPlace {
  return {
    platform: "linux",
    home: "/home/u",
    searchPath: "/opt/a::/opt/b",
    override: null,
    exists: (path) => files.includes(path),
    listFolder: (folder) => [
      ...new Set(
        files
          .filter((file) => file.startsWith(`${folder}/`))
          .map((file) => file.slice(folder.length + 1).split("/")[0] ?? ""),
      ),
    ],
    ...more,
  };
}

test("looks for Cursor's command line where the user would expect it first", () => {
  const files = [
    "/own/agent",
    "/opt/b/cursor-agent",
    "/opt/a/agent",
    "/usr/local/bin/agent",
    "/home/u/.local/bin/cursor-agent",
    `${BUNDLES}/2025.9.3-0a1b/cursor-agent`,
  ];
  const found = cursorLaunchCandidates(machine(files, { override: "/own/agent" }));
  expect(found.map(({ source, file }) => `${source} ${file}`)).toEqual([
    "custom /own/agent",
    "path /usr/local/bin/agent",
    "path /opt/a/agent",
    "path /opt/b/cursor-agent",
    "user-bin /home/u/.local/bin/cursor-agent",
    `bundle ${BUNDLES}/2025.9.3-0a1b/cursor-agent`,
  ]);
  const unusable = ["own/agent", "/own/agent\n", `/${"x".repeat(1024)}`];
  for (const override of unusable) {
    expect(cursorLaunchCandidates(machine([override], { override }))).toEqual([]);
  }
});

test("takes the newest version that Cursor keeps, with the runtime beside it", () => {
  const names = ["2025.10.3-0a", "2025.10.03-0b", "2025.9.30-ff", "2025.13.1-aa", "2026.1.1-a-b"];
  const files = [...names, "latest"].flatMap((name) => [
    `${BUNDLES}/${name}/node`,
    `${BUNDLES}/${name}/index.js`,
  ]);
  const folder = `${BUNDLES}/2025.10.3-0a`;
  expect(cursorLaunchCandidates(machine(files))).toEqual([
    { file: `${folder}/node`, args: [`${folder}/index.js`], source: "bundle" },
  ]);
});
