/*
 * Feeds an ended turn a long random run of late reports and checks that it stays over, then that
 * an accepted turn starts it again.
 */
import { expect, test } from "vitest";
import { followTurn, NO_TURN, runs, type TurnReport } from "./turn-course";

/**
 * Sending, undoing and notices of a turn at work are left out, as those may leave the ended stage.
 */
const LATE: TurnReport[] = [
  { from: "continued" },
  { from: "notice", text: "Completed" },
  { from: "notice", text: "Some words of a provider" },
  { from: "told", status: "working" },
  { from: "activity", signal: { op: "generating" } },
  { from: "activity", signal: { op: "finish", phase: "Completed" } },
  { from: "cancelled" },
  { from: "answer", isRunning: true },
  { from: "answer", isRunning: false },
  { from: "refusal", text: "That conversation is already working." },
  { from: "stored", outcome: null, interrupted: false, atStart: false },
  { from: "stored", outcome: "failed", interrupted: false, atStart: true },
  { from: "project", isMissing: true },
];

test("nothing but a new beginning wakes a turn that has ended", () => {
  // The seed is part of the failure message, so a failing order can be replayed by setting it
  // here.
  const seed = Math.floor(Math.random() * 2 ** 31);
  let random = seed;
  const next = (count: number) => {
    // The product stays below 2 ** 53, so the remainder is exact.
    random = (random * 48271) % 2147483647;
    return random % count;
  };
  const begun = followTurn(NO_TURN, { from: "sent" }, 0);
  expect(runs(begun)).toBe(true);
  let course = followTurn(begun, { from: "notice", text: "Failed" }, 1);
  for (let step = 0; step < 500; step += 1) {
    const report = LATE[next(LATE.length)] ?? LATE[0];
    if (report) course = followTurn(course, report, step);
    // Checked after each report, which names the very step that woke the turn.
    expect(course.stage, `seed ${seed}, step ${step}, ${JSON.stringify(report)}`).toBe("over");
  }
  expect(runs(followTurn(course, { from: "notice", text: "Turn accepted" }, 500))).toBe(true);
});
