import { request } from "../../../base/http-request";
import { parsedObject } from "../../../common/json";
import type { QuorleProbe } from "../../../common/memory-engine";

/** The engine serves a page of its own, for people. Its place is fixed. */
const STATS_URL = "http://127.0.0.1:8765/api/stats";
const TIMEOUT_MS = 3000;
const MAX_BYTES = 1024 * 1024;

const MESSAGES = {
  ready: "Vantor Memory is running here.",
  unavailable: "Vantor Memory is not running here.",
  error: "Vantor Memory could not be checked.",
};

const outcome = (state: QuorleProbe["state"]): QuorleProbe => ({ state, message: MESSAGES[state] });

/** Whether the engine's page answers. Any other program may hold its port. */
export async function runProbe(statsUrl = STATS_URL): Promise<QuorleProbe> {
  try {
    const headers = { accept: "application/json" };
    const limits = { timeoutMs: TIMEOUT_MS, maxBytes: MAX_BYTES };
    const answer = await request({ url: statsUrl, headers, ...limits });
    const stats = "text" in answer && answer.status === 200 ? parsedObject(answer.text) : undefined;
    return outcome(Array.isArray(stats?.by_kind) ? "ready" : "unavailable");
  } catch {
    return outcome("error");
  }
}
