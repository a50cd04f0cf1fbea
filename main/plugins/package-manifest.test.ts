/*
 * Checks package reading, the comparison of access between two versions and the version rules,
 * using real folders on disk. The package tests write a folder, read it through preparedPackage
 * and compare the listing, or expect undefined once the folder has been spoiled. The access test
 * feeds two listings read this way into newPrivileges, while the version tests work on plain
 * strings.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { writePackage } from "../../test/plugin-packages";
import { temporaryFolder } from "../../test/temporary-folder";
import { preparedPackage } from "./package-manifest";
import { newPrivileges } from "./plugin-access";
import { hostOk, newer, patchBump } from "./plugin-version";

const manifest = { id: "com.acme.tracker" };

test.each<[string, (folder: string) => void]>([
  ["no manifest", (folder) => rmSync(join(folder, "plugin.json"))],
  ["a manifest that is a list", (folder) => writeFileSync(join(folder, "plugin.json"), "[]")],
  ["no id", (folder) => writePackage(folder, {})],
  ["a folder as its entry", (folder) => enterAt(folder, ".")],
  ["an entry above its folder", (folder) => enterAt(folder, "../other/run.mjs")],
  [
    "a link out of its folder as its entry",
    (folder) => {
      // The target is a plain file on common Unix systems, so it's the way out of the folder that
      // gets refused and not a missing file.
      symlinkSync("/etc/passwd", join(folder, "linked"));
      enterAt(folder, "linked");
    },
  ],
  [
    "a link out of its folder as its manifest",
    (folder) => {
      const other = join(folder, "..", "other.json");
      // This manifest has an id and names an entry, so its content gives no reason to refuse it;
      // what counts is that plugin.json leads outside.
      writeFileSync(other, JSON.stringify({ ...manifest, entrypoint: { command: "run.mjs" } }));
      rmSync(join(folder, "plugin.json"));
      symlinkSync(other, join(folder, "plugin.json"));
    },
  ],
  [
    "a manifest too large to be parsed at once",
    (folder) => writePackage(folder, { ...manifest, description: "x".repeat(1024 * 1024) }),
  ],
])("a package with %s is none", async (_case, spoil) => {
  const folder = join(temporaryFolder(), "package");
  writePackage(folder, manifest);
  // The package has to be accepted first. Otherwise the undefined after spoiling could come from a
  // faulty setup and the case would prove nothing.
  expect(await preparedPackage(folder, "registry")).toMatchObject(manifest);
  spoil(folder);
  expect(await preparedPackage(folder, "registry")).toBeUndefined();
});

function enterAt(folder: string, command: string) {
  // The file above the folder really exists, so the case with "../other/run.mjs" can't pass merely
  // because its entry is missing.
  mkdirSync(join(folder, "../other"), { recursive: true });
  writeFileSync(join(folder, "../other/run.mjs"), "");
  writePackage(folder, { ...manifest, entrypoint: { command } });
}

test("a package says what it is in several ways", async () => {
  const folder = temporaryFolder();
  writePackage(folder, {
    ...manifest,
    publisher: { name: "Acme", trust_claim: "first-party" },
    capabilities: [
      { id: "issues.read" },
      { id: "issues.close", title: "", category: "Issues", risk: ["write", "read"] },
      { title: "Without an id" },
    ],
    connections: [{ type: "cloud", fields: [{ id: "region", enum: "eu", enum_values: ["eu"] }] }],
    permissions: { network: { domains: ["acme.example", 7] }, shell: "All" },
  });
  // The missing title becomes the id, but an empty one stays empty. Of the two risks the first is
  // taken, "write". An enum that is a string gives no values, although enum_values holds a list.
  // The domain 7 is dropped for not being a string, and shell stays "None" because only the
  // network is taken from a manifest's permissions.
  expect(await preparedPackage(folder, "registry")).toMatchObject({
    name: "com.acme.tracker",
    publisher: "Acme",
    verification: "vantor-first-party",
    minimum_vantor: "0.5.4",
    categories: ["Security & Secrets"],
    requires_connection: true,
    capabilities: [
      { id: "issues.read", title: "issues.read", group: "", risk: "read" },
      { id: "issues.close", title: "", group: "Issues", risk: "write" },
    ],
    connection_types: [
      { id: "cloud", title: "cloud", fields: [{ label: "region", enum_values: [] }] },
    ],
    permissions: { network: ["acme.example"], shell: "None" },
  });
  // A publisher given as a bare string can make no trust claim, so it ends as unverified.
  writePackage(folder, { ...manifest, publisher: "Acme" });
  expect(await preparedPackage(folder, "registry")).toMatchObject({
    publisher: "Acme",
    verification: "unverified",
  });
});

test("an update's new access is told line by line", async () => {
  const [before, after] = [temporaryFolder(), temporaryFolder()];
  const known = { id: "a", risk: "read" };
  const network = (...domains: string[]) => ({ permissions: { network: { domains } } });
  writePackage(before, { ...manifest, ...network("one.example"), capabilities: [known] });
  writePackage(after, {
    ...manifest,
    ...network("one.example", "two.example"),
    capabilities: [
      { ...known, risk: "write" },
      { id: "b", risk: "read" },
      { id: "c", title: "Close issues", risk: "write" },
      { id: "d", title: "", risk: "privileged" },
    ],
  });
  const [installed, offer] = await Promise.all(
    [before, after].map((folder) => preparedPackage(folder, "registry")),
  );
  if (!installed || !offer) throw new Error("Not read");
  // "one.example" was there before and "b" only reads, so neither gets a line. "c" is told by its
  // title, "d" by its id since its title is empty.
  expect(newPrivileges(installed, offer)).toEqual(["Network two.example", "Close issues", "d"]);
  const { permissions } = offer;
  // The offer is compared with a wider copy of itself, so capabilities and network cancel out and
  // only the three changed fields can add lines.
  const wider = { ...permissions, shell: "All", sockets: "Some", external_write_capabilities: 2 };
  expect(newPrivileges(offer, { ...offer, permissions: wider })).toEqual([
    "Shell execution",
    "Local sockets",
    "External write",
  ]);
});

// 1.2.10 over 1.2.9 fails if parts are compared as text instead of numbers. 1.3.0 is newer but no
// patch, as its middle part has changed. The last four pairs each hold a version that isn't three
// plain numbers, and such a pair has no newer side.
test.each([
  ["1.2.4", "1.2.3", { isNewer: true, isPatch: true }],
  ["1.2.10", "1.2.9", { isNewer: true, isPatch: true }],
  ["1.3.0", "1.2.9", { isNewer: true, isPatch: false }],
  ["1.2.3", "1.2.3-rc.1", { isNewer: false, isPatch: false }],
  ["1.2.3.9", "1.2.3", { isNewer: false, isPatch: false }],
  ["v2.0.0", "1.0.0", { isNewer: false, isPatch: false }],
  ["1.3", "1.2.0", { isNewer: false, isPatch: false }],
])("%s is offered over %s", (offer, installed, { isNewer, isPatch }) => {
  expect(newer(offer, installed)).toBe(isNewer);
  expect(patchBump(offer, installed)).toBe(isPatch);
  // Asked the other way round, the answer is no for each pair, also for those that can't be
  // compared at all.
  expect(newer(installed, offer)).toBe(false);
});

test("a host fits from the minimum on", () => {
  // An empty minimum asks for nothing and fits, and an equal version fits too. "0.5" and "x" can't
  // be compared, so they count as not fitting.
  const minimums = ["", "0.5.4", "0.5.5", "0.6.0", "0.5", "x"];
  const fitting = minimums.filter((minimum) => hostOk("0.5.5", minimum));
  expect(fitting).toEqual(["", "0.5.4", "0.5.5"]);
});
