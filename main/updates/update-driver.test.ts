/*
 * Runs the update driver against a fake release feed and an installation of one real file in a
 * temporary folder. The driver tests get both from `install`, go through check, download and
 * quitAndInstall as far as their case needs, and then look at what lies on the disk. The rule they
 * hold on to: the old file stays untouched until the last step, and whatever goes wrong before
 * that leaves it in place. The last test asks the installation alone whether it can replace
 * itself.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { startReleaseFeed } from "../../test/fakes/release-feed";
import { temporaryFolder } from "../../test/temporary-folder";
import { appImageInstallation } from "./app-image";
import type { Release } from "./release";
import { createUpdateClientDriver } from "./update-driver";

const OLD = "the old version";

/** An installation that is one file, and a feed with its next version. */
async function install({ next = "exit 0", agrees = true } = {}) {
  const folder = temporaryFolder();
  const file = join(folder, "Vantor.AppImage");
  writeFileSync(file, OLD);
  chmodSync(file, 0o755);
  // Run without an argument, the script leaves `started` in the folder; with one, it leaves no
  // mark. `next` then decides how it ends.
  const content = `#!/bin/sh\n[ "$1" ] || touch "${folder}/started"\n${next}\n`;
  const feed = await startReleaseFeed(content);
  const feedUrl = `${feed.address}/downloads/releases/stable/`;
  const driver = createUpdateClientDriver({
    feedUrl,
    installation: appImageInstallation(
      { file, folder: dirname(process.execPath) },
      process.execPath,
    ),
    // Plays the windows' part: on a yes it awaits the last step before it answers, on a no the
    // last step isn't called.
    async quit(lastStep) {
      if (agrees) await lastStep();
      return agrees;
    },
  });
  // The driver hands on addresses as the feed wrote them, and its download uses them unchanged, so
  // they are resolved against the feed's folder here.
  const announced = async () => {
    const [first] = ((await driver.check()) as Release).files;
    if (!first) throw new Error("The feed names no file");
    return { ...first, url: new URL(first.url, feedUrl).href };
  };
  return { folder, file, feed, driver, content, announced };
}

test("replaces the file by exactly what was announced, and starts it", async () => {
  const { folder, file, driver, content, announced } = await install();
  const percents: number[] = [];
  await driver.download(await announced(), (percent) => percents.push(percent));
  expect(percents.at(-1)).toBe(100);
  expect(readFileSync(file, "utf8")).toBe(OLD);
  expect(await driver.quitAndInstall()).toBe(true);
  expect(readFileSync(file, "utf8")).toBe(content);
  // The new version runs as a process of its own and leaves its mark a little later, hence the
  // poll. The exact listing also shows that no `.update` file remains.
  await expect.poll(() => readdirSync(folder).sort()).toEqual(["Vantor.AppImage", "started"]);
});

type Feed = Awaited<ReturnType<typeof startReleaseFeed>>;

// Each feed is spoiled after its announcement was read, so size and hash are still those of the
// good file. The last case spoils nothing: there the bytes match, and the script's own failure has
// to stop the update.
test.each<[string, (feed: Feed) => void, string?]>([
  [
    "is not there",
    (feed) => {
      feed.file = undefined;
    },
  ],
  [
    "has other content",
    (feed) => {
      // Upper case keeps the byte count of plain ASCII text, so the hash has to tell the
      // difference.
      feed.file = Buffer.from(String(feed.file).toUpperCase());
    },
  ],
  [
    "is cut off",
    (feed) => {
      feed.file = feed.file?.subarray(1);
    },
  ],
  [
    "is longer",
    (feed) => {
      feed.file = Buffer.concat([feed.file ?? Buffer.alloc(0), Buffer.alloc(9)]);
    },
  ],
  ["can't unpack itself, as on a full disk", () => undefined, "exit 1"],
])("leaves everything as it was when the next version %s", async (_case, spoil, next) => {
  // Without a third column the spread adds no key, and the default `exit 0` holds.
  const { folder, file, feed, driver, announced } = await install({ ...(next && { next }) });
  const wanted = await announced();
  spoil(feed);
  await expect(driver.download(wanted, () => undefined)).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(["Vantor.AppImage"]);
  expect(readFileSync(file, "utf8")).toBe(OLD);
});

test.each<[string, (path: string) => void]>([
  ["was changed since", (path) => writeFileSync(path, "#!/bin/sh\nexit 7\n")],
  ["is gone", (path) => writeFileSync(path, "")],
])("stays when what was loaded %s", async (_case, change) => {
  const { folder, file, driver, announced } = await install();
  await driver.download(await announced(), () => undefined);
  // The download lies beside the old file under this name until the exchange.
  change(`${file}.update`);
  await expect(driver.quitAndInstall()).rejects.toThrow();
  expect(readFileSync(file, "utf8")).toBe(OLD);
  // The start comes after the exchange, so a file that was turned down must not have run either.
  expect(existsSync(join(folder, "started"))).toBe(false);
});

test("stays when a window says no", async () => {
  const { file, driver, announced } = await install({ agrees: false });
  await driver.download(await announced(), () => undefined);
  expect(await driver.quitAndInstall()).toBe(false);
  expect(readFileSync(file, "utf8")).toBe(OLD);
});

// The second record is complete but for its size, which is the text "7" and not a number.
test.each<[unknown, string]>([
  ["no record", "names no release"],
  [{ version: "1.0.0", files: [{ url: "a", sha512: "b", size: "7" }] }, "without its address"],
])("takes no release list like %j", async (release, reason) => {
  const { feed, driver } = await install();
  feed.release = release;
  await expect(driver.check()).rejects.toThrow(reason);
});

test("is no installation of its own in another program's folder, or where nothing can change", async () => {
  const folder = temporaryFolder();
  const file = join(folder, "Other.AppImage");
  writeFileSync(file, "");
  const canUpdate = (inherited?: { file: string; folder: string }) =>
    appImageInstallation(inherited, process.execPath).detectInPlaceUpdate();
  // The folder that is handed over has to be the one of the running executable, and the file has
  // to exist.
  const own = dirname(process.execPath);
  expect(await canUpdate({ file, folder: own })).toBe(true);
  expect(await canUpdate()).toBe(false);
  mkdirSync(join(folder, "unpacked"));
  expect(await canUpdate({ file, folder: join(folder, "unpacked") })).toBe(false);
  expect(await canUpdate({ file: join(folder, "gone"), folder: own })).toBe(false);
});
