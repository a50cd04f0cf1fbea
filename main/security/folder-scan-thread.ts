import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { type FolderScanOutcome, type FolderScanRequest, scanFolder } from "./folder-scan";

/** Runs `scanFolder` in a thread of its own. */
export function scanFolderInThread(request: FolderScanRequest): Promise<FolderScanOutcome> {
  // Unit tests run the sources, where there is no worker.
  if (import.meta.filename.endsWith(".ts")) return scanFolder(request);
  const program = join(import.meta.dirname, "folder-scan.worker.mjs");
  return new Promise((resolve, reject) => {
    const thread = new Worker(program, { workerData: request });
    thread.unref();
    thread.once("message", resolve);
    thread.once("error", reject);
    thread.once("exit", (code) => reject(new Error(`The scan ended with ${code}`)));
  });
}
