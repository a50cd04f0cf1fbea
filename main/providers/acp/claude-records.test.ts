/*
 * Notes sessions for two chats in a temporary home, then removes one chat and checks which
 * transcripts are left on disk.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createClaudeRecords } from "./claude-records";

test("a deleted chat takes its own sessions along, also after a restart", async () => {
  const home = temporaryFolder();
  const project = join(home, ".claude", "projects", "-app");
  mkdirSync(project, { recursive: true });
  const [first, second, other] = Array.from({ length: 3 }, () => {
    const id: string = randomUUID();
    const path = join(project, `${id}.jsonl`);
    writeFileSync(path, "My secret plan");
    return { id, path };
  });
  const file = join(home, "claude-sessions.json");
  const records = createClaudeRecords(file, home);
  // The first session comes twice on purpose: `note` leaves the list as it is for an id that it
  // already holds.
  for (const session of [first, second, first]) await records.note("chat", session?.id ?? "");
  await records.note("other chat", other?.id ?? "");
  // Not a UUID, so `note` drops it before it could become part of a path that `remove` deletes.
  await records.note("chat", "../../other");

  await createClaudeRecords(file, home).remove("chat");
  const isThere = [first, second, other].map((session) => existsSync(session?.path ?? ""));
  expect(isThere).toEqual([false, false, true]);
});
