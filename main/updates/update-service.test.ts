/*
 * Exercises the update service with a fake driver and fake surroundings: which feeds it believes,
 * which versions and files it offers, and how check, download and install follow one another.
 * `createUpdates` builds a service in which each step would succeed, and a test replaces just the
 * input that it is about. Since failures end in a status and not in a throw, the tests look at
 * returned statuses, at what a listener saw and at the log.
 */
import { expect, test, vi } from "vitest";
import type { UpdateStatus } from "../../common/updates";
import type { Release } from "./release";
import { createUpdateService, type UpdateDriver, type UpdateInputs } from "./update-service";

const FEED = "https://vantor.example/downloads/releases/stable/";
const file = (url: string) => ({ url, sha512: "x", size: 1 });
const release = (version: string, ...urls: string[]): Release => ({
  version,
  files: urls.map(file),
});
const NEXT = release("1.3.0", "Vantor-1.3.0-x64.AppImage");

/**
 * A given `driver` is laid over the default one, so a test can replace a single method. The
 * returned `check` and `quitAndInstall` are the default spies: they see no calls where a test
 * brings its own.
 */
function createUpdates({
  driver,
  ...input
}: Partial<Omit<UpdateInputs, "driver">> & { driver?: Partial<UpdateDriver> } = {}) {
  const seen: UpdateStatus[] = [];
  const logged: string[] = [];
  const check = vi.fn(async (): Promise<Release | null> => NEXT);
  const quitAndInstall = vi.fn(async () => true);
  const updates = createUpdateService({
    version: "1.2.0",
    packaged: true,
    feedUrl: FEED,
    loopbackFeed: false,
    platform: "linux",
    arch: "x64",
    driver: { check, download: async () => undefined, quitAndInstall, ...driver },
    canInstallInPlace: async () => true,
    jobsRunning: async () => false,
    openDownloadsPage: async () => undefined,
    log: (text) => logged.push(text),
    ...input,
  });
  // Listening begins after the service was made, so its first status is not in `seen`.
  updates.onChange((status) => seen.push(status));
  return { updates, seen, logged, check, quitAndInstall };
}

// The reasons are matched as parts of the log line, so some are cut short. One bad entry spoils
// the whole release: "a list" has a good AppImage beside `latest.json` and is still turned down.
test.each<[string, Release | null, string]>([
  ["nothing", null, "the feed returned no usable release"],
  ["no files", release("1.3.0"), "the feed returned no usable release"],
  ["no version", release("1.3", "a.AppImage"), "the feed returned no usable release"],
  ["no address", release("1.3.0", "https://"), "the feed named a file that is not a valid address"],
  ["a file above the feed", release("1.3.0", "../a.AppImage"), "outside the trusted feed folder"],
  ["another host", release("1.3.0", "https://evil.example/a.AppImage"), "outside the trusted"],
  ["the other name", release("1.3.0", FEED.replace("//", "//www.")), "outside the trusted"],
  ["plain http", release("1.3.0", `${FEED}a.AppImage`.replace("s:", ":")), "outside the trusted"],
  ["a list", release("1.3.0", "a.AppImage", "latest.json"), "outside the trusted feed folder"],
  ["an installer for people", release("1.3.0", "a.AppImage", "a.msi"), "outside the trusted"],
  [
    "other systems' files",
    release("1.3.0", "a.exe", "a.dmg"),
    "the feed has no file for linux x64",
  ],
  ["another processor's", release("1.3.0", "a-arm64.AppImage"), "has no file for linux x64"],
])("trusts no feed that names %s", async (_case, answer, reason) => {
  const { updates, logged } = createUpdates({ driver: { check: async () => answer } });
  // The same failure is told softly when nobody asked, and as an error when the user did.
  expect(await updates.check()).toMatchObject({ state: "unavailable", availableVersion: null });
  expect(await updates.check({ manual: true })).toMatchObject({
    state: "error",
    message: "Could not check for updates.",
  });
  expect(logged.at(-1)).toMatch("[updates] check failed: ");
  expect(logged.at(-1)).toContain(reason);
});

// Parts are compared as numbers, so 1.10.0 is above 1.9.0. A release follows its own candidate,
// but a beta is not offered to 1.2.0, and what stands after a plus sign makes nothing newer.
test.each([
  ["1.2.0", "1.3.0", "available"],
  ["1.9.0", "1.10.0", "available"],
  ["1.3.0-rc.1", "1.3.0", "available"],
  ["1.2.0", "1.3.0-beta.1", "up-to-date"],
  ["1.2.0", "1.2.0+build.7", "up-to-date"],
  ["1.2.0", "1.1.9", "up-to-date"],
])("from %s on, %s is %s", async (version, next, state) => {
  const check = async () => release(next, "Vantor.AppImage");
  const { updates } = createUpdates({ version, driver: { check } });
  expect((await updates.check()).state).toBe(state);
});

// The last column is true only if the feed has a file that this system can install by itself and
// the installation can be replaced. A question that fails counts as a no. On a Mac both kinds of
// file are accepted, but only the zip is installed without the user.
test.each<[string, Partial<UpdateInputs>, string, boolean]>([
  ["by itself", {}, "a.AppImage", true],
  [
    "by hand where this one can't be replaced",
    { canInstallInPlace: async () => false },
    "a.AppImage",
    false,
  ],
  [
    "by hand where nobody knows",
    { canInstallInPlace: () => Promise.reject(new Error("x")) },
    "a.AppImage",
    false,
  ],
  ["by hand from a disk image", { platform: "darwin", arch: "arm64" }, "a.dmg", false],
  ["from a packed application", { platform: "darwin", arch: "arm64" }, "a-arm64.zip", true],
  ["from an installer", { platform: "win32" }, "a-x64.exe", true],
])("updates %s", async (_case, input, name, installable) => {
  const { updates } = createUpdates({
    ...input,
    driver: { check: async () => release("1.3.0", name) },
  });
  const message = installable
    ? "An update is available."
    : "This install is updated by hand. Download the new version from the website.";
  expect(await updates.check()).toMatchObject({ state: "available", installable, message });
  // Asked to download what has to be updated by hand, the service repeats its offer instead of
  // failing.
  expect((await updates.download()).state).toBe(installable ? "downloaded" : "available");
});

test("a checkout never looks, and one that is no package not by itself at the start", async () => {
  const development = createUpdates({ version: "0.0.0" });
  expect(await development.updates.check({ manual: true })).toMatchObject({
    configured: false,
    message: "Updates are not configured.",
  });
  const unpacked = createUpdates({ packaged: false });
  // The state is still the one from the beginning, as this check returns before it does anything.
  expect((await unpacked.updates.check({ startup: true })).state).toBe("unavailable");
  for (const { check } of [development, unpacked]) expect(check).not.toHaveBeenCalled();
  expect((await unpacked.updates.check({ manual: true })).state).toBe("available");
});

test("loads the accepted file once, and tells how far it is", async () => {
  const download = vi.fn<UpdateDriver["download"]>(async (_file, onProgress) => {
    // 33.4 is rounded to 33, the next 33 is no news, what is no number counts as 0, and 150 is cut
    // to 100. With the 0 told before the driver begins, listeners see 0, 33, 0, 100.
    for (const percent of [33.4, 33, Number.NaN, 150]) onProgress(percent);
  });
  const { updates, seen } = createUpdates({ driver: { download } });
  await updates.check();
  // The second call comes while the first one loads, and shares its promise.
  await Promise.all([updates.download(), updates.download()]);
  expect(download).toHaveBeenCalledOnce();
  // The release named the file alone; the driver gets the full address in the feed's folder.
  expect(download.mock.calls[0]?.[0].url).toBe(`${FEED}Vantor-1.3.0-x64.AppImage`);
  const loading = seen.filter(({ state }) => state === "downloading");
  expect(loading.map(({ progress }) => progress)).toEqual([0, 33, 0, 100]);
  expect(updates.status()).toMatchObject({ state: "downloaded", progress: 100 });
  // What lies ready stays.
  expect(await updates.check()).toBe(updates.status());
});

test("a download that failed can be tried again", async () => {
  const download = vi.fn(async () => undefined).mockRejectedValueOnce(new Error("cut\noff"));
  const { updates, logged } = createUpdates({ driver: { download } });
  // Nothing was checked yet, so there is nothing to load. This refusal is not logged, which is why
  // the log below has a single line.
  expect(await updates.download()).toMatchObject({
    state: "error",
    message: "The update is not ready to install.",
  });
  await updates.check();
  expect(await updates.download()).toMatchObject({ state: "error", availableVersion: "1.3.0" });
  expect(logged).toEqual(["[updates] download failed: Error: cut off"]);
  // The failed download left the offer in place, so these tries need no new check. The code of the
  // error, not its text, leads to the message about the disk.
  download.mockRejectedValueOnce(Object.assign(new Error(), { code: "ENOSPC" }));
  expect(await updates.download()).toMatchObject({ message: "The disk is full." });
  expect((await updates.download()).state).toBe("downloaded");
});

// The last column is the status after a first install, and after a second one too.
test.each<[string, Partial<UpdateInputs>, Partial<UpdateDriver>, Partial<UpdateStatus>]>([
  [
    "an agent works",
    { jobsRunning: async () => true },
    {},
    {
      state: "downloaded",
      message: "Finish or cancel the running agent jobs, then restart to update.",
    },
  ],
  [
    "nobody knows whether one does",
    { jobsRunning: () => Promise.reject(new Error("x")) },
    {},
    { state: "downloaded" },
  ],
  [
    "a window wants to stay open",
    {},
    { quitAndInstall: async () => false },
    { state: "downloaded", message: "The update is ready to install." },
  ],
  [
    "the file can't be replaced",
    {},
    { quitAndInstall: () => Promise.reject(new Error("x")) },
    { state: "error", message: "The update could not be completed." },
  ],
])("stays as it is while %s, and can be asked again", async (_case, input, driver, status) => {
  const { updates, seen } = createUpdates({ ...input, driver });
  await updates.check();
  await updates.download();
  // The second call finds the first one at work and gets the status of that moment, so only the
  // first answer tells the outcome.
  const [first] = await Promise.all([updates.install(), updates.install()]);
  expect(first).toMatchObject({ ...status, availableVersion: "1.3.0" });
  // Emptied, so that the last entry can only come from the second try.
  seen.length = 0;
  // After an error nothing counts as downloaded any more, and an install would be refused without
  // a new download.
  if (status.state === "error") await updates.download();
  await updates.install();
  expect(seen.at(-1)).toMatchObject(status);
});

test("nothing begins once Vantor ends for the new version", async () => {
  const { updates, check, quitAndInstall } = createUpdates();
  await updates.check();
  await updates.download();
  await updates.install();
  // The driver has said that Vantor ends, so this call and the check after it just answer the
  // present status.
  await updates.install();
  await updates.check({ manual: true });
  expect(quitAndInstall).toHaveBeenCalledOnce();
  expect(check).toHaveBeenCalledOnce();
});
