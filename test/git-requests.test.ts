/*
 * Tests the source control and search panels against answers that are made up here. Each test
 * hands openGitStage a table of answers by channel, acts on the page, and compares what is shown
 * and which requests were sent. Many answers read variables of the test, so assigning a new tree
 * changes what the next status request gets. Where the order of events matters, later holds an
 * answer back until the test releases it.
 */
import { expect, test } from "vitest";
import type { GitActionResult, GitCommitRequest, GitIndexMutation } from "../common/git-actions";
import type { SearchRequest, SearchResult } from "../common/search";
import { changed, lib, openGitStage, shop, treeOf } from "./git-stage";

/** An answer that the test gives when it wants to. */
function later<T>() {
  // A promise runs its callback at once, so give is already the real resolve when it is returned.
  // The empty function only gives the variable a value before that.
  let give: (answer: T | PromiseLike<T>) => void = () => undefined;
  const answer = new Promise<T>((resolve) => {
    give = resolve;
  });
  return { answer, give };
}

const STATUS = "vantor:git:status";

test("files that change while an agent works disturb neither the rows nor a commit", async () => {
  // The first sign of a pair stands for the index and the dot for no change, so "M." makes c.txt
  // staged while the other two are not.
  let tree = treeOf(changed("a.txt"), changed("b.txt"), changed("c.txt", "M."));
  let reading = Promise.resolve();
  const committing = later<GitActionResult>();
  const stage = await openGitStage({
    [STATUS]: async () => {
      // The tree is taken before the wait, so a slow answer tells what was true when it was asked,
      // even if the tree has been replaced since.
      const seen = tree;
      await reading;
      return seen;
    },
    "vantor:git:commit": () => committing.answer,
  });
  const { page, paths, refresh, text } = stage;
  await expect.poll(() => paths("#git-files")).toEqual(["a.txt", "b.txt"]);
  await page.focus("#git-files >> text=b.txt");
  await page.fill("#git-commit-message", "Say it");
  await page.click("#git-commit");
  await expect.poll(() => text("#git-commit-status")).toBe("Committing…");
  // A handle to the element itself, not a search by text: it shows later whether this very row was
  // kept or a new one was drawn in its place.
  const row = await page.$("#git-files >> text=b.txt");

  const slow = later<void>();
  // From here on status requests hang until slow is given. The ones before it were answered at
  // once.
  reading = slow.answer;
  const before = stage.requests(STATUS).length;
  await refresh();
  // Replaced only after the first refresh, so the request under way still carries the old tree and
  // only a later one can bring new.txt.
  tree = treeOf(changed("b.txt"), changed("new.txt", "??"), changed("c.txt", "M."));
  // Changes that come meanwhile are answered with one more look.
  for (let change = 0; change < 5; change += 1) await refresh();
  // Six refreshes have been asked for, but no answer has come, so the old rows and counts must
  // still stand.
  expect(await paths("#git-files")).toEqual(["a.txt", "b.txt"]);
  expect(await text("#git-status")).toBe("2 changes · 1 staged · 0 conflicts");
  // Frees the waiting request, and the one that follows it finds the same promise already
  // resolved.
  slow.give();
  await expect.poll(() => paths("#git-files")).toEqual(["b.txt", "new.txt"]);
  expect(await row?.evaluate((element) => element.isConnected)).toBe(true);
  // Six refreshes may cost two requests at most: the one that was under way and one more for all
  // that came after it.
  expect(stage.requests(STATUS).length - before).toBeLessThanOrEqual(2);
  expect(await text("#git-commit-status")).toBe("Committing…");
  expect(await page.isDisabled("#git-commit")).toBe(true);

  // Typed while the commit is still running. Its success must not wipe this newer text, although a
  // finished commit otherwise empties the box.
  await page.fill("#git-commit-message", "Say more");
  tree = treeOf();
  committing.give({ status: "committed", message: "Committed staged changes." });
  await expect.poll(() => text("#git-note")).toBe("No changes");
  expect(await text("#git-commit-status")).toBe("Committed staged changes.");
  expect(await page.inputValue("#git-commit-message")).toBe("Say more");
  expect(await stage.told("files")).toContainEqual(["files", shop.id, 0, null]);
});

test("a declined approval is taken back, and nothing is sent again", async () => {
  const asked = { status: "approval-required", message: "Stage it?", approvalId: "7" };
  const stage = await openGitStage({
    // Without an approval id the answer is a question, with one it is a success. The test can thus
    // tell from the status whether the id was sent along.
    [STATUS]: () => treeOf(changed("a.txt")),
    "vantor:git:index-mutate": ({ approvalId }: GitIndexMutation) =>
      approvalId === null ? asked : { status: "changed", message: "Staged change." },
    "vantor:git:index-dismiss-approval": () => undefined,
  });
  const { page, requests, text } = stage;
  const mutations = () => requests("vantor:git:index-mutate");
  await page.click('[aria-label="Stage a.txt"]');
  await expect.poll(() => text("#git-approval-message")).toBe("Stage it?");
  await page.waitForSelector("#git-approval-accept:not([aria-disabled])");
  await page.keyboard.press("Escape");
  await expect
    .poll(() => requests("vantor:git:index-dismiss-approval"))
    .toEqual([{ approvalId: "7" }]);
  // Declining leaves no message behind, and the count of one shows that the request was not
  // repeated.
  expect(await text("#git-commit-status")).toBe("");
  expect(mutations()).toHaveLength(1);

  // The same action from the row's menu starts afresh: it is asked about again, and this time
  // accepted.
  await page.click("#git-files >> text=a.txt", { button: "right" });
  await page.click("[role=menuitem] >> text=Stage");
  await page.click("#git-approval-accept");
  await expect.poll(() => text("#git-commit-status")).toBe("Staged change.");
  const request = { projectId: shop.id, operation: "stage", relativePath: "a.txt" };
  // The last request is the asked one with the id of its approval filled in.
  expect(mutations().at(-1)).toEqual({ ...request, approvalId: "7" });
});

test("says what Stage All has left out, and why", async () => {
  // Used twice below for the same path, so a count of findings would say 2 where the notice has to
  // say 1 file.
  const finding = { path: "keys.txt", rule_name: "Key", status: "OPEN", severity: "REVIEW" };
  const stage = await openGitStage({
    [STATUS]: () => treeOf(changed("a.txt"), changed("link", "??")),
    "vantor:git:index-mutate": () => ({
      status: "partial",
      message: "Staged 2 changes. 2 changes not staged.",
      done: 2,
      skipped: [
        { path: "link", reason: "unsafe-path" },
        { path: "keys.txt", reason: "secret-safeguard" },
      ],
      review: { reviewId: "r", root: "/home/me/shop", findings: [finding, finding] },
    }),
  });
  const { page, text } = stage;
  await expect.poll(() => page.isEnabled("#git-stage-all")).toBe(true);
  await page.click("#git-stage-all");
  // The second sentence of the answer is dropped here, since the notices below tell what was left
  // out.
  await expect.poll(() => text("#git-commit-status")).toBe("Staged 2 changes.");
  expect(await text("#git-stage-notice-heading")).toBe(
    "1 change was not staged and is still in Changes.",
  );
  // Two changes were skipped, but keys.txt belongs to the review notice. That leaves one for this
  // list, which is why the heading says 1.
  expect(await page.locator("#git-stage-notice-list strong").allTextContents()).toEqual(["link"]);
  expect(await text("#git-review-notice-message")).toBe(
    "Dozo Zodod found possible secret exposure in 1 file that needs review before staging.",
  );
  // They belong to this project.
  await page.selectOption("#git-project", lib.id);
  await expect.poll(() => page.isVisible("#git-review-notice")).toBe(false);
  expect(await page.isVisible("#git-stage-notice")).toBe(false);
});

test("commits flagged files only with their review", async () => {
  const finding = { path: "keys.txt", rule_name: "Key", status: "OPEN", severity: "REVIEW" };
  const review = { reviewId: "r", root: "/home/me/shop", findings: [finding] };
  const stage = await openGitStage({
    // Added to the index already, so there is something to commit.
    [STATUS]: () => treeOf(changed("keys.txt", "A.")),
    "vantor:git:commit": ({ reviewId }: GitCommitRequest) =>
      reviewId === "r"
        ? { status: "committed", message: "Committed staged changes." }
        : { status: "blocked", message: "Flagged", reason: "safeguard-review", review },
    "vantor:git:commit-dismiss-approval": () => undefined,
  });
  const { page, requests, text } = stage;
  // The blanks around the message are there to be trimmed: the requests below carry "Add a key".
  await page.fill("#git-commit-message", " Add a key ");
  await expect.poll(() => page.isEnabled("#git-commit")).toBe(true);
  await page.keyboard.press("Control+Enter");
  await expect
    .poll(() => text("#git-review-notice-message"))
    .toBe(
      "Dozo Zodod found possible secret exposure in 1 staged file. Review it before committing.",
    );
  await page.click("#git-review-notice-view");
  // Not awaited here, because the commit ends only after the approval that is clicked further
  // down. Waiting at this point would never finish.
  const outcome = page.evaluate(() => session.commit());
  await expect
    .poll(() => text("#git-approval-message"))
    .toBe(
      "Commit the staged files in shop, including 1 that Dozo Zodod flagged for possible secrets? Committing may keep sensitive content in Git history permanently. Nothing is pushed.",
    );
  await page.click("#git-approval-accept");
  expect(await outcome).toEqual({ message: "Committed staged changes." });
  const request = { projectId: shop.id, message: "Add a key", approvalId: null };
  // The first request was blocked for want of a review, the second names it. Both have a null
  // approval id: no answer here asks for approval, so the question came from the page itself.
  expect(requests("vantor:git:commit")).toEqual([request, { ...request, reviewId: "r" }]);
  expect(await page.isVisible("#git-review-notice")).toBe(false);
});

test("shows the status of the chosen project alone, and tells failures in plain words", async () => {
  const slow = later<never>();
  const stage = await openGitStage({
    // The project shown first gets no answer until the test gives one, while the other is answered
    // at once.
    [STATUS]: ({ projectId }: { projectId: string }) =>
      projectId === shop.id ? slow.answer : treeOf(changed("lib.txt")),
    "vantor:git:diff": () => Promise.reject(new Error("Diff is too large")),
  });
  const { page, paths, text } = stage;
  await page.selectOption("#git-project", lib.id);
  await expect.poll(() => paths("#git-files")).toEqual(["lib.txt"]);
  // The answer for shop comes when lib is already chosen. The click and the error after it give it
  // time to arrive before the rows are checked again.
  slow.give(treeOf(changed("shop.txt")) as never);
  await page.click("#git-files >> text=lib.txt");
  // The page puts the error of the main process into its own words.
  await expect.poll(() => text("#git-error")).toBe("This diff is too large to show.");
  expect(await paths("#git-files")).toEqual(["lib.txt"]);
});

test("offers to stage what is not listed any more", async () => {
  // The only listed file is staged, so Changes counts 0. As the list was cut short, there may be
  // unstaged files beyond it, and Stage All has to stay enabled.
  const status = { ...treeOf(changed("a.txt", "A.")), truncated: true };
  const { page, text } = await openGitStage({ [STATUS]: () => status });
  await expect.poll(() => text("#git-changes-label")).toBe("Changes (0)");
  expect(await page.isEnabled("#git-stage-all")).toBe(true);
});

test("search shows the newest answer, grouped by file, and opens a hit at its line", async () => {
  const first = later<SearchResult>();
  const hit = (path: string, line: number, projectId = shop.id) => ({
    projectId,
    path,
    line,
    text: `  found\t${"x".repeat(200)}`,
  });
  // The tab takes index 0 and seven times "before " takes 1 to 49, so "word" covers 50 to 53. The
  // end is exclusive.
  const match = { start: 50, end: 54 };
  const late = { ...hit("a/b.ts", 9), text: `\t${"before ".repeat(7)}word after`, match };
  // The same path occurs in two projects, and the hits of shop are split by the one of lib, so
  // grouping has to go by project and path together.
  const hits = [hit("a/b.ts", 3), hit("a/b.ts", 1, lib.id), late];
  const stage = await openGitStage({
    [STATUS]: () => treeOf(),
    "vantor:search:run": ({ query }: SearchRequest) => {
      if (query === "first") return first.answer;
      if (query === "bad") throw new Error("Search failed");
      return { available: true, hits, truncated: true };
    },
  });
  const { page, requests, text, told } = stage;
  const search = async (query: string) => {
    await page.fill("#search-query", query);
    await page.keyboard.press("Enter");
  };
  await search("first");
  await expect.poll(() => text("#search-status")).toBe("Searching…");
  await search(" second ");
  await expect.poll(() => text("#search-status")).toBe("3 matches. Results were truncated.");
  // The older search is answered last and with no hits. If it were taken, the three rows would
  // vanish.
  first.give({ available: true, hits: [], truncated: false });
  // Three hits make two groups. Each heading reads as the path with the project's name right after
  // it.
  expect(await page.locator(".search-file").allTextContents()).toEqual(["a/b.tsshop", "a/b.tslib"]);
  // The 3 is the line number. The leading blanks are gone and the tab has become a space: "found",
  // the space and 134 letters make 140 characters before the cut.
  expect(await page.locator(".search-hit").first().textContent()).toBe(
    `3found ${"x".repeat(134)}…`,
  );
  const found = page.locator(".search-found >> text=word");
  // The front is cut at index 34, 16 characters ahead of the match, so that the match stays in
  // sight.
  await expect
    .poll(() => found.evaluate((mark) => mark.closest(".search-text")?.textContent))
    .toBe("…e before before word after");
  await page.click(".search-hit >> nth=1");
  await expect.poll(() => told("reveal")).toEqual([["reveal", 8, 0]]);
  // The editor takes the focus along, and the next hit waits.
  await page.click(".search-hit >> nth=2");
  await stage.focus(lib.id);
  // Moving the focus to another project must not clear the results, or the remaining hits could
  // not be opened.
  expect(await page.locator(".search-hit").count()).toBe(3);
  await stage.focus(shop.id);
  // The query arrives trimmed, and filters left blank are sent as null.
  expect(requests("vantor:search:run").at(-1)).toEqual({
    projectId: shop.id,
    query: "second",
    include: null,
    exclude: null,
    regex: false,
    matchCase: false,
    wholeWord: false,
  });

  // The button is disabled meanwhile.
  await page.focus("#search-run");
  await page.keyboard.press("Enter");
  // A disabled button cannot keep the focus, so the keyboard has to end up in the query.
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe("search-query");

  await search("bad");
  await expect.poll(() => text("#search-error")).toBe("Search could not finish.");
  // A failed search also removes the hits of the one before.
  expect(await page.locator(".search-hit").count()).toBe(0);
  await stage.focus(null);
  expect(await text("#search-empty")).toBe("Open or focus a folder to search.");
  expect(await page.isDisabled("#search-query")).toBe(true);
});

/**
 * A global of the page, for the callback given to page.evaluate. This only tells the compiler its
 * type; in the test's own process no such value exists.
 */
declare const session: { commit(): Promise<unknown> };

test("goes on from the keyboard where a row was, and folds no section with its buttons", async () => {
  let tree = treeOf(changed("a.txt"), changed("b.txt"));
  const stage = await openGitStage({
    [STATUS]: () => tree,
    "vantor:git:index-mutate": () => {
      // The tree changes within the answer, so a status read after the staging finds a.txt staged.
      tree = treeOf(changed("b.txt"), changed("a.txt", "M."));
      return { status: "changed", message: "Staged change." };
    },
  });
  const { page, paths } = stage;
  await page.focus('[aria-label="Stage a.txt"]');
  await page.keyboard.press("Enter");
  await expect.poll(() => paths("#git-staged")).toEqual(["a.txt"]);
  // The row that had the focus has left Changes, so the keyboard goes on at the row that took its
  // place.
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.textContent))
    .toMatch("b.txt");

  tree = treeOf();
  await stage.refresh();
  await expect.poll(() => page.isDisabled("#git-stage-all")).toBe(true);
  // Forced, since Playwright would otherwise wait for the button to be enabled. The click on a
  // disabled button must not reach the section and fold it.
  await page.click("#git-stage-all", { force: true });
  expect(await page.locator(".git-section[open]").count()).toBe(3);
});
