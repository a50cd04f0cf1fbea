/*
 * Writes metadata into real temporary project folders and checks the identity that
 * `readProjectIdentity` makes of it. One test covers the shapes the reader understands. The others
 * cover the fallback to the folder's name, with or without an error text, and the cases where the
 * call itself must reject.
 */
import { mkdirSync, rmdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { readProjectIdentity } from "./project-metadata";

/** A project folder called "shop" with this metadata file. */
function projectWith(metadata?: string) {
  // The fixed last part of the path is the name that the fallback is expected to give.
  const folder = join(temporaryFolder(), "shop");
  mkdirSync(join(folder, ".vantor"), { recursive: true });
  // Without metadata the `.vantor` folder exists but is empty, which is the case "no file". An
  // empty string would still write a file.
  if (metadata !== undefined) writeFileSync(join(folder, ".vantor/project.yaml"), metadata);
  return folder;
}

test("reads the whole file", async () => {
  // The line ends are turned into CRLF, so each line reaches the reader with a trailing carriage
  // return that it has to strip.
  const identity = await readProjectIdentity(
    projectWith(
      `# A comment
schemaVersion: 1
projectId: acme.shop
displayName: "The \\"Shop\\" \\\\ Acme"
repoRemote: git@example.com:acme/shop.git
archetypeId: 'web'
unknown: ignored
environments:
  - id: live
    name: Live: Europe
    kind: production
    skillReferences:
      - deploy
      - "roll back"
    accessReference: live-access
      - not a skill any more
  - id: test
    name: Test
maintenanceProfileId: weekly
`.replaceAll("\n", "\r\n"),
    ),
  );
  // Double quotes are removed and their escapes resolved, while single quotes stay part of the
  // value. A field splits at its first colon, so "Live: Europe" survives. The line after
  // `accessReference` is no skill, because that field has ended the list.
  expect(identity).toMatchObject({
    logicalProjectId: "acme.shop",
    displayName: 'The "Shop" \\ Acme',
    hasRegistry: true,
    registryError: null,
    registry: {
      schemaVersion: 1,
      repoRemote: "git@example.com:acme/shop.git",
      archetypeId: "'web'",
      maintenanceProfileId: "weekly",
      environments: [
        {
          id: "live",
          name: "Live: Europe",
          kind: "production",
          accessReference: "live-access",
          skillReferences: ["deploy", "roll back"],
        },
        { id: "test", name: "Test", skillReferences: [] },
      ],
    },
  });
});

const INVALID_REFERENCE = "Project metadata contains an invalid identifier or reference.";

// Each case has a name, the file's text and the expected error. The long id is one character over
// the limit of 2048. The last case is 13 characters over the limit for the whole text, but well
// below the limit in bytes, so it is caught after reading.
test.each([
  ["no file", undefined, null],
  [
    "another version",
    "schemaVersion: 2.5\nprojectId: a",
    "Unsupported project metadata schemaVersion.",
  ],
  [
    "a version that is no number",
    "schemaVersion: x\nprojectId: a",
    "Unsupported project metadata schemaVersion.",
  ],
  ["no project id", "displayName: Shop", INVALID_REFERENCE],
  ["a text over the limit", `projectId: ${"x".repeat(2049)}`, INVALID_REFERENCE],
  ["a line break inside a text", "projectId: a\rb", INVALID_REFERENCE],
  [
    "an environment without a name",
    "projectId: a\n  - id: e",
    "Project environment metadata is invalid.",
  ],
  [
    "two environments with one id",
    "projectId: a\n  - id: e\n    name: E\n  - id: e\n    name: F",
    "Project environment metadata is invalid.",
  ],
  ["too much text", `projectId: a\n${"#".repeat(256 * 1024)}`, "Project metadata is too large."],
])("goes by the folder's name with %s", async (_case, metadata, registryError) => {
  // Compares the whole identity: a fault in one environment discards the valid project id with it.
  expect(await readProjectIdentity(projectWith(metadata))).toEqual({
    logicalProjectId: "shop",
    displayName: "shop",
    hasRegistry: false,
    registryError,
    registry: null,
  });
});

test("goes by the folder's name when something else is called .vantor", async () => {
  const folder = projectWith();
  const shop = { logicalProjectId: "shop", registryError: null };
  rmdirSync(join(folder, ".vantor"));
  writeFileSync(join(folder, ".vantor"), "");
  // Looking for a file below a plain file fails with ENOTDIR, which counts as having no metadata
  // as long as the project itself is a folder.
  expect(await readProjectIdentity(folder)).toMatchObject(shop);
  // Here the project's own path is a plain file, so the same error code has to come through.
  await expect(readProjectIdentity(join(folder, ".vantor"))).rejects.toThrow("ENOTDIR");
});

test("does not read an endless device that the file links to", async () => {
  const folder = projectWith();
  symlinkSync("/dev/zero", join(folder, ".vantor/project.yaml"));
  // The link is followed and its target checked before any reading; otherwise this call would not
  // end.
  await expect(readProjectIdentity(folder)).rejects.toThrow("not a file");
});
