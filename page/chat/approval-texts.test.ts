/*
 * Pins the wording of the approval texts and the rules that choose between them, by passing small
 * made-up cards to the pure functions. No page or main process is needed.
 */
import { expect, test } from "vitest";
import type { ApprovalCard } from "../../common/approvals";
import {
  approvalReceiptText,
  approvalScopeChoice,
  approvalTitle,
  showsApprovalArguments,
} from "./approval-texts";

/**
 * The cast lets a case name just the fields it is about. Fields left out are undefined, which the
 * functions read as not set.
 */
const card = (more: Partial<ApprovalCard>) =>
  ({ capability: "x", connection: "#db", actionClass: "query", ...more }) as ApprovalCard;

// The name "constructor" is inherited by plain objects, so a simple lookup in the tables would
// find a function. This case holds the lookup to own keys.
test.each([
  [{ capability: "vantor_ssh" }, "Approve SSH command on #db (query)?"],
  [{ capability: "vantor_query" }, "Approve Database query on #db (query)?"],
  [{ capability: "constructor" }, "Approve Broker operation on #db (query)?"],
  [
    { capability: "browser.observe" },
    "Let this agent read the shared browser tab? Allow or Block.",
  ],
])("asks for %j: %s", (more, title) => {
  expect(approvalTitle(card(more))).toBe(title);
});

// The first case shows that `perCall` wins even while a job could take the choice.
test.each([
  [{ jobScopeAvailable: true, perCall: true } as const, undefined],
  [{ jobScopeAvailable: false }, { enabled: false, label: "Apply choice to this job" }],
  [
    { jobScopeAvailable: true },
    { enabled: true, title: "Repeat this choice for query on #db until this job ends." },
  ],
  [
    { jobScopeAvailable: true, toolName: "t" },
    { title: "Remember this decision for this tool during this job (t on #db)." },
  ],
])("offers a scope for %j: %j", (more, choice) => {
  const offered = approvalScopeChoice(card(more));
  // `toMatchObject` compares the listed fields alone, so a case may leave out `label` or
  // `enabled`.
  if (choice) expect(offered).toMatchObject(choice);
  else expect(offered).toBeUndefined();
});

test("empty arguments are not worth a region, cut ones are", () => {
  expect(showsApprovalArguments({ text: " {} ", omitted: 0 })).toBe(false);
  expect(showsApprovalArguments({ text: "{}", omitted: 5 })).toBe(true);
});

// The second card shows that sub-agents have a sentence of their own, with neither "once" nor the
// connection.
test("a receipt says what was decided and for how long", () => {
  expect(approvalReceiptText(card({}), false, true)).toBe("Blocked for this job: query on #db");
  const subagents = card({ capability: "agent.subagent_spawn" });
  expect(approvalReceiptText(subagents, true, false)).toBe("Allowed sub-agents for this request");
});
