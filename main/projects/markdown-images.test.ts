/*
 * Loads pictures for a Markdown document from a project on disk that is built anew for each call.
 * The files are chosen so that name and content disagree, sizes lie on both sides of the limit,
 * and a link leads out of the project. Paths go through the real resolveInside, so the refusals of
 * both modules are tested together.
 */
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { loadMarkdownImage } from "./markdown-images";
import { resolveInside } from "./root-jail";

/**
 * The signature of a PNG and one more byte. It is no complete picture, but only the start is
 * looked at.
 */
const PNG = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 1]);
const LIMIT = 8 * 1024 * 1024;

function load(target: string, documentPath = "docs/guide/a.md") {
  const base = temporaryFolder();
  const root = join(base, "project");
  mkdirSync(join(root, "docs/guide"), { recursive: true });
  mkdirSync(join(root, "assets"));
  const write = (name: string, content: string | Buffer) =>
    writeFileSync(join(root, name), content);
  write("assets/logo.png", PNG);
  // The bytes of a JPEG under the name of a PNG: the expected type is image/jpeg.
  write("docs/guide/my photo.png", Buffer.from([255, 216, 255]));
  write("docs/guide/a.gif", "GIF89a…");
  // The four bytes after RIFF include a line feed, which a "." in a pattern matches only with the
  // `s` flag.
  write("docs/guide/a.webp", "RIFF\n\r\0\0WEBP");
  write("docs/guide/what?.png", PNG);
  write("docs/guide/icon.svg", "<svg/>");
  write("docs/guide/empty.png", "");
  for (const [name, size] of [
    ["limit", LIMIT],
    ["large", LIMIT + 1],
  ] as const) {
    write(`docs/guide/${name}.png`, PNG);
    // Growing a file this way fills it with zeros, so the signature stays in front and only the
    // size decides. Exactly 8 MiB is still shown, one byte more is not.
    truncateSync(join(root, `docs/guide/${name}.png`), size);
  }
  writeFileSync(join(base, "secret.png"), PNG);
  symlinkSync("../../../secret.png", join(root, "docs/guide/link.png"));
  const resolve = ({ relativePath }: { relativePath: string }) => resolveInside(root, relativePath);
  return loadMarkdownImage(resolve, { rootId: "", documentPath, target });
}

test.each([
  ["../../assets/logo.png", "image/png"],
  ["./my%20photo.png", "image/jpeg"],
  ["a.gif", "image/gif"],
  ["a.webp", "image/webp"],
  ["limit.png", "image/png"],
])("shows %s as %s", async (target, type) => {
  const result = await load(target);
  expect(result.available && result.dataUrl.startsWith(`data:${type};base64,`)).toBe(true);
});

test("finds pictures beside a document whose path came with backslashes", async () => {
  const result = await load("logo.png", "assets\\a.md");
  expect(result).toEqual({
    available: true,
    dataUrl: `data:image/png;base64,${PNG.toString("base64")}`,
  });
});

// Several of these name files that exist, such as "what?.png" and the secret beside the project,
// so they show a refusal and not just a missing file. "a%.png" can't be decoded, which throws
// inside and must still end in the plain answer.
test.each([
  "",
  "what%3F.png",
  "icon.svg",
  "empty.png",
  "large.png",
  "link.png",
  "missing.png",
  "../../../secret.png",
  "/etc/hosts",
  "%2Fetc/hosts",
  "..\\a.gif",
  "https://example.com/a.png",
  "a%.png",
  "a.gif\n",
])("does not show %j", async (target) => {
  expect(await load(target)).toEqual({ available: false });
});
