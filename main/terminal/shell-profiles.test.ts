/*
 * Checks how shells are found and how they become stored profiles. profilesOf gives a test its own
 * folder and a list of shells in place of the machine's: changing the list and calling refresh
 * plays a shell that was installed or removed, and calling create again plays a restart that
 * shares nothing with the first instance but the folder. The discovery tests instead pass the
 * platform, the environment and the check for files to discoverShells.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { type DiscoveredShell, discoverShells } from "./shell-discovery";
import { createShellProfiles } from "./shell-profiles";

/**
 * Cutting five characters takes off "/bin/", so the path has to begin with that for the name to be
 * right.
 */
const shell = (file: string): DiscoveredShell => ({ name: file.slice(5), file, args: ["-l"] });
const [bash, zsh, fish] = ["/bin/bash", "/bin/zsh", "/bin/fish"].map(shell) as [
  DiscoveredShell,
  DiscoveredShell,
  DiscoveredShell,
];

function profilesOf(...shells: DiscoveredShell[]) {
  const userDataRoot = temporaryFolder();
  const file = join(userDataRoot, "terminals.json");
  const machine = { shells };
  // Reads the list at the time of the call, so a test can replace machine.shells after the
  // profiles were created.
  const create = () => createShellProfiles({ userDataRoot, discover: () => machine.shells });
  return { file, machine, create, profiles: create() };
}

test("shells are found once, in the order of the machine", async () => {
  const { profiles, create } = profilesOf(bash, zsh);
  // Two calls at once have to agree, although neither finds a stored catalog to begin with.
  const [first, second] = await Promise.all([profiles.catalog(), profiles.catalog()]);
  expect(first).toEqual(second);
  // The ids are compared too, so a new instance has to come up with the same ones.
  expect(await create().catalog()).toEqual(first);
  expect(first.profiles.map(({ name, isDefault }) => [name, isDefault])).toEqual([
    ["bash", true],
    ["zsh", false],
  ]);
});

test("the default passes over what is disabled", async () => {
  const { profiles } = profilesOf(bash, zsh);
  const [first, second] = (await profiles.catalog()).profiles.map(({ id }) => id) as [
    string,
    string,
  ];
  await profiles.setDefault(second);
  expect((await profiles.catalog()).defaultProfileId).toBe(second);
  // The chosen default gives way to the first profile once it is disabled, and with both disabled
  // there is no default at all.
  expect((await profiles.setEnabled(second, false)).defaultProfileId).toBe(first);
  expect((await profiles.setEnabled(first, false)).defaultProfileId).toBeNull();
  await expect(profiles.setEnabled(randomUUID(), true)).rejects.toThrow(
    "Rejected terminal request",
  );
});

test("looking again keeps what the user chose for the shells that are still there", async () => {
  const { profiles, machine, file } = profilesOf(bash, zsh);
  const [, second] = (await profiles.catalog()).profiles.map(({ id }) => id);
  const zshId = second ?? "";
  await profiles.setPolicy(zshId, "allow");
  await profiles.setDefault(zshId);
  // bash goes, zsh stays and fish is new. zsh has to keep its id, its policy and its place as the
  // default, while fish starts with "ask".
  machine.shells = [zsh, fish];
  const { profiles: found, defaultProfileId } = await profiles.refresh();
  expect(found.map(({ name, agentPolicy }) => [name, agentPolicy])).toEqual([
    ["zsh", "allow"],
    ["fish", "ask"],
  ]);
  expect([found[0]?.id, defaultProfileId]).toEqual([zshId, zshId]);
  // Only those with a policy of their own have the key.
  expect(readFileSync(file, "utf8").match(/"agentPolicy"/g)).toHaveLength(1);
  // Now the default itself is gone and passes to fish, which keeps the id it got in the refresh
  // before. The policy of a profile that no longer exists reads as "block".
  machine.shells = [fish];
  expect((await profiles.refresh()).defaultProfileId).toBe(found[1]?.id);
  expect(await profiles.agentPolicy(zshId)).toBe("block");
});

/**
 * Valid as it stands, so that in the cases below the one changed field is what makes the file
 * unusable.
 */
const stored = { id: randomUUID(), name: "bash", executable: "/bin/bash", args: [] };

test.each([
  ["nine arguments", { args: Array(9).fill("-x") }],
  ["a long argument", { args: ["x".repeat(65)] }],
  ["no name", { name: "" }],
  ["a relative program", { executable: "bash" }],
  ["a drive with a slash", { executable: "C:/bash.exe" }],
])("a file with a profile that has %s is set aside", async (_case, change) => {
  const { profiles, file } = profilesOf(bash);
  writeFileSync(file, JSON.stringify({ profiles: [{ ...stored, ...change }] }));
  const { profiles: found } = await profiles.catalog();
  expect(found.map(({ name }) => name)).toEqual(["bash"]);
  // The shell found on the machine is called bash as well, so only the id tells that the stored
  // profile was not used.
  expect(found[0]?.id).not.toBe(stored.id);
  expect(existsSync(`${file}.bad`)).toBe(true);
});

test("what is merely odd in a file takes its default", async () => {
  // No shells are found here, so the one profile in the result can only come from the file.
  const { profiles, file } = profilesOf();
  const odd = { ...stored, agentPolicy: "perhaps" };
  const text = JSON.stringify({ defaultAgentPolicy: 1, defaultProfileId: "x", profiles: [odd] });
  writeFileSync(file, text);
  expect(await profiles.catalog()).toMatchObject({
    defaultAgentPolicy: "ask",
    defaultProfileId: stored.id,
    profiles: [{ enabled: true, agentPolicy: "ask", policyExplicit: false }],
  });
  // Reading fills in the defaults for the caller but must not write them back.
  expect(readFileSync(file, "utf8")).toBe(text);
});

test("a shell whose name no profile can have costs nobody the others", async () => {
  // The name has 100 characters. That shell alone is left out, and what was stored for bash must
  // still give the same catalog to a new instance.
  const { profiles, create } = profilesOf(shell(`/bin/${"x".repeat(100)}`), bash);
  const first = await profiles.catalog();
  expect(first.profiles).toHaveLength(1);
  expect(await create().catalog()).toEqual(first);
});

const found = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv, ...there: string[]) =>
  discoverShells({ platform, env, exists: (path) => there.includes(path) });

test("the user's own shell comes first", () => {
  const fishPath = "/usr/local/bin/fish";
  expect(found("linux", { SHELL: fishPath }, "/bin/sh", "/bin/bash", fishPath)).toEqual([
    { name: "fish", file: fishPath, args: ["-l"] },
    { name: "bash", file: "/bin/bash", args: ["-l"] },
    { name: "sh", file: "/bin/sh", args: ["-l"] },
  ]);
  // A SHELL that is not an absolute path is passed over, even though the check says that "zsh"
  // exists.
  expect(found("darwin", { SHELL: "zsh" }, "zsh", "/bin/zsh")).toHaveLength(1);
});

test("a shell is found once, also where a folder is a link", () => {
  const there = ["/usr/bin/zsh", "/bin/zsh", "/bin/sh", "/usr/bin/bash"];
  const shells = discoverShells({
    platform: "linux",
    env: { SHELL: "/usr/bin/zsh" },
    exists: (path) => there.includes(path),
    // Every folder leads to /usr/bin, so both paths of zsh are one place and the first one tried,
    // the user's own, is kept. sh is still reported under the path it was found by.
    realPath: () => "/usr/bin",
  });
  expect(shells.map(({ file }) => file)).toEqual(["/usr/bin/zsh", "/usr/bin/bash", "/bin/sh"]);
});

test("looking again leaves one profile of those for one shell, which the user uses", async () => {
  const folder = temporaryFolder();
  // The link leads back to its own folder, so both paths below name one place. No shell has to
  // exist there, since only the folder part is resolved.
  symlinkSync(folder, join(folder, "link"));
  const paths = [join(folder, "bash"), join(folder, "link", "bash")];
  const [own, other] = paths.map((file) => ({ name: "bash", file, args: [] }));
  if (!own || !other) throw new Error("no shells");
  const { profiles, machine } = profilesOf(own, other);
  const [first, second] = (await profiles.catalog()).profiles;
  // With the first profile disabled, the second is the one in use. It has to survive with its own
  // id and path although the machine now reports only the first path, and it becomes the default.
  await profiles.setEnabled(first?.id ?? "", false);
  machine.shells = [own];
  expect((await profiles.refresh()).profiles).toEqual([{ ...second, isDefault: true }]);
});

test("Windows shells are looked up on the path", () => {
  const pwsh = "C:\\ps\\pwsh.exe";
  // powershell.exe is in neither folder and is left out. The result follows the fixed order of the
  // known shells and not that of PATH, where the folder of cmd.exe comes first.
  expect(found("win32", { PATH: "C:\\one;C:\\ps" }, pwsh, "C:\\one\\cmd.exe")).toEqual([
    { name: "PowerShell", file: pwsh, args: ["-NoLogo"] },
    { name: "Command Prompt", file: "C:\\one\\cmd.exe", args: [] },
  ]);
});
