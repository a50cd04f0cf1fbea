/*
 * Bundles a small TypeScript program with a linked source map, runs it in a Node process of its
 * own and compares the stack it prints.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";

test("a stack names the lines of the sources, and what has no map as it is", async () => {
  const folder = temporaryFolder();
  const source = join(folder, "thrower.ts");
  // The interface vanishes from the build, so the lines of source and bundle differ.
  writeFileSync(
    source,
    `import { nameSourceLines } from ${JSON.stringify(join(import.meta.dirname, "source-lines"))};
    interface Gone { without: "a trace" }

    nameSourceLines();
    [1].forEach(function fail() { console.log(new TypeError("No way").stack); });`,
  );
  const program = join(folder, "out/program.mjs");
  await build({
    entryPoints: [source],
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    sourcemap: "linked",
  });
  const [first, second, third] = execFileSync(process.execPath, [program], { encoding: "utf8" })
    .split("\n")
    .map((line) => line.trim());
  expect(first).toBe("TypeError: No way");
  // Column 47 is where "new TypeError" begins, counting the four spaces of indentation.
  expect(second).toBe(`at fail (${source}:5:47)`);
  // This frame has no file URL, so PLACE doesn't match it.
  expect(third).toBe("at Array.forEach (<anonymous>)");
});
