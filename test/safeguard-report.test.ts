/*
 * Tests the report on found secrets, and the dialogs that hold back a commit or a staging, in a
 * real page with scripted answers behind it. Each test opens the page through openPage, which also
 * puts recorders in the place of the editor, so that a test can read what the panel asked of it.
 * The same four findings serve throughout: two paths that differ in case only, and one plain file.
 */
import { readFileSync } from "node:fs";
import { afterEach, expect, test } from "vitest";
import {
  type FindingReference,
  type SafeguardFinding,
  type ScopeFolderReport,
  safeguardRule,
  scopeScanReport,
} from "../common/safeguard-findings";
import { openStage, type Stage } from "./stage";

/**
 * Kept outside the tests so that the hook can close the stage after a failed test too. It stays
 * undefined if opening failed, and then nothing is closed.
 */
let stage: Stage | undefined;
afterEach(() => stage?.close());

/**
 * The rule's own fields come from safeguardRule. The fingerprint joins path and line, so findings
 * of one file differ as long as their lines do, as with src/app.env3 and src/app.env0.
 */
function finding(path: string, rule_id: string, line: number): SafeguardFinding {
  const preview = { redacted_preview: "KEY=••••••••", fingerprint: `${path}${line}` };
  return { path, rule_id, ...safeguardRule(rule_id), ...preview, status: "OPEN", line };
}

/**
 * The order matters: tests rely on b.ts being last, both for the last checkbox and for slice(3).
 */
const findings = [
  finding("src/app.env", "content.jwt", 3),
  finding("src/APP.env", "content.jwt", 9),
  finding("src/app.env", "content.private_key_pem", 0),
  finding("b.ts", "content.named_secret", 1),
];
const reports: ScopeFolderReport[] = [{ root: "/home/me/shop", scan: scopeScanReport(findings) }];
const notice = { folderCount: 1, fileCount: 2, visible: true };

async function openPage() {
  // In the script, did makes a recorder that appends its name and arguments to the page's editor
  // list. It answers true, because push returns the new length, which is above zero. The list
  // keeps the order of calls as well.
  stage = await openStage({
    markup: readFileSync("page/safeguard/safeguard.html", "utf8"),
    script: `
      import { mountSafeguardPanel } from "./safeguard/safeguard-panel";
      import { paintIcons } from "./shell/icons";
      paintIcons();
      const did = (name) => (...values) => editor.push([name, ...values]) > 0;
      globalThis.editor = [];
      globalThis.safeguard = mountSafeguardPanel({
        showEditor: did("show"),
        openGrantedFile: async (...values) => did("open")(...values),
        revealPosition: did("reveal"),
        setStatus: did("status"),
      });
    `,
    answers: {
      "vantor:safeguard-scope:summary": () => notice,
      "vantor:safeguard-scope:reports": () => reports,
      "vantor:safeguard-scope:rescan": () => undefined,
      "vantor:safeguard-scope:open": (payload) => {
        const { path, line } = payload as FindingReference;
        // One path fails and the others succeed, so a single page can show both outcomes.
        if (path === "b.ts")
          return { error: "That file is no longer present in the scanned folder." };
        return { rootId: "shop", relativePath: path, line };
      },
    },
  });
  const { page } = stage;
  // The panel has its summary once this text is shown, so tests start from a notice that is
  // already there.
  await page.getByText("Dozo Zodod found possible secret exposure in 2 files.").waitFor();
  return stage;
}

test("shows what was found, folder by folder", async () => {
  const { page, sent, push } = await openPage();
  await page.getByText("View report").click();
  const dialog = page.getByRole("dialog", { name: "Dozo Zodod report" });
  await expect
    .poll(() => dialog.getByRole("heading").allTextContents())
    .toEqual(["Dozo Zodod report", "shop · 2 files", "app.env", "b.ts"]);
  await expect
    .poll(() => dialog.locator(".safeguard-rule").allTextContents())
    .toEqual([
      "REVIEW  ·  Possible token  ·  2 instances",
      "CRITICAL  ·  Possible private key  ·  1 instance",
      "REVIEW  ·  Possible secret assignment  ·  1 instance",
    ]);
  await dialog.getByText("Scan again").click();
  await expect.poll(() => sent.at(-1)).toMatchObject({ payload: { root: "/home/me/shop" } });
  // New reports redraw the dialog while the button has the keyboard. Without care for the focus it
  // would fall back to the body.
  await push("vantor:safeguard-scope:event", { notice, reports });
  await expect.poll(() => page.evaluate("document.activeElement.textContent")).toBe("Scan again");

  await push("vantor:safeguard-scope:event", {
    notice: { folderCount: 0, fileCount: 0, visible: false },
    reports: [],
  });
  await dialog.getByText("No open Dozo Zodod findings.").waitFor();
  await expect.poll(() => page.locator("#safeguard-notice").isHidden()).toBe(true);
});

test("opens a finding in the editor, or says why not", async () => {
  const { page } = await openPage();
  await page.getByText("View report").click();
  await page.getByText("Open file at line 1").click();
  // The status is the sole entry: after a refusal the editor is neither shown nor given a file.
  // The report stays open, as the next click needs it.
  await expect
    .poll(() => page.evaluate("editor"))
    .toEqual([["status", "That file is no longer present in the scanned folder."]]);
  await page.getByText("Open file at line 3").click();
  await page.getByRole("dialog").waitFor({ state: "hidden" });
  await expect
    .poll(() => page.evaluate("editor.slice(1)"))
    .toEqual([["show"], ["open", "shop", "src/app.env", "app.env"], ["reveal", 2, 0]]);
});

test("opens the file that was clicked, though another one's name differs in case only", async () => {
  const { page } = await openPage();
  // The function runs in the page and cannot see variables of the test, so the findings go along
  // as an argument.
  await page.evaluate((given) => {
    const { safeguard } = globalThis as never as {
      safeguard: { openCommitReview(session: object): void };
    };
    safeguard.openCommitReview({ review: { reviewId: "1", root: "/shop", findings: given } });
  }, findings);
  await page.getByText("Open file at line 9").click();
  await page.getByRole("dialog").waitFor({ state: "hidden" });
  // Entry 0 is the call that shows the editor. The file must come from the finding that was
  // clicked, since the shared heading bears the name of the other path.
  await expect
    .poll(() => page.evaluate("editor[1]"))
    .toEqual(["open", "shop", "src/APP.env", "APP.env"]);
});

test("a dismissed notice comes back when the report is closed", async () => {
  const { page } = await openPage();
  await page.getByText("View report").click();
  // Clicked by script, which works even where an open dialog keeps the mouse from the button.
  await page.evaluate("document.getElementById('safeguard-notice-dismiss').click()");
  await expect.poll(() => page.locator("#safeguard-notice").isHidden()).toBe(true);
  await page.keyboard.press("Escape");
  await page.locator("#safeguard-notice").waitFor();
});

test("a commit waits until every held file is ticked", async () => {
  const { page } = await openPage();
  await page.evaluate((given) => {
    const { safeguard } = globalThis as never as {
      safeguard: { openCommitReview(session: object): void };
    };
    safeguard.openCommitReview({
      review: { reviewId: "1", root: "/home/me/shop", findings: given },
      // With unchanged set, the dialog stays open with its message and ticks, as the last two
      // waits check.
      commit: async () => ({ message: "Enter a commit message first.", unchanged: true }),
    });
  }, findings);
  const commit = page.getByText("Commit Reviewed Files");
  const ticks = page.getByRole("checkbox");
  await page.getByText("0 of 2 acknowledged").waitFor();
  await ticks.first().check();
  // One tick of two is not enough.
  await expect.poll(() => commit.isDisabled()).toBe(true);
  await ticks.last().check();
  await commit.click();
  await page.getByText("Enter a commit message first.").waitFor();
  await page.getByText("2 of 2 acknowledged").waitFor();
});

test("staging takes the ticked files, and keeps ticks of files that are still held", async () => {
  const { page } = await openPage();
  const open = (given: SafeguardFinding[]) =>
    page.evaluate((list) => {
      const { safeguard } = globalThis as never as {
        safeguard: { openStagingReview(session: object): void };
      };
      // The session holds functions, which cannot be handed over to the page, so it is put
      // together there. The random id makes the second call a new session, and not the first one
      // again.
      safeguard.openStagingReview({
        review: { reviewId: String(Math.random()), root: "/home/me/shop", findings: list },
        // An array in a template is joined with commas, so the message names exactly the paths
        // that were handed over.
        stage: async (paths: string[]) => ({ message: `Staged ${paths}`, unchanged: true }),
        stageAll: async () => ({ message: "All staged" }),
        // The error's own text, busy, is not what the user gets to read: the dialog shows a
        // general sentence.
        rescan: () => Promise.reject(new Error("busy")),
      });
    }, given);
  await open(findings);
  await page.getByText("shop · 2 files need staging review").waitFor();
  await page.getByRole("checkbox").last().check();
  // Only b.ts is left, the file ticked just before. Its tick has to survive the change, hence 1 of
  // 1.
  await open(findings.slice(3));
  await page.getByText("1 of 1 selected").waitFor();
  await page.getByText("Stage Selected Files").click();
  await page.getByText("Staged b.ts").waitFor();
  await page.getByText("Scan again").click();
  await page.getByText("Could not complete that. Nothing was staged.").waitFor();
  // This answer has no unchanged mark, and so the dialog closes.
  await page.getByText("Stage All").click();
  await page.getByRole("dialog").waitFor({ state: "hidden" });
});
