import { linkSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createBrowserUploads } from "./browser-uploads";

const MIB = 1024 * 1024;
const PNG = Buffer.concat([Buffer.from("\x89PNG\0"), Buffer.alloc(9 * MIB)]);
/** Large, and the safeguard has nothing against it. */
const LINES = "All is well.\n".repeat(100_000);
const KEY = `-----BEGIN ${"PRIVATE"} KEY-----\nabc\n-----END ${"PRIVATE"} KEY-----\n`;

function setUp(files: Record<string, string | Buffer> = {}) {
  const folder = temporaryFolder();
  const at = (name: string) => join(folder, "app", name);
  mkdirSync(at("."), { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
  }
  const uploads = createBrowserUploads({
    userDataRoot: join(folder, "data"),
    safeguardPatterns: async () => ["*.plan"],
  });
  const authorize = (...names: string[]) => uploads.authorize(names.map(at), at("."));
  return { at, uploads, authorize };
}

const PROTECTED = "That file is protected and cannot be uploaded.";
const OUTSIDE = "File inputs accept only files inside an authorized project root.";
const SAFEGUARD = "Dozo Zodod blocks this file.";

test.each<[string, string | Buffer, string | undefined]>([
  ["notes.txt", "Hello", undefined],
  ["photo.png", PNG, undefined],
  [".git/config", "a", PROTECTED],
  [".Ssh/notes.txt", "a", PROTECTED],
  [".env.local", "a", PROTECTED],
  ["server.PEM", "a", PROTECTED],
  ["../other.txt", "a", OUTSIDE],
  ["../data/settings.txt", "a", OUTSIDE],
  [
    "a.zip",
    "\0",
    "Dozo Zodod cannot inspect this kind of file, so it cannot be uploaded from here.",
  ],
  ["log.txt", LINES, "The text file is too large for Dozo Zodod to inspect."],
  [
    "a.txt",
    "x".repeat(2049),
    "Dozo Zodod cannot inspect a file with very long lines, so it cannot be uploaded from here.",
  ],
  ["a.txt", KEY, SAFEGUARD],
  ["next.plan", "a", SAFEGUARD],
  ["large.png", Buffer.alloc(10 * MIB + 1), "The file is too large to upload from here."],
])("an agent may upload %s: %#", async (name, content, refusal) => {
  const { authorize } = setUp({ [name]: content });
  if (refusal) await expect(authorize(name)).rejects.toThrow(refusal);
  else expect(await authorize(name, name)).toHaveLength(1);
});

test("no link leads to another file, and a call has its limits", async () => {
  const { at, uploads, authorize } = setUp({
    "a.png": PNG,
    "b.png": Buffer.concat([PNG, PNG.subarray(0, 1)]),
    "c.png": PNG.subarray(0, 8 * MIB),
    "plain.txt": "a",
    "../secret.txt": "a",
  });
  symlinkSync(at("../secret.txt"), at("inside.txt"));
  symlinkSync(at("plain.txt"), at("id_rsa"));
  await expect(authorize("inside.txt")).rejects.toThrow(OUTSIDE);
  await expect(authorize("id_rsa")).rejects.toThrow(PROTECTED);
  linkSync(at("plain.txt"), at("twice.txt"));
  await expect(authorize("twice.txt")).rejects.toThrow("Only ordinary files can be uploaded.");
  await expect(authorize("a.png", "b.png", "c.png")).rejects.toThrow(
    "too large to upload together",
  );
  await expect(authorize(...Array(6).fill("a.png"))).rejects.toThrow("At most 5 files");
  await expect(authorize()).rejects.toThrow("at least one authorized project file");
  await expect(uploads.authorize([at("a.png")], undefined)).rejects.toThrow(OUTSIDE);
});
