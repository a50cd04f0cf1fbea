/*
 * Reads the release list from the feed, loads a file that it names and has the installation put it
 * in place. The announced size and SHA-512 are held against the loaded file twice: right after the
 * download and again just before the exchange. The file of the latest download call is remembered
 * in between, so quitAndInstall needs a download on the same driver first. Failures are thrown,
 * and the caller has to turn them into a status.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { rm } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { type Downloaded, download, request } from "../../base/http-request";
import { isPlainObject, isString } from "../../common/checks";
import type { Installation } from "./installation";
import type { Release, ReleaseFile } from "./release";
import type { UpdateDriver } from "./update-service";

const FEED_LIMITS = { timeoutMs: 30_000, maxBytes: 256 * 1024 };
const SILENCE_MS = 60_000;

interface UpdateDriverInput {
  /** The folder that holds `release.json` and the files that it names. */
  feedUrl: string;
  installation: Installation;
  /** Ends Vantor if every window agrees; `lastStep` comes just before. */
  quit(lastStep: () => Promise<void>): Promise<boolean>;
}

export function createUpdateClientDriver(input: UpdateDriverInput): UpdateDriver {
  const { feedUrl, installation, quit } = input;
  const { downloadPath } = installation;
  // Set by `download`, read by `quitAndInstall`. While it is undefined, `requireSame` throws, so
  // nothing is exchanged before a download.
  let announced: ReleaseFile | undefined;

  return {
    async check() {
      const url = new URL("release.json", feedUrl).href;
      const answer = await request({ ...FEED_LIMITS, url });
      if ("failure" in answer) throw new Error(`no answer (${answer.code ?? answer.failure})`);
      if (answer.status === 404) return null;
      if (answer.status !== 200) throw new Error(`HTTP ${answer.status}`);
      return parseRelease(JSON.parse(answer.text));
    },
    async download(file, onProgress) {
      const { url, size } = file;
      announced = file;
      const loaded = await download({
        url,
        file: downloadPath,
        maxBytes: size,
        silenceMs: SILENCE_MS,
        // `parseFile` lets no size below 1 through, so this doesn't divide by zero: 50 of 200
        // bytes give 25.
        onProgress: (bytes) => onProgress((100 * bytes) / size),
      });
      try {
        requireSame(loaded, file);
        await installation.prepare();
      } catch (error) {
        // A file that is wrong or can't be prepared must not stay. An error of the removal is
        // dropped, so that the caller gets the first one.
        await rm(downloadPath, { force: true }).catch(() => undefined);
        throw error;
      }
    },
    async quitAndInstall() {
      const isEnding = await quit(async () => {
        // It may have lain there for days.
        requireSame(await readAgain(downloadPath), announced);
        await installation.exchange();
      });
      // The new version starts only after the exchange, and only if this one really ends.
      if (isEnding) installation.start();
      return isEnding;
    },
  };
}

function requireSame({ bytes, sha512 }: Downloaded, announced: ReleaseFile | undefined) {
  if (bytes !== announced?.size || sha512 !== announced.sha512) {
    throw new Error("The file is not the one that was announced");
  }
}

/**
 * The file streams through the hash, so it needn't fit into memory. Base64 is the form in which
 * the hash is compared.
 */
async function readAgain(path: string): Promise<Downloaded> {
  const hash = createHash("sha512");
  const file = createReadStream(path);
  await pipeline(file, hash);
  return { bytes: file.bytesRead, sha512: hash.digest("base64") };
}

function parseRelease(value: unknown): Release {
  if (!isPlainObject(value) || !isString(value.version) || !Array.isArray(value.files)) {
    throw new Error("release.json names no release");
  }
  // One bad entry makes the whole list fail.
  return { version: value.version, files: value.files.map(parseFile) };
}

function parseFile(value: unknown): ReleaseFile {
  if (isPlainObject(value)) {
    const { url, sha512, size } = value;
    // The size becomes the byte limit of the download and the divisor of its progress, so it has
    // to be a whole number above zero.
    const isSize = typeof size === "number" && Number.isSafeInteger(size) && size > 0;
    if (isString(url) && isString(sha512) && isSize) return { url, sha512, size };
  }
  throw new Error("release.json names a file without its address, hash or size");
}
