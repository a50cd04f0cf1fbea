import { parentPort, workerData } from "node:worker_threads";
import { runGuardedTool } from "./guarded-tool";

// Thousands of files, and searching them, would hold up everything else in the main process.
void runGuardedTool(workerData).then((payload) => parentPort?.postMessage(payload));
