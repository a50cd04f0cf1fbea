import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { FoundText, SearchedProject, TextQuery } from "./search-limits";
import { walkerSearch } from "./search-walker";

/** Runs `walkerSearch` in a thread of its own, which ends with the signal. */
export function searchWithWalker(
  query: TextQuery,
  projects: readonly SearchedProject[],
  signal: AbortSignal,
): Promise<FoundText> {
  // Unit tests run the sources, where there is no worker.
  if (import.meta.filename.endsWith(".ts")) return walkerSearch(query, projects);
  const program = join(import.meta.dirname, "search-walker.worker.mjs");
  return new Promise((resolve, reject) => {
    if (signal.aborted) throw new Error("Cancelled");
    const thread = new Worker(program, { workerData: { query, projects } });
    thread.unref();
    signal.addEventListener("abort", () => {
      reject(new Error("Cancelled"));
      void thread.terminate();
    });
    thread.once("message", resolve);
    thread.once("error", () => reject(new Error("Search failed")));
    thread.once("exit", () => reject(new Error("Search failed")));
  });
}
