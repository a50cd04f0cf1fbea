/*
 * Mounts the approval cards on a bare page, feeds them lists of pending approvals, and checks what
 * they show, where the keyboard goes and which decisions are sent. `openApprovals` returns the
 * stage together with `pending`, a mutable object that the main-process answers read at the moment
 * of each call, so a test changes the next reply by assigning to it. New lists arrive through
 * `show`, and `sent` records what the page asked for. The test of the low window runs on the full
 * chat stage instead, because layout matters there. Each test closes its stage as its last step.
 */
import { expect, test } from "vitest";
import type { ApprovalCard } from "../common/approvals";
import { chatId, openChatStage } from "./chat-stage";
import { openStage } from "./stage";

/**
 * `more` is spread last and so wins over the defaults. The conversation "c" has to match what
 * `shownConversation` returns in the stage's script. The preview follows from the id:
 * `card("two")` reads "Close two", which is how tests tell the cards apart.
 */
const card = (id: string, more: Partial<ApprovalCard> = {}): ApprovalCard => ({
  approvalId: id,
  jobId: "j",
  conversationId: "c",
  capability: "mcp.external",
  connection: "#tracker",
  actionClass: "mcp.write",
  toolName: "close_issue",
  preview: `Close ${id}`,
  jobScopeAvailable: true,
  waiting: true,
  createdMs: 1,
  ...more,
});

async function openApprovals(cards: ApprovalCard[]) {
  // `accept` may also be a promise, which lets a test hold a decision open for as long as it
  // needs.
  const pending = { cards, accept: true as boolean | Promise<boolean>, fail: false };
  // The callbacks leave traces that a test can read: the requested settings section becomes the
  // document's title, and the composer is the page's one textarea.
  const stage = await openStage({
    script: `
      import { mountApprovals } from "./chat/approval-cards";
      globalThis.running = true;
      globalThis.approvals = mountApprovals({
        shownConversation: () => "c",
        isRunning: () => globalThis.running,
        onWaiting: () => {},
        openSettings: (section) => { document.title = section; },
        focusComposer: () => document.querySelector("textarea").focus(),
      });
      document.body.dataset.ready = "";`,
    markup: `<div id="agent-approvals" hidden></div><textarea></textarea>`,
    answers: {
      "vantor:agent:approvals": () => pending.cards,
      "vantor:agent:approval-decide": () => {
        // Checked before `accept`, so a failure wins over a refusal. The two lead to different
        // messages on the card.
        if (pending.fail) throw new Error("Gone");
        return pending.accept;
      },
    },
  });
  // The script sets this attribute in its last statement, so the cards are mounted once the wait
  // is over.
  await stage.page.waitForSelector("[data-ready]");
  const show = (next: ApprovalCard[]) => {
    // The stored list changes before the event goes out, so a page that asks for the list in
    // response gets the same cards.
    pending.cards = next;
    return stage.push("vantor:agent:approvals-event", next);
  };
  return { ...stage, pending, show };
}

test("a card keeps its tick and the keyboard while others come and go", async () => {
  const { page, sent, show, close } = await openApprovals([card("one")]);
  const first = page.getByRole("group", { name: "Broker approval" }).first();
  await first.getByRole("checkbox").check();
  await first.getByRole("button", { name: "Allow" }).focus();
  // The first card stays in the list but no longer waits, and a second one joins it. Polling for
  // the new text ensures that this list is drawn before Enter is pressed.
  await show([card("one", { waiting: false }), card("two", { perCall: true })]);
  await expect.poll(() => first.innerText()).toContain("The agent stopped waiting.");
  await page.keyboard.press("Enter");
  // `applyToJob` is true only if the tick, set before the list changed, has outlived the redraw.
  await expect
    .poll(() => sent.at(-1)?.payload)
    .toEqual({
      approvalId: "one",
      allow: true,
      applyToJob: true,
    });
  // The next card takes the keyboard, and after the last one the composer has it again.
  await page.getByText("Allowed for this job: mcp.write on #tracker").waitFor();
  // A locator is resolved anew at each use, so `first` means card "two" as soon as card "one" has
  // gone.
  await expect.poll(() => first.innerText()).toContain("Close two");
  // A second Enter, meant for the first card, decides nothing.
  const decisions = sent.length;
  await page.keyboard.press("Enter");
  // The focus begins ahead of the preview, so three Tabs lead over the preview and Allow to Block.
  // That is why the next Enter blocks.
  for (const _ of ["preview", "Allow", "Block"]) await page.keyboard.press("Tab");
  expect(sent.length).toBe(decisions);
  await page.keyboard.press("Enter");
  await page.getByText("Blocked once: mcp.write on #tracker").waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("TEXTAREA");
  await close();
});

test("whoever writes on while a decision is under way decides nothing else", async () => {
  const { page, sent, pending, close } = await openApprovals([card("one"), card("two")]);
  let release: (isRecorded: boolean) => void = () => undefined;
  // The decision stays under way until `release(true)`. The executor runs at once, so `release` is
  // already the real resolver when the button is pressed.
  pending.accept = new Promise((resolve) => {
    release = resolve;
  });
  await page.getByRole("button", { name: "Allow" }).first().press("Enter");
  await page.locator("textarea").focus();
  release(true);
  await page.getByText("Allowed once: mcp.write on #tracker").waitFor();
  // The text holds a space, which would press a button if the next card had taken the focus from
  // the textarea.
  await page.keyboard.type("go on");
  await expect.poll(() => page.inputValue("textarea")).toBe("go on");
  expect(sent.filter(({ channel }) => channel.endsWith("decide")).length).toBe(1);
  await close();
});

test("a click counts only for a card that the user could see there", async () => {
  const { page, sent, show, setTime, close } = await openApprovals([card("one")]);
  const place = await page.getByRole("button", { name: "Allow" }).boundingBox();
  // Clicks on fixed coordinates, not on an element, so that it hits whatever card lies there by
  // then.
  const click = () => page.mouse.click((place?.x ?? 0) + 5, (place?.y ?? 0) + 5);
  await setTime(60_000);
  // Card "two" goes in front and takes the place where the Allow button of card "one" was
  // measured.
  await show([card("two"), card("one")]);
  await click();
  // Answered after a decision that the click may have sent.
  await page.evaluate("vantor.agent.approvals()");
  expect(sent.some(({ channel }) => channel.endsWith("decide"))).toBe(false);
  // The same click now counts: the stage's time stands 600 ms after the value at which the card
  // appeared, and the decision goes to "two".
  await setTime(60_600);
  await click();
  await expect.poll(() => sent.at(-1)?.payload).toMatchObject({ approvalId: "two" });
  await close();
});

test("a refused or failed decision can be tried again", async () => {
  const { page, pending, close } = await openApprovals([card("one")]);
  const allow = page.getByRole("button", { name: "Allow" });
  pending.accept = false;
  await allow.press("Enter");
  await page.getByText("This choice was not accepted. Try again.").waitFor();
  pending.fail = true;
  await allow.press("Enter");
  await page.getByText("Could not record this choice. Try again.").waitFor();
  pending.fail = false;
  // `accept` is still false at the third try. The card can leave all the same, because the list of
  // approvals is empty by now.
  pending.cards = [];
  await allow.press("Enter");
  await allow.waitFor({ state: "detached" });
  await close();
});

test("a card says when it hides the end of a text", async () => {
  // The part that matters stands at the very end, behind 1,600 characters of filler.
  const long = `ls ${"x ".repeat(800)}; rm -r .`;
  const { page, close } = await openApprovals([
    card("one"),
    card("two", { preview: long }),
    card("three", { preview: "SELECT..." }),
  ]);
  await expect.poll(() => page.getByText("Cut off: more may follow.").count()).toBe(1);
  const hints = page.getByText("Scroll to read all of it.");
  // The hint exists in all three cards and is merely hidden where it does not apply, so visibility
  // has to be asked for, not the count.
  const shown = () => hints.evaluateAll((all) => all.map((hint) => hint.checkVisibility()));
  await expect.poll(shown).toEqual([false, true, false]);
  await close();
});

test("a command is read in the order in which it runs, whatever letters it holds", async () => {
  // Under ordinary bidirectional layout the two Hebrew names would swap places on the screen, and
  // the command would seem to have other operands.
  const text = "mv /א /ב 1";
  const shown = { capability: "vantor_ssh", preview: text, arguments: { text, omitted: 0 } };
  const { page, close } = await openApprovals([card("one", shown)]);
  const orders = await page.locator(".approval-card pre").evaluateAll((boxes) =>
    boxes.map((box) => {
      const signs: { sign: string; x: number }[] = [];
      const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
      for (let node = texts.nextNode(); node; node = texts.nextNode()) {
        // The index serves as a range offset, which holds because each character of this text is a
        // single UTF-16 unit.
        for (const [at, sign] of [...(node.textContent ?? "")].entries()) {
          const range = document.createRange();
          range.setStart(node, at);
          range.setEnd(node, at + 1);
          signs.push({ sign, x: range.getBoundingClientRect().x });
        }
      }
      // Sorting by x alone gives the visible order as long as the text stands on one line.
      const fromLeft = signs.sort((one, other) => one.x - other.x);
      return fromLeft.map(({ sign }) => sign).join("");
    }),
  );
  // One box shows the preview and the other the arguments, and both hold the same text.
  expect(orders).toEqual([text, text]);
  await close();
});

test("in a low window neither notices nor long texts push buttons out of sight", async () => {
  const { page, push, event, close } = await openChatStage({ size: { width: 960, height: 640 } });
  const conversationId = chatId("a");
  for (const text of ["a", "b", "c"]) {
    await event({ conversationId, kind: "notice", title: "", text, settings: "mcp" });
  }
  const text = "one more line\n".repeat(60);
  const long = { conversationId, preview: text, arguments: { text, omitted: 9 } };
  await push("vantor:agent:approvals-event", [card("one", long), card("two", long)]);
  const isInSight = (selector: string) => () =>
    page
      .locator(selector)
      .first()
      .evaluate((button) => {
        const { left, top, width, height } = button.getBoundingClientRect();
        // Probes one pixel above the lower edge, so a button that is cut off at the bottom fails.
        // Outside the window the result is null.
        const there = document.elementFromPoint(left + width / 2, top + height - 1);
        return there !== null && button.contains(there);
      });
  await expect.poll(isInSight("[aria-label='Block Broker operation']")).toBe(true);
  await expect.poll(isInSight("#agent-attach")).toBe(true);
  await close();
});

test("notices stand once, the newest last, and arguments say how much is missing", async () => {
  const shown = { text: '{"a": 1}', omitted: 12_345 };
  const { page, close } = await openApprovals([card("one", { arguments: shown })]);
  await page.getByText("Arguments cut off: 12,345 more characters are not shown.").waitFor();
  await page.evaluate(() => {
    const { approvals } = globalThis as unknown as {
      approvals: { addNotice(id: string, notice: object): void };
    };
    // Five different texts, with "b" twice. After "e" the oldest, "a", is gone; the second "b"
    // replaces the first and moves to the end, which leaves c, d, e, b.
    for (const text of ["a", "b", "c", "d", "e", "b"]) {
      approvals.addNotice("c", { title: "", text, settings: "mcp" });
    }
  });
  const notices = page.getByRole("group", { name: "Tool blocked" });
  await expect.poll(() => notices.locator("p").allInnerTexts()).toEqual(["c", "d", "e", "b"]);
  await notices.last().getByRole("button", { name: "Open settings" }).click();
  await expect.poll(() => page.title()).toBe("mcp");
  await notices.last().getByRole("button", { name: "Dismiss" }).click();
  await expect.poll(() => notices.count()).toBe(3);
  await close();
});
