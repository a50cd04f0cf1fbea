import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { FolderScanOutcome, FolderScanRequest } from "./folder-scan";

/** Runs `scanFolder` in a thread of its own. */
export function scanFolderInThread(request: FolderScanRequest): Promise<FolderScanOutcome> {
  return new Promise((resolve, reject) => {
    // The build puts it beside the main process.
    const thread = new Worker(join(__dirname, "folder-scan.worker.cjs"), { workerData: request });
    thread.unref();
    thread.once("message", resolve);
    thread.once("error", reject);
    thread.once("exit", (code) => reject(new Error(`The scan ended with ${code}`)));
  });
}
