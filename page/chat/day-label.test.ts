/*
 * Checks the wording of a day, from invalid dates to other years.
 */
import { expect, test } from "vitest";
import { agentDayLabel } from "./day-label";

/**
 * Just after midnight, 23:59 is only six minutes ago but still "Yesterday".
 */
const now = new Date(2026, 4, 20, 0, 5);

test.each([
  [new Date(0), "Recent"],
  [new Date(Number.NaN), "Recent"],
  [new Date(2026, 4, 20, 23), "Today"],
  [new Date(2026, 4, 19, 23, 59), "Yesterday"],
  [new Date(2026, 4, 17), "Sunday"],
  [new Date(2026, 4, 10), "May 10"],
  [new Date(2026, 4, 21), "May 21"],
  [new Date(2025, 11, 31), "December 31, 2025"],
])("%s is %s", (when, label) => {
  expect(agentDayLabel(when, now)).toBe(label);
});
