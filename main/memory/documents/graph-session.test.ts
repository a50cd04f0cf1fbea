/*
 * Tests how a stored graph session is repaired field by field, and how it survives on disk. The
 * first test feeds raw values to the parser; the second goes through real files in a temporary
 * folder.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { emptyMemoryGraphSession } from "../../../common/memory-graph";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createMemoryGraphSession, parseMemoryGraphSession } from "./graph-session";

test.each<[unknown, object]>([
  [null, {}],
  ["text", {}],
  [
    { hours: 36.9, scale: 50 },
    { hours: 36, scale: 50 },
  ],
  [{ hours: -5, panX: "1" }, {}],
  [{ hours: "168", positions: [] }, {}],
  [{ expanded: ["b", "A", " ", 3], hiddenKinds: "plan" }, { expanded: ["b", "A"] }],
  [
    { positions: { a: { x: 1, y: 2, z: 3 }, b: { x: "1", y: 2 }, "toggle:a": { x: 1, y: 2 } } },
    { positions: { a: { x: 1, y: 2 } } },
  ],
])("makes a session of %j", (value, expected) => {
  // The table names only what differs from the empty session, so this also checks that each other
  // field falls back to its default.
  expect(parseMemoryGraphSession(value)).toEqual({ ...emptyMemoryGraphSession(), ...expected });
});

test("keeps the session over a restart, and sets aside a file that is not its own", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "memory-graph.json");
  const session = { ...emptyMemoryGraphSession(), hours: 168, expanded: ["b", "A"] };
  // Writing and reading use separate instances, so what comes back has gone through the file.
  await createMemoryGraphSession(folder).set(session);
  expect(await createMemoryGraphSession(folder).get()).toEqual({
    ...session,
    expanded: ["A", "b"],
  });
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ schemaVersion: 1, hours: 168 });

  for (const broken of ['{"schemaVersion":2}', "{", "null"]) {
    writeFileSync(path, broken);
    expect(await createMemoryGraphSession(folder).get()).toEqual(emptyMemoryGraphSession());
  }
  // One entry for each of the three broken texts: none has replaced another.
  expect(readdirSync(folder)).toHaveLength(3);
});
