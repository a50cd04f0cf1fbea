import { parentPort, workerData } from "node:worker_threads";
import { scanFolder } from "./folder-scan";

// Reading and searching two thousand files would hold up everything else in the main process.
void scanFolder(workerData).then((outcome) => parentPort?.postMessage(outcome));
