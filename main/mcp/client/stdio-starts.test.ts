/*
 * Runs real shell commands as servers and watches the folders they are started in to see what is
 * still there. Turns wait only 100 ms, so a first start is always missed and the tests can follow
 * it: it goes on in the background, is taken over by the next turn, or ends once its connection is
 * no longer wanted.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createStdioStarts } from "./stdio-starts";

/**
 * The half second outlasts a turn's wait, and the file `up` shows that the server has got past it.
 */
const command = ["/bin/sh", "-c", "sleep 0.5; echo mcp-ready; touch up; exec sleep 60"];
const saved = { id: "1", command, enabled: true };

test("a server that always needs long misses the first turn only", async () => {
  const userData = temporaryFolder();
  const { open } = createStdioStarts(userData, async () => [saved], 100);
  const known = new Set<string>();
  /** The user reads for a while before the next message. */
  async function oneMoreIsUp() {
    const files = () => readdirSync(userData, { recursive: true }).map(String);
    const isNew = (path: string) => path.endsWith("/up") && !known.has(path);
    // Each start gets a folder with a new name, so a path not seen before belongs to a newer
    // start.
    known.add(await vi.waitUntil(() => files().find(isNew), { timeout: 20_000 }));
  }

  expect(await open("1", command)).toBe("starting");
  // Stopping a server that was taken over starts the next one ahead, so the second turn finds one
  // too.
  for (const _turn of [1, 2]) {
    await oneMoreIsUp();
    const server = await open("1", command);
    if (typeof server !== "object") throw new Error("The turn has no server");
    server.stop();
  }
  await oneMoreIsUp();
  // Another command takes the place of the one that waits, which ends.
  await open("1", ["/bin/true"]);
  await expect.poll(() => readdirSync(join(userData, "mcp-servers"))).toEqual([]);
});

test.each([
  ["removed", []],
  ["switched off", [{ ...saved, enabled: false }]],
  ["changed", [{ ...saved, command: ["/bin/true"] }]],
])("no server waits for a turn once its connection was %s", async (_case, changed) => {
  const userData = temporaryFolder();
  const store = { connections: [saved] };
  const starts = createStdioStarts(userData, async () => store.connections, 100);
  const running = () => readdirSync(join(userData, "mcp-servers"));
  expect(await starts.open("1", command)).toBe("starting");
  // `open` has made the folder before it answers, so no polling is needed.
  expect(running()).toHaveLength(1);
  store.connections = changed;
  await starts.endUnwanted();
  // A folder goes only after its process has ended, which may be later than `endUnwanted` returns.
  await expect.poll(running).toEqual([]);

  // Nor when it was changed while a turn waited for it.
  expect(await starts.open("1", command)).toBe("starting");
  // The store still holds the changed list, and `leaveToNextTurn` checks it right after keeping
  // the start.
  await expect.poll(running).toEqual([]);
});
