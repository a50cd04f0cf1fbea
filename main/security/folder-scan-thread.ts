import { existsSync } from "node:fs";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { type FolderScanOutcome, type FolderScanRequest, scanFolder } from "./folder-scan";

/** Runs `scanFolder` in a thread of its own. */
export function scanFolderInThread(request: FolderScanRequest): Promise<FolderScanOutcome> {
  const program = join(import.meta.dirname, "folder-scan.worker.mjs");
  // The build puts it beside the main process. Unit tests run the sources, where there is none.
  if (!existsSync(program)) return scanFolder(request);
  return new Promise((resolve, reject) => {
    const thread = new Worker(program, { workerData: request });
    thread.unref();
    thread.once("message", resolve);
    thread.once("error", reject);
    thread.once("exit", (code) => reject(new Error(`The scan ended with ${code}`)));
  });
}
