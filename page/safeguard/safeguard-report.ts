/*
 * Runs the safeguard notice bar and the one dialog that shows either the folder reports or a git
 * review. The variable review decides which: when it is set, draw shows that review, otherwise the
 * reports. Drawing rebuilds the dialog body from state, so ticks, busy flag and status live in the
 * ShownReview object and not in the page. Scan events renew the reports and the notice, while git
 * review steps go through runStep, which replaces or ends the review.
 */
import type { GitSafeguardReview } from "../../common/git-actions";
import {
  openFileCount,
  type SafeguardNotice,
  type ScopeFolderReport,
} from "../../common/safeguard-findings";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { leaveFocus } from "../shell/keep-focus";
import { groupSafeguardFindings } from "./finding-groups";
import {
  countOf,
  type FileTicks,
  fileGroup,
  lastPathPiece,
  type OpenFinding,
} from "./folder-report";
import type { CommitReviewSession, ReviewStepOutcome, StagingReviewSession } from "./reviews";

type Step = () => Promise<ReviewStepOutcome>;

/**
 * One opening of a review. Its identity matters: openReview makes a new object each time, and
 * runStep compares objects to notice that its review has been replaced meanwhile.
 */
interface ShownReview {
  kind: "staging" | "commit";
  session: StagingReviewSession | CommitReviewSession;
  /** Paths that the user has ticked. */
  selected: Set<string>;
  /**
   * True while a step runs. It disables the tick boxes and step buttons and blocks a second step.
   */
  isBusy: boolean;
  /**
   * The message of the last step. While it is empty, its paragraph is hidden.
   */
  status: string;
}

const REPORT_CAPTION =
  "Dozo Zodod found explicit secret-like material. This report is informational; choose any action appropriate for your project.";

const REVIEW_TEXTS = {
  staging: {
    caption:
      "Dozo Zodod held these files back from staging. Open each one, then tick only the files you have reviewed and want to stage. Unticked files stay unstaged. Secret values are never shown.",
    tick: (path: string) => `I have reviewed ${path} and want to stage it`,
    counter: "selected",
  },
  commit: {
    caption:
      "Dozo Zodod found possible secret exposure in these staged files. Open each one, then tick every file you have reviewed and accept committing. Committing may keep sensitive content in Git history. Secret values are never shown.",
    tick: (path: string) => `I have reviewed ${path} and accept committing it`,
    counter: "acknowledged",
  },
};

/**
 * Says that granted folders hold credentials, and shows them in a dialog. The same dialog has the
 * files that git holds back from staging or committing.
 */
export function mountSafeguardScope(openFinding: OpenFinding) {
  const { notice, message, dialog, body, ...parts } = elements({
    notice: "#safeguard-notice",
    message: "#safeguard-notice-message",
    view: "button#safeguard-notice-view",
    dismiss: "button#safeguard-notice-dismiss",
    dialog: "dialog#safeguard-report-dialog",
    body: "#safeguard-report-body",
  });
  const { safeguardScope } = vantor;
  // Kept up to date by scan events even while a review covers the reports.
  let reports: ScopeFolderReport[] = [];
  // Undefined means that the dialog is for the plain folder reports.
  let review: ShownReview | undefined;

  function paintNotice({ visible, fileCount, folderCount }: SafeguardNotice) {
    // A count of 0 hides the bar even if the notice is marked visible. For 3 files in 2 folders
    // the text ends "in 3 files across 2 folders."; with one folder the last part is dropped.
    notice.hidden = !visible || fileCount === 0;
    const folders = folderCount > 1 ? ` across ${folderCount} folders` : "";
    message.textContent = notice.hidden
      ? ""
      : `Dozo Zodod found possible secret exposure in ${countOf(fileCount, "file")}${folders}.`;
    // It may be cut in a narrow window.
    message.title = message.textContent;
  }

  /** A failed request leaves the bar as it is: the next scan tells the same. */
  const refreshNotice = () => safeguardScope.summary().then(paintNotice, () => undefined);

  function draw() {
    if (review) body.replaceChildren(reviewSection(review));
    else if (reports.length === 0) {
      body.replaceChildren(el("p", { className: "empty-state" }, "No open Dozo Zodod findings."));
    } else body.replaceChildren(...reports.map(reportSection));
  }

  /** The keyboard stays on its button, and so in the part of the report that the user reads. */
  function drawAnew() {
    const buttons = () => [...body.querySelectorAll("button")];
    // Drawing discards the old buttons, so the focused one is remembered by position: if the third
    // had the focus, the new third gets it. If no button in the body had it, the index is -1,
    // nothing is found and the focus isn't moved.
    const focused = buttons().indexOf(document.activeElement as HTMLButtonElement);
    draw();
    buttons()[focused]?.focus({ preventScroll: true });
  }

  function reportSection({ root, scan }: ScopeFolderReport) {
    // The answer isn't used here, since new reports arrive through the scan event. A failure
    // leaves the report as it is.
    const rescan = () => void safeguardScope.rescan({ root }).catch(() => undefined);
    return el(
      "section",
      {},
      heading(root, countOf(openFileCount(scan.findings), "file")),
      el("p", { className: "text-muted" }, REPORT_CAPTION),
      el("div", { className: "toolbar" }, button("Scan again", rescan)),
      ...groupSafeguardFindings(scan.findings).map((group) => fileGroup(group, root, openFinding)),
    );
  }

  function reviewSection(shown: ShownReview) {
    const { kind, session, selected, isBusy, status } = shown;
    const { root, findings } = session.review;
    const { caption, tick, counter } = REVIEW_TEXTS[kind];
    const groups = groupSafeguardFindings(findings);
    const counted = el("span", { className: "text-muted", ariaLive: "polite" });
    // Made before the bar is painted, because paintBar switches these same buttons on and off.
    const steps = reviewSteps(shown, groups.length);

    function paintBar() {
      // Counts groups and not ticked paths, so the number can't exceed the total beside it: two
      // ticked groups out of five give "2 of 5 selected".
      const count = groups.filter(({ path }) => selected.has(path)).length;
      counted.textContent = `${count} of ${groups.length} ${counter}`;
      // A running step disables every button, whatever the count is.
      for (const step of steps) step.button.disabled = isBusy || !step.isReady(count);
    }

    const ticks: FileTicks = {
      isTicked: (path) => selected.has(path),
      isBusy,
      label: tick,
      onTick(path, isTicked) {
        if (isTicked) selected.add(path);
        else selected.delete(path);
        // Only the bar is updated. A full draw would replace the tick box that was just used, and
        // it would lose the keyboard.
        paintBar();
      },
    };
    // Sets the count and the disabled buttons before the section is shown, as ticks may have been
    // carried over from an earlier opening.
    paintBar();
    const files = countOf(groups.length, "file");
    return el(
      "section",
      {},
      heading(root, `${files} need ${kind} review`),
      el("p", { className: "text-muted" }, caption),
      el("div", { className: "toolbar" }, ...steps.map((step) => step.button), counted),
      el("p", { role: "status", hidden: status === "" }, status),
      ...groups.map((group) => fileGroup(group, root, openFinding, ticks)),
    );
  }

  function reviewSteps(shown: ShownReview, fileCount: number) {
    const { session, selected } = shown;
    // Each step pairs its button with a test of the ticked count. The click passes the shown
    // review along, so that runStep can tell later whether it is still the current one.
    const step = (label: string, isReady: (count: number) => boolean, run: Step) => ({
      button: button(label, () => runStep(shown, run)),
      isReady,
    });
    if ("commit" in session) {
      // A commit takes in every listed file, so all must be ticked: 2 of 3 keeps the button
      // disabled, 3 of 3 enables it. The first test is needed because 0 of 0 would otherwise pass.
      const isWhole = (count: number) => fileCount > 0 && count === fileCount;
      return [step("Commit Reviewed Files", isWhole, () => session.commit())];
    }
    // Staging can be partial, so one tick is enough for the first button. "Stage All" ignores the
    // ticks and needs only a file in the list, and a new scan can be started even with an empty
    // list.
    return [
      step(
        "Stage Selected Files",
        (count) => count > 0,
        () => session.stage([...selected]),
      ),
      step(
        "Stage All",
        () => fileCount > 0,
        () => session.stageAll(),
      ),
      step(
        "Scan again",
        () => true,
        () => session.rescan(),
      ),
    ];
  }

  async function runStep(shown: ShownReview, run: Step) {
    if (shown.isBusy) return;
    shown.isBusy = true;
    // Drawn at once, so that the buttons and boxes are disabled while the step runs.
    draw();
    // A rejected step becomes undefined, which leads to the fallback message below and leaves
    // ticks and review alone.
    const outcome = await run().catch(() => undefined);
    shown.isBusy = false;
    // The git panel may have closed this review, or opened another one.
    if (review !== shown) return;
    shown.status = outcome?.message ?? "Could not complete that. Nothing was staged.";
    // After a step that did something, the old ticks no longer hold: the user has to judge the new
    // findings afresh. An outcome without a review ends it and closes the dialog.
    if (outcome && !outcome.unchanged) {
      shown.selected.clear();
      if (!outcome.review) return closeReview();
      shown.session.review = outcome.review;
    }
    draw();
  }

  function openReview(
    kind: ShownReview["kind"],
    session: ShownReview["session"],
    isSame: (earlier: GitSafeguardReview) => boolean,
  ) {
    // Ticks outlive a reopening of the same review, but only for files still listed. With a and b
    // ticked before and findings now in b and c, only b stays ticked. A review of another kind,
    // root or id starts with none.
    const paths = new Set(session.review.findings.map(({ path }) => path));
    const ticked = review?.kind === kind && isSame(review.session.review) ? review.selected : [];
    const selected = new Set([...ticked].filter((path) => paths.has(path)));
    review = { kind, session, selected, isBusy: false, status: "" };
    show();
  }

  function closeReview() {
    // Callers may ask for this at any time. Without a review nothing happens, so an open folder
    // report isn't closed by it.
    if (!review) return;
    // Clearing this also tells a step still running that its review is over.
    review = undefined;
    dialog.close();
  }

  function show() {
    draw();
    // The dialog may already be open with other content. Then only the body changes, and it starts
    // from the top.
    if (!dialog.open) dialog.showModal();
    body.scrollTop = 0;
  }

  parts.view.addEventListener("click", () => {
    // The notice is about granted folders, so its button leads to the reports even if a review was
    // shown last.
    review = undefined;
    show();
  });
  parts.dismiss.addEventListener("mousedown", leaveFocus);
  parts.dismiss.addEventListener("click", () => {
    notice.hidden = true;
  });
  // The summary is asked for again, as the findings may have changed while the dialog covered the
  // bar.
  dialog.addEventListener("close", refreshNotice);
  safeguardScope.onEvent((event) => {
    reports = event.reports;
    paintNotice(event.notice);
    // An open review isn't redrawn, since these events don't carry its findings. The new reports
    // are shown the next time the dialog displays them.
    if (dialog.open && !review) drawAnew();
  });
  safeguardScope.reports().then(
    (answer) => {
      reports = answer;
    },
    () => undefined,
  );
  refreshNotice();

  return {
    // Staging reviews count as the same when they are of the same root, commit reviews when they
    // have the same review id. That decides whether earlier ticks are kept.
    openStagingReview: (session: StagingReviewSession) =>
      openReview("staging", session, ({ root }) => root === session.review.root),
    openCommitReview: (session: CommitReviewSession) =>
      openReview("commit", session, ({ reviewId }) => reviewId === session.review.reviewId),
    closeStagingReview: closeReview,
  };
}

function heading(root: string, summary: string) {
  const name = showDirectionControls(lastPathPiece(root));
  // The heading shows just the last piece of the path, and the tooltip has the whole root.
  return el("h3", { title: root }, `${name} · ${summary}`);
}

function button(label: string, onclick: () => void) {
  return el("button", { type: "button", onclick }, label);
}
