import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApprovalOutcome } from "../../common/approvals";
import { ApprovalBroker, type ApprovalRequest, parseApprovalDecision } from "./approval-broker";
import { approvalPreview, approvalText } from "./approval-text";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const HOLD_MS = 1000;

function query(change: Partial<ApprovalRequest> = {}): ApprovalRequest {
  return {
    jobId: "job",
    conversationId: "chat",
    capability: "vantor_query",
    connection: "#shop",
    actionClass: "database.mutate",
    ...approvalText("DELETE FROM cart"),
    ...change,
  };
}

/** The user's answer to the one open card. */
function answer(broker: ApprovalBroker, allow: boolean, applyToJob = false) {
  const [card, ...others] = broker.pending();
  if (!card || others.length > 0) throw new Error(`${others.length + 1} cards are open`);
  return broker.decide(card.approvalId, allow, applyToJob);
}

/** A request that nobody answers in time. */
async function timedOut(broker: ApprovalBroker, request: ApprovalRequest, keep?: boolean) {
  const outcome = broker.request(request, HOLD_MS, undefined, keep);
  vi.advanceTimersByTime(HOLD_MS);
  expect(await outcome).toBe("timed_out");
}

/** What a request gets at once, or "asks" when it raises a card or waits on one. */
async function atOnce(broker: ApprovalBroker, request: ApprovalRequest) {
  const cancel = new AbortController();
  const outcome = broker.request(request, HOLD_MS, cancel.signal);
  cancel.abort();
  const settled = await outcome;
  return settled === "cancelled" ? "asks" : settled;
}

test("asks, hands the answer to the one who waits, and takes no second answer", async () => {
  const broker = new ApprovalBroker(() => 1700);
  const seen: number[] = [];
  broker.setObserver(() => seen.push(broker.pending().length));
  const outcome = broker.request(query(), HOLD_MS);

  const { arguments: shown, ...card } = broker.pending("chat")[0] ?? {};
  expect(shown).toEqual({ text: "{}", omitted: 0 });
  expect(card).toEqual({
    approvalId: "approval-1700-1",
    jobId: "job",
    conversationId: "chat",
    capability: "vantor_query",
    connection: "#shop",
    actionClass: "database.mutate",
    preview: "DELETE FROM cart",
    jobScopeAvailable: true,
    waiting: true,
    createdMs: 1700,
  });
  expect(broker.pending("another chat")).toEqual([]);

  expect(broker.decide("approval-1700-1", false, false)).toBe(true);
  expect(broker.decide("approval-1700-1", true, false)).toBe(false);
  expect(await outcome).toBe("block");
  expect(seen).toEqual([1, 0]);
});

test("shows the text in the order in which it will run", () => {
  const broker = new ApprovalBroker();
  const shown = { text: '{"file":"\u202Etxt.exe"}', omitted: 0, fingerprint: "" };
  void broker.request(query({ preview: "rm \u202Etxt.exe", arguments: shown }), HOLD_MS);
  expect(broker.pending()).toMatchObject([
    { preview: "rm \\u{202E}txt.exe", arguments: { text: '{"file":"\\u{202E}txt.exe"}' } },
  ]);
});

describe("an answer for the whole job", () => {
  async function allowedForJob(request = query()) {
    const broker = new ApprovalBroker();
    const outcome = broker.request(request, HOLD_MS);
    answer(broker, true, true);
    expect(await outcome).toBe("allow");
    return broker;
  }

  test.each<[string, Partial<ApprovalRequest>, string]>([
    ["another text of the same kind", approvalText("DELETE FROM orders"), "allow"],
    ["the connection written differently", { connection: " SHOP " }, "allow"],
    ["another connection", { connection: "#bank" }, "asks"],
    ["another kind of action", { actionClass: "database.ddl" }, "asks"],
    ["a tool, where none was named", { toolName: "drop" }, "asks"],
    ["another job", { jobId: "job 2" }, "asks"],
    ["no job", { jobId: "" }, "asks"],
    ["a call that always asks", { perCall: true }, "asks"],
  ])("reaches %s: %s %s", async (_case, change, expected) => {
    expect(await atOnce(await allowedForJob(), query(change))).toBe(expected);
  });

  test("ends with the job and with a lock of the keyring", async () => {
    const ended = await allowedForJob();
    ended.clearJob("job");
    expect(await atOnce(ended, query())).toBe("asks");

    const locked = await allowedForJob();
    locked.revokeGrants();
    expect(await atOnce(locked, query())).toBe("asks");
  });

  test("blocks even a call that always asks, but can't allow one", async () => {
    const broker = new ApprovalBroker();
    void broker.request(query(), HOLD_MS);
    answer(broker, false, true);
    expect(await atOnce(broker, query({ perCall: true }))).toBe("block");

    expect(await atOnce(await allowedForJob(query({ perCall: true })), query())).toBe("asks");
  });
});

describe("a late answer", () => {
  test("serves the repeated request once", async () => {
    const broker = new ApprovalBroker();
    await timedOut(broker, query());
    expect(broker.pending()).toMatchObject([{ waiting: false }]);
    expect(answer(broker, true)).toBe(true);
    expect(await atOnce(broker, query())).toBe("allow");
    expect(await atOnce(broker, query())).toBe("asks");
  });

  test("is given to a repetition that waits again on the same card", async () => {
    const broker = new ApprovalBroker();
    await timedOut(broker, query());
    const again = broker.request(query(), HOLD_MS);
    expect(answer(broker, true)).toBe(true);
    expect(await again).toBe("allow");
  });

  const long = "UPDATE cart SET total = 0 ".repeat(20);
  const cut = approvalPreview(long);
  test.each<[string, ApprovalRequest, ApprovalRequest, ApprovalOutcome | "asks"]>([
    ["the same short text", query(), query(), "allow"],
    ["a short text without fingerprint", bare("DROP x"), bare("DROP x"), "allow"],
    ["a text cut at the same place", query(approvalText(long)), query(approvalText(long)), "allow"],
    [
      "another end behind the cut",
      query(approvalText(long)),
      query(approvalText(`${long};`)),
      "asks",
    ],
    ["a cut text without fingerprint", bare(cut), bare(cut), "asks"],
    ["another chat", query({ jobId: "" }), query({ jobId: "", conversationId: "other" }), "asks"],
    [
      "a line break where a blank was",
      query(approvalText("-- safe DROP TABLE x")),
      query(approvalText("-- safe\nDROP TABLE x")),
      "asks",
    ],
  ])("for %s", async (_case, shown, repeated, expected) => {
    const answered = new ApprovalBroker();
    await timedOut(answered, shown);
    answer(answered, true);
    expect(await atOnce(answered, repeated)).toBe(expected);

    const unanswered = new ApprovalBroker();
    await timedOut(unanswered, shown);
    void unanswered.request(repeated, HOLD_MS);
    expect(unanswered.pending()).toHaveLength(expected === "allow" ? 1 : 2);
  });

  function bare(preview: string): ApprovalRequest {
    const { arguments: _shown, ...request } = query({ preview });
    return request;
  }

  test("counts for nothing when the card was dropped or grants were revoked", async () => {
    const dropped = new ApprovalBroker();
    await timedOut(dropped, query(), false);
    expect(dropped.pending()).toEqual([]);

    const revoked = new ApprovalBroker();
    await timedOut(revoked, query());
    revoked.revokeGrants();
    expect(answer(revoked, true, true)).toBe(true);
    expect(await atOnce(revoked, query())).toBe("asks");
  });
});

test("identical requests in flight get a card each", async () => {
  const broker = new ApprovalBroker();
  const outcomes = [broker.request(query(), HOLD_MS), broker.request(query(), HOLD_MS)];
  const [first, second] = broker.pending();
  broker.decide(second?.approvalId ?? "", true, false);
  broker.decide(first?.approvalId ?? "", false, false);
  expect(await Promise.all(outcomes)).toEqual(["block", "allow"]);
});

test("the end of a job cancels its cards, waited on or not, and no other's", async () => {
  const broker = new ApprovalBroker();
  await timedOut(broker, query({ preview: "late" }));
  const waiting = broker.request(query(), HOLD_MS);
  void broker.request(query({ jobId: "other" }), HOLD_MS);
  broker.clearJob("job");
  expect(await waiting).toBe("cancelled");
  expect(broker.pending().map(({ jobId }) => jobId)).toEqual(["other"]);
});

test("a request that is cancelled already leaves no card", async () => {
  const broker = new ApprovalBroker();
  expect(await broker.request(query(), HOLD_MS, AbortSignal.abort())).toBe("cancelled");
  expect(broker.pending()).toEqual([]);
});

test.each([
  ["  one\t\t two\n", undefined, "one two"],
  ["a".repeat(241), undefined, `${"a".repeat(240)}...`],
  ["😀😀😀", 2, "😀😀..."],
  ["rm \u202Etxt.x", undefined, "rm \\u{202E}txt.x"],
  ["ls\u2003\u00a0\u2800\u2028\u3164; rm x", undefined, "ls ; rm x"],
])("the preview of %j is one honest line", (text, maxChars, expected) => {
  expect(approvalPreview(text, maxChars)).toBe(expected);
});

test.each([
  [{ approvalId: "a", allow: "true", applyToJob: true }, undefined],
  [{ allow: true }, undefined],
  [null, undefined],
  [
    { approvalId: "a", allow: true, applyToJob: "yes" },
    { approvalId: "a", allow: true, applyToJob: false },
  ],
])("reads the decision %j", (payload, expected) => {
  expect(parseApprovalDecision(payload)).toEqual(expected);
});
