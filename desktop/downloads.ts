import { constants } from "node:fs";
import { copyFile, mkdir, readFile, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join, parse } from "node:path";
import type { BrowserSession } from "./browser-connection";

const MAX_TRIES = 1000;

/**
 * What the page lets the user download lands in the folder for it, beside what is there already.
 * Left to itself, the browser would show its own questions and signs over the window.
 */
export async function keepDownloads(
  browser: BrowserSession,
  waitingRoom: string,
  mayDownload: (url: string, frameId: string) => boolean,
): Promise<void> {
  const names = new Map<string, string>();
  browser.on("Browser.downloadWillBegin", ({ guid, suggestedFilename, url, frameId }) => {
    if (mayDownload(url, frameId)) names.set(guid, basename(suggestedFilename));
    else browser.tell("Browser.cancelDownload", { guid });
  });
  browser.on("Browser.downloadProgress", async ({ guid, state, filePath }) => {
    const name = names.get(guid);
    if (state === "inProgress" || name === undefined) return;
    names.delete(guid);
    const file = filePath ?? join(waitingRoom, guid);
    try {
      if (state === "completed") await copyUnderFreeName(file, await downloadFolder(), name);
    } catch (error) {
      console.error(`${name} was not saved:`, error);
    }
    await rm(file, { force: true });
  });
  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: waitingRoom,
    eventsEnabled: true,
  });
}

async function copyUnderFreeName(file: string, folder: string, wanted: string) {
  await mkdir(folder, { recursive: true });
  const { name, ext } = parse(wanted);
  for (let tries = 0; ; tries += 1) {
    const free = tries === 0 ? wanted : `${name} (${tries})${ext}`;
    try {
      return await copyFile(file, join(folder, free), constants.COPYFILE_EXCL);
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === "EEXIST";
      if (!isTaken || tries === MAX_TRIES) throw error;
    }
  }
}

/** Linux desktops name it in the user's language and write down which one it is. */
async function downloadFolder(): Promise<string> {
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  const known = await readFile(join(config, "user-dirs.dirs"), "utf8").catch(() => "");
  const [, folder] = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(known) ?? [];
  return folder?.replace("$HOME", homedir()) ?? join(homedir(), "Downloads");
}
