/*
 * Drives the agents' browser tools through the same door as an agent: JSON lines over a socket to
 * the tool host, from there to the agent calls and on to a browser host whose views are fakes.
 * openBrowser builds all this and returns what a test can turn: the tab's grant, the policy, the
 * turn and the queue of approval cards. Many tests start a call without awaiting it, take its
 * card, change something meanwhile, and then compare the reply with what reached the page. Element
 * references are good only once the tab's frames are known and while the generation matches.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ApprovalOutcome } from "../../common/approvals";
import type { PolicyDecision } from "../../common/settings";
import { createFakePage, createFakeViews } from "../../test/fakes/embedded-views";
import { temporaryFolder } from "../../test/temporary-folder";
import { createTurnGrants, type TurnGrant } from "../agent/turns/turn-grants";
import { createAgentCalls } from "./agent-calls";
import type { BrowserQuestion } from "./browser-gate";
import { createBrowserHost } from "./browser-host";
import { createBrowserToolHost } from "./browser-tool-host";
import { createBrowserUploads } from "./browser-uploads";

const TAB = "11111111-1111-4111-8111-111111111111";
/**
 * An upper bound for waits that end as soon as their condition holds, so only a failing test takes
 * this long.
 */
const PATIENCE = { timeout: 30_000 };
const LOOK = "vantor_browser";
const CONTROL = "vantor_browser_control";

/**
 * `answer` settles the promise that the call is waiting on. The first answer counts; later ones
 * change nothing.
 */
interface Card extends BrowserQuestion {
  answer(outcome: ApprovalOutcome): void;
}

/** A tab under full control, and a turn that may use it. The test answers the cards. */
async function openBrowser({
  mode = "execute",
  script,
  untilIdle,
  callLimitMs,
}: {
  mode?: TurnGrant["mode"];
  /**
   * Stands in for the scripts run in the page: it gets the name of the function, such as `nameOf`,
   * `act` or `snapshot`, and then its arguments.
   */
  script?: (call: string, ...values: unknown[]) => unknown;
  untilIdle?: () => Promise<void>;
  callLimitMs?: number;
} = {}) {
  const folder = temporaryFolder();
  const userDataRoot = join(folder, "data");
  const project = join(folder, "app");
  mkdirSync(project);
  const turnGrants = createTurnGrants();
  // Aborting it ends the turn as a stop by the user would, with cards still open.
  const turn = new AbortController();
  const begin = () =>
    turnGrants.begin({
      conversationId: "c",
      jobId: "c#3",
      mode,
      projectId: "p",
      projectRoots: [project],
      readableRoots: [project],
      writableRoots: [],
      signal: turn.signal,
    });
  const running = begin();

  const fake = createFakeViews({ ...(script && { script }), ...(untilIdle && { untilIdle }) });
  const { sender } = createFakePage(1);
  const uploads = createBrowserUploads({ userDataRoot, safeguardPatterns: async () => [] });
  const host = createBrowserHost({
    views: fake.views,
    emit: () => undefined,
    // Closing a tab is what removes the copies of uploaded files; the last test waits for it.
    onTabClosed: (id) => void uploads.removeCopies(id),
  });
  await host.create(sender, TAB);
  host.attach(sender, TAB);
  const grant = (shared: boolean, control: boolean) =>
    host.setGrant(sender, TAB, { shared, control });
  // `shared` lets agents look at the tab and `control` lets them operate it. Both are on at the
  // start, and the tests take them back one by one.
  await grant(true, true);

  // An object, so that a test can change the decision between calls; decisionFor reads it anew
  // each time.
  const policy: { decision: PolicyDecision } = { decision: "allow" };
  const cards: Card[] = [];
  const tools = createBrowserToolHost({
    userDataRoot,
    turnGrants,
    ...(callLimitMs !== undefined && { callLimitMs }),
    handle: createAgentCalls({
      host,
      uploads,
      script: Promise.resolve(""),
      decisionFor: async () => policy.decision,
      approve: (question, timeoutMs, signal) =>
        new Promise((answer) => {
          cards.push({ ...question, answer });
          // Without this, a call whose signal is aborted would leave its card waiting until the
          // time runs out.
          signal.addEventListener("abort", () => answer("cancelled"));
          // The third argument is handed to `answer` when the time is up. Without unref, an
          // answered card would keep the process alive for the rest of its time.
          setTimeout(answer, timeoutMs, "timed_out").unref();
        }),
    }),
  });
  onTestFinished(() => tools.stop());
  const address = await tools.start();

  async function send(request: unknown) {
    const connection = connect(address);
    // A string goes out as it is, which lets a test send a line that is not JSON.
    connection.write(`${typeof request === "string" ? request : JSON.stringify(request)}\n`);
    const [reply] = await once(connection, "data");
    return JSON.parse(String(reply));
  }
  // A request that is accepted as it stands. Tests spread it and spoil one field, so a refusal can
  // be put down to that field.
  const request = {
    v: 1,
    op: "call",
    token: running.token,
    turn: { conversationId: "c", jobId: "c#3" },
  };
  const call = (tool: string, args: object) => send({ ...request, tool, arguments: args });
  /** The card that is raised next. */
  const card = () => vi.waitUntil(() => cards.shift(), PATIENCE);
  const view = fake.view(TAB);
  return {
    folder,
    project,
    running,
    turn,
    host,
    sender,
    grant,
    policy,
    cards,
    send,
    request,
    call,
    card,
    view,
  };
}

/**
 * `f0` is the place of the frame in the tab's frameOrder and `el_1` the element within it.
 * Generation 0 is the page before its first navigation.
 */
const CLICK = { op: "click", element: "f0:el_1", generation: 0 };

/** As a snapshot leaves it. */
const knowFrames = ({ host }: Awaited<ReturnType<typeof openBrowser>>) => {
  // With `top` as the one known frame, `f0` leads somewhere, while `f5` is refused as stale.
  const [tab] = host.tabs();
  if (tab) tab.frameOrder = ["top"];
};

test("tells callers apart before it looks at a page", async () => {
  const { send, request, running } = await openBrowser();
  const call = { ...request, tool: LOOK, arguments: { op: "list" } };
  const refusals: [unknown, string][] = [
    ["{", "parse error"],
    [[], "invalid request"],
    [{ ...call, v: "1" }, "invalid request"],
    [{ ...call, more: 1 }, "invalid request"],
    [{ ...call, token: "" }, "unauthorized"],
    ["x".repeat(131_073), "request too large"],
  ];
  // toEqual is exact: these replies carry no error_code, unlike the refusals of a well-formed
  // request below.
  for (const [line, message] of refusals) expect(await send(line)).toEqual({ ok: false, message });
  expect(await send(call)).toMatchObject({ ok: true, activeSession: TAB });
  // The jobId may be left out, but one that is given has to be that of the running job: `c#2` is
  // refused below.
  expect(await send({ ...call, turn: { conversationId: "c" } })).toMatchObject({ ok: true });

  const strange = {
    error_code: "POLICY_BLOCKED",
    message: expect.stringMatching(/running chat turn/),
  };
  for (const turn of [undefined, { conversationId: "d" }, { conversationId: "c", jobId: "c#2" }]) {
    expect(await send({ ...call, turn })).toMatchObject(strange);
  }
  // The token is the same as before, yet it is worth nothing once its turn has stopped.
  running.stop();
  expect(await send(call)).toMatchObject(strange);
});

test("the user's leave, the mode and the policy each can keep an agent out", async () => {
  const browser = await openBrowser();
  const { call, grant, policy } = browser;
  knowFrames(browser);
  const code = async (tool: string, args: object = CLICK) => (await call(tool, args)).error_code;
  // Everything is allowed here and the click goes through, so each refusal below comes from the
  // one thing changed before it.
  expect(await code(CONTROL)).toBeUndefined();
  expect(await code("other")).toBe("invalid_request");
  expect(await code(LOOK, { op: "context", session: "none" })).toBe("resource_not_found");
  policy.decision = "block";
  expect(await code(LOOK, { op: "context" })).toBe("POLICY_BLOCKED");
  policy.decision = "allow";
  // Looking stays possible without control, but a click is refused even when it is sent by the
  // tool for looking.
  await grant(true, false);
  // Whichever tool it comes by.
  expect([await code(CONTROL), await code(LOOK)]).toEqual([
    "permission_denied",
    "permission_denied",
  ]);
  expect(await code(LOOK, { op: "context" })).toBeUndefined();
  // Control without sharing gives nothing: even looking is refused.
  await grant(false, true);
  expect(await code(LOOK, { op: "context" })).toBe("tab_not_shared");

  const asking = await openBrowser({ mode: "ask" });
  expect(await asking.call(CONTROL, CLICK)).toMatchObject({
    message: "Browser control is available only in Execute mode.",
  });
});

test("the card says what is operated, and its answer counts only while the right lasts", async () => {
  const acts: unknown[] = [];
  const browser = await openBrowser({
    script: (name, ...values) => {
      // The name for the card is asked for by a script too. It is answered apart, so that `acts`
      // holds nothing but operations on the page.
      if (name === "nameOf") return "Pay now";
      acts.push(values);
      return "";
    },
  });
  const { call, card, grant, policy, turn, view } = browser;
  knowFrames(browser);
  // Gives the tab the address whose host appears in the card's summary.
  view.emit({
    kind: "state",
    url: "http://localhost:80/",
    title: "",
    canGoBack: false,
    canGoForward: false,
  });
  policy.decision = "ask";

  const fill = call(CONTROL, { ...CLICK, op: "fill", value: "secret" });
  const first = await card();
  // The card tells the length of the value, 6 for "secret", and the next check makes sure that the
  // value itself is nowhere in it.
  expect(first).toMatchObject({
    summary: "Browser fill on localhost",
    perCall: false,
    shown: { element: "f0:el_1", element_name: "Pay now", value_characters: 6 },
  });
  expect(JSON.stringify(first.shown)).not.toContain("secret");
  first.answer("allow");
  expect(await fill).toEqual({ ok: true, operation: "fill", generation: 0 });
  // The frame's part of the reference has been used up on the way: the script in that frame gets
  // `el_1` and not `f0:el_1`.
  expect(acts).toEqual([["fill", "el_1", "secret"]]);

  const declined = call(CONTROL, CLICK);
  (await card()).answer("block");
  expect(await declined).toMatchObject({ error_code: "USER_DECLINED" });

  const withdrawn = call(CONTROL, CLICK);
  await card();
  // The card is still unanswered. Taking control back has to end the call by itself, or the await
  // below would hang until the card times out.
  await grant(true, false);
  expect(await withdrawn).toMatchObject({ message: expect.stringMatching(/^Check Control/) });

  await grant(true, true);
  const stopped = call(CONTROL, CLICK);
  await card();
  turn.abort();
  expect(await stopped).toMatchObject({ agent_status: "cancelled", error_code: "TURN_CANCELLED" });
  // The fill from the start is still the only act: the declined, the withdrawn and the stopped
  // click never reached the page.
  expect(acts).toHaveLength(1);
});

test("an answer that comes too late does nothing, and the agent hears of it in time", async () => {
  const { call, card, policy, view } = await openBrowser({ callLimitMs: 2300 });
  policy.decision = "ask";
  const late = call(CONTROL, { op: "navigate", url: "https://example.com" });
  const { answer, perCall, summary } = await card();
  expect([perCall, summary]).toEqual([true, expect.stringContaining("https://example.com")]);
  // Nobody has answered, so the card ran out of the time that approve was given; the low
  // callLimitMs keeps that wait short.
  expect(await late).toMatchObject({ error_code: "APPROVAL_TIMED_OUT" });
  // The promise is settled already, so this yes is lost and the tab stays on the page it began
  // with.
  answer("allow");
  expect(view.loaded).toEqual(["about:blank"]);
});

test("no further site is asked for anything, read or operated before the user allows it", async () => {
  // The snapshot claims to come from bank.com while the tab is still known to be on shop.com. Such
  // a mismatch is answered with `stale_target`, and the page's content is not handed out.
  const seen = { title: "", url: "https://bank.com/", nodes: [] };
  const browser = await openBrowser({ script: (name) => (name === "snapshot" ? seen : "") });
  const { call, card, cards, grant, view } = browser;
  const arrive = (url: string) => view.emit({ kind: "arrived", url, from: url });
  // The order matters: the tab arrives at shop.com unshared and is shared there, which makes
  // shop.com the site that needs no further leave below.
  await grant(false, false);
  arrive("https://shop.com/");
  await grant(true, true);

  // The policy is still `allow`. A further site raises a card regardless of it, and nothing is
  // loaded before the answer.
  const navigated = call(CONTROL, { op: "navigate", url: "https://bank.com/" });
  const first = await card();
  expect(first).toMatchObject({ perCall: true, site: "bank.com" });
  expect(view.loaded).toEqual(["about:blank"]);
  first.answer("block");
  expect(await navigated).toMatchObject({ error_code: "USER_DECLINED" });

  // The page has gone on while it was looked at.
  expect(await call(LOOK, { op: "snapshot" })).toMatchObject({ error_code: "stale_target" });

  arrive("https://bank.com/");
  // An open dialog is normally reported in the reply to a control call, so its text could carry
  // content of a site that the user has not allowed.
  void view.ask("alert", "Your balance is 1000");
  const told = await call(CONTROL, { op: "press", key: "Enter", generation: 0 });
  expect(JSON.stringify(told)).not.toContain("1000");
  // Closes the dialog, since an open one would get `dialog_open` as the answer to calls below.
  view.questions.at(-1)?.answer(true);
  // A no is not remembered: each of the five calls raises a card of its own. Even `list` does, as
  // it would tell where the tab is.
  for (const [tool, op] of [
    [LOOK, "list"],
    [LOOK, "context"],
    [LOOK, "snapshot"],
    [CONTROL, "press"],
    [CONTROL, "back"],
  ] as const) {
    const asking = call(tool, { op, key: "Enter", generation: 0 });
    const { answer, summary } = await card();
    expect(summary).toMatch(/^Lets agents go on to bank\.com: /);
    answer("block");
    expect(await asking).toMatchObject({ error_code: "USER_DECLINED" });
  }

  // On its way back already.
  view.emit({ kind: "navigating" });
  const left = call(LOOK, { op: "context" });
  // Gives the call time to arrive while the tab is between pages. It has to wait for the outcome
  // rather than ask about bank.com, and on shop.com it needs no card.
  await new Promise((later) => setTimeout(later, 50));
  arrive("https://shop.com/");
  expect(await left).toMatchObject({ ok: true, browser: { url: "https://shop.com/" } });

  arrive("https://bank.com/");
  const looked = call(LOOK, { op: "snapshot" });
  (await card()).answer("allow");
  expect(await looked).toMatchObject({ ok: true, page: { url: "https://bank.com/" } });
  // The yes to the snapshot holds for the site, so this press raises no card. The generation is 1
  // because one `navigating` event has come since the start.
  expect(await call(CONTROL, { op: "press", key: "Enter", generation: 1 })).toMatchObject({
    ok: true,
  });
  expect(cards).toEqual([]);
});

test("taking control back ends an operation in the middle", async () => {
  // Filled in when the script is called: the test learns that typing has begun, and gets the means
  // to let it finish later.
  const state = { isBegun: false, finish: (_problem: string) => {} };
  const browser = await openBrowser({
    script: () =>
      new Promise<string>((resolve) => {
        Object.assign(state, { isBegun: true, finish: resolve });
      }),
  });
  const { call, grant, view } = browser;
  knowFrames(browser);
  const typed = call(CONTROL, { ...CLICK, op: "type", value: "much" });
  await vi.waitUntil(() => state.isBegun, PATIENCE);
  await grant(true, false);
  // The reply comes while the script is still pending, so the call does not wait for the page to
  // give up.
  expect(await typed).toMatchObject({ error_code: "permission_denied" });
  // The empty string reports no problem, so the typing would now go on to its keys. With control
  // gone, none may be sent.
  state.finish("");
  await new Promise(setImmediate);
  expect(view.commands).toEqual([]);
});

test("a click that a busy page has held up comes to nothing when control is taken back", async () => {
  const page = { isAsked: false, goOn: () => {} };
  const acts: unknown[] = [];
  const browser = await openBrowser({
    script: (...call) => acts.push(call),
    // Holds the click one step earlier than the test above: the page is not idle yet, and the
    // click's script has not been run.
    untilIdle: () =>
      new Promise((resolve) => {
        Object.assign(page, { isAsked: true, goOn: resolve });
      }),
  });
  knowFrames(browser);
  const clicked = browser.call(CONTROL, CLICK);
  await vi.waitUntil(() => page.isAsked, PATIENCE);
  await browser.grant(true, false);
  expect(await clicked).toMatchObject({ error_code: "permission_denied" });
  // The page is free again, but control has to be looked at once more after the wait, or the click
  // would still happen.
  page.goOn();
  await new Promise(setImmediate);
  expect(acts).toEqual([]);
});

test("an agent answers the dialogs that it raises, before and after", async () => {
  // Declared before openBrowser is called because the script needs it, and assigned afterwards.
  // That is early enough, as the script first runs with a click.
  let view: Awaited<ReturnType<typeof openBrowser>>["view"];
  const answers: unknown[] = [];
  const browser = await openBrowser({
    script: async () => {
      // A click returns when its dialog is closed.
      answers.push(await view.ask("confirm", "Really?"));
      return "";
    },
  });
  ({ view } = browser);
  const { call, card } = browser;
  knowFrames(browser);
  // No dialog is open yet: the decision is kept and answers the next one, which is why the click
  // below returns without mentioning a dialog.
  expect(await call(CONTROL, { op: "dialog", decision: "dismiss" })).toMatchObject({ ok: true });
  expect(await call(CONTROL, CLICK)).toEqual({ ok: true, operation: "click", generation: 0 });
  expect(answers).toEqual([[false, undefined]]);

  // The decision was for one dialog: nobody has decided about the next.
  expect(await call(CONTROL, CLICK)).toMatchObject({
    ok: true,
    dialog: { about: "confirm", message: "Really?" },
  });
  // While the dialog stands, the page can neither be looked at nor clicked; it has to be answered
  // first.
  for (const [tool, args] of [
    [LOOK, { op: "snapshot" }],
    [CONTROL, CLICK],
  ] as const) {
    expect(await call(tool, args)).toMatchObject({ error_code: "dialog_open" });
  }
  // Accepting an open dialog raises a card even though the policy is `allow`, and the card shows
  // the dialog's message.
  const accepted = call(CONTROL, { op: "dialog", decision: "accept" });
  const asked = await card();
  expect(asked).toMatchObject({ perCall: true, shown: { dialog: { message: "Really?" } } });
  asked.answer("allow");
  expect(await accepted).toMatchObject({ ok: true, dialogDecision: "accept" });
  expect(answers[1]).toEqual([true, undefined]);
});

test("what the user has allowed on one page comes to nothing on the next", async () => {
  const acts: unknown[] = [];
  const browser = await openBrowser({
    // push returns the new length, which is at least 1, so an act yields the empty string for
    // success; any other script gets "Send".
    script: (name, ...values) => (name === "act" ? acts.push(values) && "" : "Send"),
  });
  const { call, card, policy, project, view } = browser;
  policy.decision = "ask";
  const path = join(project, "report.txt");
  writeFileSync(path, "All is well.");
  // The index from entries serves as the generation: each round ends with one navigation, so the
  // three rounds meet generations 0, 1 and 2.
  for (const [generation, args] of [
    { ...CLICK },
    { ...CLICK, op: "files", paths: [path] },
    { op: "press", key: "Enter" },
  ].entries()) {
    // Needed in every round, since the navigation of the round before has replaced the page.
    knowFrames(browser);
    const operated = call(CONTROL, { ...args, generation });
    const { answer } = await card();
    // The agent can look at the next page meanwhile: the same references are good there.
    view.emit({ kind: "navigating" });
    answer("allow");
    expect(await operated).toMatchObject({ error_code: "stale_target" });
  }
  expect([acts, view.commands]).toEqual([[], []]);
});

test("leave to answer one dialog is none for the next", async () => {
  const { call, card, view } = await openBrowser();
  const first = view.ask("confirm", "Save the changes?");
  const accepted = call(CONTROL, { op: "dialog", decision: "accept" });
  const { answer, shown } = await card();
  expect(shown).toMatchObject({ dialog: { message: "Save the changes?" } });
  // The user closes the first dialog while the card about it is still open, and another of the
  // same kind takes its place.
  view.questions.at(-1)?.answer(false);
  await first;
  const second = vi.fn();
  void view.ask("confirm", "Delete everything?").then(second);
  // The yes belongs to a message that is gone. Applied to whatever dialog is open, it would
  // confirm "Delete everything?".
  answer("allow");
  expect(await accepted).toMatchObject({ error_code: "stale_target" });
  expect(second).not.toHaveBeenCalled();
});

const OTHER_TAB = "22222222-2222-4222-8222-222222222222";

test("what an agent knows of one tab does nothing in another that the user has turned to", async () => {
  const browser = await openBrowser();
  const { call, host, sender } = browser;
  await host.create(sender, OTHER_TAB);
  host.attach(sender, OTHER_TAB);
  await host.setGrant(sender, OTHER_TAB, { shared: true, control: true });
  // Both tabs know their top frame and are at generation 0, so the reference would fit either. The
  // refusal can then only come from the missing session, and naming TAB is enough to make it work.
  for (const tab of host.tabs()) tab.frameOrder = ["top"];
  expect(await call(CONTROL, CLICK)).toMatchObject({ error_code: "stale_target" });
  expect(await call(CONTROL, { ...CLICK, session: TAB })).toMatchObject({ ok: true });
});

test("a crash ends the calls that wait for the page, and none waits before it is loaded anew", async () => {
  // A promise that does not settle, like a page that has stopped answering. Only the crash can end
  // the click that waits on it.
  const begun = vi.fn(() => new Promise(() => undefined));
  const browser = await openBrowser({ script: begun });
  const { call, view } = browser;
  knowFrames(browser);
  const crashed = {
    error_code: "execution_failed",
    message: expect.stringContaining("has crashed"),
  };
  const clicked = call(CONTROL, CLICK);
  await vi.waitUntil(() => begun.mock.calls.length > 0, PATIENCE);
  view.emit({ kind: "crashed" });
  expect(await clicked).toMatchObject(crashed);
  expect(await call(LOOK, { op: "snapshot" })).toMatchObject(crashed);
  // Listing needs nothing from the page itself, so it works on after a crash, and so does the
  // reload that leads out of it.
  expect(await call(LOOK, { op: "list" })).toMatchObject({ ok: true });
  expect(await call(CONTROL, { op: "reload" })).toMatchObject({ ok: true });
  view.emit({ kind: "navigating" });
  begun.mockResolvedValue({ title: "", nodes: [] });
  expect(await call(LOOK, { op: "snapshot" })).toMatchObject({ ok: true });
});

test("a snapshot is no longer than agents can take, and a frame keeps its name", async () => {
  const node = (ref: string, role = "") => ({ ref, role });
  // The second node alone has two million characters. It is left out while the third, which comes
  // after it, stays: too large a node is skipped and does not end the list.
  const nodes = [node("el_1"), node("el_2", "x".repeat(2e6)), node("el_3")];
  const { call, view } = await openBrowser({ script: () => ({ title: "T".repeat(5e6), nodes }) });
  const look = async () => {
    const { page } = await call(LOOK, { op: "snapshot" });
    return { title: page.title.length, refs: page.nodes.map(({ ref }: { ref: string }) => ref) };
  };
  view.frames = ["top", "advertisement", "payment"];
  const refs = ["f0:el_1", "f0:el_3", "f1:el_1", "f1:el_3", "f2:el_1", "f2:el_3"];
  expect(await look()).toEqual({ title: 300, refs });
  // The payment frame is now second, but it keeps `f2`. Numbering the frames anew would make an
  // old `f1` reference point into another frame.
  view.frames = ["top", "payment"];
  expect((await look()).refs).toEqual(refs.filter((ref) => !ref.startsWith("f1")));
});

test("keys reach the page with their numbers, and unknown ones are told", async () => {
  const { call, view } = await openBrowser();
  const press = (key: string) => call(CONTROL, { op: "press", key, generation: 0 });
  for (const key of ["Enter", "a", "Q", " ", "ArrowDown"]) expect((await press(key)).ok).toBe(true);
  // Each press sends two commands, down and then up, so those at even places are the downs.
  const downs = view.commands.map(({ params }) => params).filter((_params, at) => at % 2 === 0);
  // The number belongs to the key and not to the character: "a" has 65, the code of "A". "Q" is
  // sent with modifiers 8, which is Shift in the Chrome DevTools Protocol, and an arrow has no
  // text.
  expect(downs).toMatchObject([
    { type: "keyDown", windowsVirtualKeyCode: 13, text: "\r" },
    { windowsVirtualKeyCode: 65, text: "a", code: "KeyA" },
    { windowsVirtualKeyCode: 81, text: "Q", modifiers: 8 },
    { windowsVirtualKeyCode: 32, text: " ", code: "Space" },
    { windowsVirtualKeyCode: 40, code: "ArrowDown" },
  ]);
  expect(await press("Entr")).toMatchObject({ error_code: "invalid_request" });
  expect(await press("x".repeat(41))).toMatchObject({ message: "A bounded key name is required." });
});

// The policy is `ask`, yet no card may appear: arguments are checked before the user is troubled.
// `constructor` is in the table because every plain object inherits that name, so a careless
// lookup would take it for an operation.
test.each([
  [{ op: "navigate", url: "https:// a" }, "Only HTTP and HTTPS browser URLs are supported."],
  [{ op: "navigate", url: "ftp://example.com" }, "Only HTTP and HTTPS browser URLs are supported."],
  [{ op: "dialog" }, "Dialog decision must be accept or dismiss."],
  [{ ...CLICK, generation: 1 }, "The page changed after this element reference was captured."],
  [{ ...CLICK, element: "f5:el_1" }, "The page changed after this element reference was captured."],
  [{ ...CLICK, element: "#buy" }, "The element reference is not from a Vantor snapshot."],
  [{ op: "console", generation: 0 }, "An element reference from the latest snapshot is required."],
  [{ op: "constructor", element: "el_1", generation: 0 }, "Unknown browser operation."],
])("refuses %j without asking the user", async (args, message) => {
  const browser = await openBrowser();
  knowFrames(browser);
  browser.policy.decision = "ask";
  expect(await browser.call(CONTROL, args)).toMatchObject({ ok: false, message });
  expect(browser.cards).toEqual([]);
});

test("the browser gets what the user has seen, whatever becomes of the file", async () => {
  const browser = await openBrowser();
  const { call, card, host, project, sender, view } = browser;
  knowFrames(browser);
  const path = join(project, "report.txt");
  writeFileSync(path, "All is well.");
  // The same path twice counts as one file, as the card's summary shows.
  const upload = () => call(CONTROL, { ...CLICK, op: "files", paths: [path, path] });

  const sent = upload();
  const { answer, summary, shown } = await card();
  expect(summary).toBe("Browser upload of 1 file(s) on the shared tab");
  expect(shown.files).toMatchObject([{ path, bytes: 12 }]);
  answer("allow");
  expect(await sent).toMatchObject({ ok: true });
  // The browser was given a copy under the same file name, so later writing to the original does
  // not reach it.
  writeFileSync(path, "Other words.");
  const [copy = ""] = Object(view.commands.at(-1)?.params).files;
  expect(copy).toMatch(/\/report\.txt$/);
  expect(readFileSync(copy, "utf8")).toBe("All is well.");

  const changed = upload();
  const second = await card();
  // "Swapped text" has 12 characters, just like "All is well.", so the size alone would not give
  // the change away.
  writeFileSync(path, "Swapped text");
  second.answer("allow");
  expect(await changed).toMatchObject({
    message: "The file changed after it was checked, so it was not uploaded.",
  });

  host.destroy(sender, TAB);
  // Closing the tab starts the removal without waiting for it, hence the polling.
  await vi.waitUntil(() => !existsSync(copy), PATIENCE);
});
