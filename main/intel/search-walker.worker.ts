import { parentPort, workerData } from "node:worker_threads";
import { walkerSearch } from "./search-walker";

// Reading a hundred thousand files would hold up everything else in the main process.
const { query, projects } = workerData;
void walkerSearch(query, projects).then((found) => parentPort?.postMessage(found));
