import { appendFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createLineWriter } from "./transcript-files";

vi.mock("node:fs", async (load) => {
  const fs = await load<typeof import("node:fs")>();
  return { ...fs, writeFileSync: vi.fn(fs.writeFileSync) };
});

test("a full disk costs the lines that find no room, and leaves no file open", () => {
  const path = join(temporaryFolder(), "lines");
  const writer = createLineWriter(path, () => undefined);
  writer.append("first");
  appendFileSync(path, "to");

  const open = readdirSync("/dev/fd").length;
  const write = vi.mocked(writeFileSync);
  const whole = write.getMockImplementation();
  write.mockImplementation(() => {
    throw new Error("ENOSPC");
  });
  for (let line = 0; line < 100; line += 1) expect(() => writer.append("lost")).toThrow("ENOSPC");
  expect(readdirSync("/dev/fd").length).toBeLessThan(open + 50);

  if (whole) write.mockImplementation(whole);
  writer.append("last");
  writer.stop();
  expect(readFileSync(path, "utf8")).toBe("first\nto\nlast\n");
});
