/*
 * Checks that a conversation keeps one token across its turns, and that the token finds a grant
 * only while a turn runs.
 */
import { expect, test } from "vitest";
import { createTurnGrants, type TurnGrant } from "./turn-grants";

const grant = (conversationId: string, jobId: string): TurnGrant => ({
  conversationId,
  jobId,
  mode: "execute",
  projectId: null,
  projectRoots: [],
  readableRoots: [],
  writableRoots: [],
  signal: new AbortController().signal,
});

test("a conversation's token stands for its running turn and for nothing between two turns", () => {
  const grants = createTurnGrants();
  const first = grants.begin(grant("a", "a#1"));
  const other = grants.begin(grant("b", "b#1"));
  expect(other.token).not.toBe(first.token);

  // Stopping empties the entry but keeps the token, which is why the second turn gets the same
  // one.
  first.stop();
  expect(grants.find(first.token)).toBeUndefined();
  const second = grants.begin(grant("a", "a#2"));
  expect(second.token).toBe(first.token);
  // Whoever ends late ends only its own turn.
  first.stop();
  expect(grants.find(first.token)).toMatchObject({ jobId: "a#2" });
  expect(grants.find(other.token)).toMatchObject({ jobId: "b#1" });
});
