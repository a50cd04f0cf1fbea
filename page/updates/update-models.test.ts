/*
 * Checks the three models of the update state, with neither a page nor a main process. Each row
 * changes a full default status, an installable 1.3.0 over a running 1.2.0, and the tables compare
 * what the menu, the notice and the About dialog make of it. The last test covers a running
 * download, which ignores that its version was put off.
 */
import { expect, test } from "vitest";
import type { UpdateStatus } from "../../common/updates";
import { updateAboutModel, updateNoticeModel, updateUiModel } from "./update-models";

const status = (changes: Partial<UpdateStatus>): UpdateStatus => ({
  configured: true,
  state: "available",
  version: "1.2.0",
  availableVersion: "1.3.0",
  message: "So it is.",
  installable: true,
  progress: null,
  ...changes,
});
/**
 * Spread into a row, this makes a status that knows of no newer version.
 */
const none = { availableVersion: null, installable: false };

test.each<[Partial<UpdateStatus>, string, string | undefined, string]>([
  [{ configured: false, ...none }, "Update Vantor…", undefined, "Not configured"],
  [{ state: "checking", ...none }, "Checking for Updates…", undefined, "So it is."],
  [{ state: "downloading", progress: 45 }, "Downloading Update… 45%", undefined, "So it is. 45%"],
  [{ state: "downloading" }, "Downloading Update…", undefined, "So it is."],
  [{}, "Download Vantor 1.3.0…", "download", "So it is."],
  [{ availableVersion: "\n" }, "Download Update…", "download", "So it is."],
  [{ installable: false }, "Download Vantor 1.3.0 from Website…", "open-downloads", "So it is."],
  [none, "Download from Website…", "open-downloads", "So it is."],
  [{ state: "downloaded" }, "Restart to Update…", "install", "So it is."],
  [{ state: "error" }, "Retry Download…", "download", "So it is."],
  [{ state: "error", installable: false }, "Retry Download…", "open-downloads", "So it is."],
  [{ state: "error", ...none }, "Retry Update Check…", "check", "So it is."],
  [{ state: "unavailable", ...none }, "Check for Updates…", "check", ""],
  [
    { state: "up-to-date", message: "a\nb" },
    "Check for Updates…",
    "check",
    "Update status unavailable.",
  ],
])("for %j the Help menu says %s", (changes, label, action, text) => {
  expect(updateUiModel(status(changes))).toMatchObject({
    label,
    status: text,
    ...(action && { action }),
  });
  // toMatchObject passes over keys that it isn't given, so only this line notices an action where
  // none belongs.
  expect(updateUiModel(status(changes)).action).toBe(action);
});

test.each<[Partial<UpdateStatus>, string[] | undefined, string[]]>([
  [{}, ["Update", "Later"], ["Update"]],
  [{ installable: false }, ["Download", "Later"], ["Download"]],
  [{ state: "downloaded" }, ["Restart to Update", "Later"], ["Restart to Update"]],
  [{ state: "error" }, ["Retry", "Dismiss"], ["Retry"]],
  [{ state: "error", ...none }, undefined, ["Check for Updates"]],
  [{ state: "up-to-date", ...none }, undefined, ["Check for Updates"]],
  [{ configured: false }, undefined, ["Check for Updates"]],
])("for %j a notice offers %j, and the About dialog %j", (changes, offered, inAbout) => {
  const now = status(changes);
  // What was put off is 1.2.9, not the 1.3.0 on offer, so the notice still shows.
  expect(updateNoticeModel(now, "1.2.9")?.buttons.map(({ label }) => label)).toEqual(offered);
  // With 1.3.0 itself put off the notice goes, while the About dialog below keeps its buttons.
  expect(updateNoticeModel(now, "1.3.0")).toBeUndefined();
  expect(updateAboutModel(now).buttons.map(({ label }) => label)).toEqual(inAbout);
});

test("a download can't be put off, and nothing else can be begun meanwhile", () => {
  const loading = status({ state: "downloading", progress: 45 });
  expect(updateNoticeModel(loading, "1.3.0")).toMatchObject({
    detail: "45%",
    progress: 45,
    buttons: [],
  });
  // The menu has no action during a download, which leaves the check button as the only one,
  // disabled.
  expect(updateAboutModel(loading)).toMatchObject({ progress: 45, buttons: [{ disabled: true }] });
});
