import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { ToolPayload } from "../../common/tool-descriptor";
import { type GuardedCall, runGuardedTool } from "./guarded-tool";

const LIMIT_MS = 60_000;

/** Runs `runGuardedTool` in a thread of its own, which ends with its time or the signal. */
export function runGuardedToolInThread(
  call: GuardedCall,
  signal?: AbortSignal,
): Promise<ToolPayload> {
  // Unit tests run the sources, where there is no worker.
  if (import.meta.filename.endsWith(".ts")) return runGuardedTool(call);
  const program = join(import.meta.dirname, "guarded-tool.worker.mjs");
  return new Promise((resolve) => {
    const thread = new Worker(program, { workerData: call });
    const end = (error: string) => {
      resolve({ ok: false, error });
      void thread.terminate();
    };
    const limit = setTimeout(end, LIMIT_MS, "workspace tool took too long");
    const abort = () => end("aborted");
    signal?.addEventListener("abort", abort);
    thread.once("message", resolve);
    thread.once("error", () => end("workspace tool failed"));
    thread.once("exit", () => {
      clearTimeout(limit);
      signal?.removeEventListener("abort", abort);
      end("workspace tool failed");
    });
    thread.unref();
  });
}
