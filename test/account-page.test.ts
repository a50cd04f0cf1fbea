/*
 * Mounts the account and memory settings in a page of their own and answers their requests with
 * made-up statuses. A test opens the page with a first status, gives answers for the channels it
 * needs, acts by mouse or keyboard and reads the texts that follow. Some answers read a variable
 * when the request comes, so a test can change the outcome between two requests. The page also
 * counts account changes on its body, which lets a test wait for one particular change.
 */
import { expect, onTestFinished, test } from "vitest";
import type { AccountState, AccountStatus } from "../common/account";
import { openStage } from "./stage";

const account = (state: AccountState, message: string | null = null): AccountStatus => {
  // An account that is offline keeps its names, while `error` and `signed-out` carry null for
  // both.
  const isKnown = state === "authenticated" || state === "offline";
  return {
    state,
    displayName: isKnown ? "Ada Example" : null,
    organizationName: isKnown ? "Example Works" : null,
    message,
  };
};

/** The account's and memory's settings, one below the other. */
async function open(status: AccountStatus, answers: Record<string, () => unknown> = {}) {
  // The dialogs stay in the cut-down body because the sign-out question opens one of them. The
  // test's own answers are spread last, so they could replace the first status too.
  const { page, sent, close } = await openStage({
    script: `
      import { mountAccount } from "./account/account-pane";
      import { installDialogs } from "./start/wire-dialogs";
      const pages = ["account", "memory"].map((id) => document.getElementById("settings-" + id));
      const dialogs = [...document.querySelectorAll("dialog")];
      for (const page of pages) page.hidden = false;
      document.body.replaceChildren(...pages, ...dialogs);
      installDialogs();
      let changes = 0;
      window.account = mountAccount({
        onAccountChanged() {
          document.body.dataset.changes = changes += 1;
        },
      });
    `,
    answers: { "vantor:account:status": () => status, ...answers },
  });
  onTestFinished(close);
  const text = (id: string) => page.textContent(`#${id}`);
  const requests = (name: string) =>
    sent.filter(({ channel }) => channel === `vantor:account:${name}`).length;
  const focused = () => page.evaluate(() => document.activeElement?.id);
  // Until the first status has arrived the page shows "Checking…", and a test that acted sooner
  // would race with it.
  await expect.poll(() => text("account-status")).not.toBe("Checking…");
  return { page, text, requests, focused };
}

test("a sign-in can be cancelled, says why it ended, and can be tried again", async () => {
  let end: (answer: AccountStatus) => void = () => undefined;
  const { page, text, requests, focused } = await open(account("signed-out"), {
    "vantor:account:signIn": () =>
      new Promise((resolve) => {
        // Each sign-in request puts its own resolver here, so the test decides when the browser is
        // done.
        end = resolve;
      }),
    "vantor:account:cancelSignIn": () => {
      const canceled = account("error", "Sign-in was canceled.");
      // Cancelling settles the waiting sign-in and answers its own request with the same status.
      // The page hears of one ending twice and must still show it once.
      end(canceled);
      return canceled;
    },
  });
  expect(await page.isVisible("#account-cancel")).toBe(false);
  await page.focus("#account-sign-in");
  await page.keyboard.press("Enter");
  await expect.poll(() => text("account-status")).toBe("Waiting for browser sign-in…");
  // Focus moves on to the cancel button, which is why the next Enter cancels. Afterwards it is
  // back on the sign-in button, so a further Enter tries again.
  expect(await focused()).toBe("account-cancel");
  expect(await page.isDisabled("#account-sign-out")).toBe(true);
  await page.keyboard.press("Enter");
  await expect.poll(() => text("account-status")).toBe("Signed out");
  expect(await text("account-feedback")).toBe("Sign-in was canceled.");
  expect(await focused()).toBe("account-sign-in");

  await page.keyboard.press("Enter");
  // Until the second request is there, `end` still belongs to the first promise, which is settled,
  // and calling it would do nothing.
  await expect.poll(() => requests("signIn")).toBe(2);
  end(account("authenticated"));
  await expect.poll(() => text("account-status")).toBe("Signed in");
  expect(await text("account-organization")).toBe("Example Works");
  expect(await text("account-feedback")).toBe("");
});

test("signs out only after a question", async () => {
  const { page, text, requests } = await open(account("authenticated"), {
    "vantor:account:signOut": () => account("signed-out"),
  });
  await page.click("#account-sign-out");
  await page.click("dialog[open] >> text=Cancel");
  await page.click("#account-sign-out");
  await page.click("dialog[open] button:text-is('Sign out')");
  await expect.poll(() => text("account-status")).toBe("Signed out");
  // The question was opened twice and cancelled once, so a single request shows that cancelling
  // sends nothing.
  expect(requests("signOut")).toBe(1);
  expect(await page.isVisible("#account-organization-row")).toBe(false);
  expect(await page.isDisabled("#account-query")).toBe(true);
  await page.waitForSelector("[data-changes='1']");
});

test("tells how a refresh ended, but no token", async () => {
  let answer = account("authenticated");
  const { page, text } = await open(account("authenticated"), {
    "vantor:account:refresh": () => answer,
  });
  // An `error` has no wording of its own for the state: here it reads "Signed in", after the
  // cancelled sign-in above "Signed out". In the last row the message names an `access_token`, so
  // the feedback stays empty, but the state is still told.
  const cases: [AccountStatus, state: string, feedback: string][] = [
    [account("authenticated"), "Signed in", "Team state refreshed."],
    [account("authenticated", "Not stored."), "Signed in", "Not stored."],
    [account("offline", "Offline."), "Signed in, offline", "Offline."],
    [account("error", "Suspended."), "Signed in", "Suspended."],
    [account("offline", "No access_token=a"), "Signed in, offline", ""],
  ];
  for (const [index, [ending, state, feedback]] of cases.entries()) {
    answer = ending;
    await page.click("#account-refresh-team");
    // The first two rows both read "Signed in", so the text alone can't tell whether the new
    // answer has come. The counter can: the row with index 1 waits for 2 changes.
    await page.waitForSelector(`[data-changes='${index + 1}']`);
    expect([await text("account-status"), await text("account-feedback")]).toEqual([
      state,
      feedback,
    ]);
  }
});

test("a keyring that is locked can be asked again, and no account is said to be signed out", async () => {
  const { page, text } = await open(
    { ...account("signed-out", "Locked."), isLocked: true },
    {
      "vantor:account:refresh": () => account("authenticated"),
    },
  );
  // The state is `signed-out`, yet `isLocked` takes precedence in what the user reads. The refresh
  // button remains as the way to ask the keyring again.
  expect([await text("account-status"), await text("account-feedback")]).toEqual([
    "Keyring locked",
    "Locked.",
  ]);
  expect(await page.isVisible("#account-manage")).toBe(false);
  await page.click("#account-refresh-team");
  await expect.poll(() => text("account-status")).toBe("Signed in");
});

test("searches team memory from the keyboard, and says when that fails", async () => {
  // The channel calls whatever `answer` holds at that moment. The results are empty objects
  // because only their number is shown.
  let answer = (): unknown => ({ account: account("authenticated"), results: [{}, {}] });
  const { page, text, focused } = await open(account("authenticated"), {
    "vantor:account:memorySearch": () => answer(),
  });
  await page.fill("#account-query", "colours");
  await page.keyboard.press("Enter");
  await expect.poll(() => text("team-memory-result")).toBe("2 Team Memory results");
  await expect.poll(focused).toBe("account-query");
  answer = () => ({ account: account("authenticated", "Offline."), results: null });
  await page.keyboard.press("Enter");
  await expect.poll(() => text("team-memory-result")).toBe("Offline.");
  // A handler that throws makes the request fail. The page then shows a fixed sentence without
  // "Broken", and the button has to be usable again.
  answer = () => {
    throw new Error("Broken");
  };
  await page.click("#account-memory");
  await expect
    .poll(() => text("team-memory-result"))
    .toBe("Team Memory search could not be completed.");
  expect(await page.isEnabled("#account-memory")).toBe(true);
});
