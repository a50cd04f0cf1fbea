import { activityLabel } from "./agent-activity";

const CONNECTION_PHASES: readonly (readonly [phase: string, signs: readonly string[]])[] = [
  ["Timed out", ["timed out", "timeout"]],
  [
    "Disconnected",
    [
      "connection closed",
      "disconnected",
      "acpclosed",
      "transport write failed",
      "could not start cursor acp",
      "createpipe",
      "createprocess",
    ],
  ],
  [
    "Sign-in required",
    ["not connected", "authentication required", "not logged in", "authenticate failed"],
  ],
  [
    "Connection error",
    [
      "cli was not found",
      "sessions are not enabled",
      "initialize failed",
      "session/new",
      "session/load",
      "unsupported acp",
      "invalid acp",
    ],
  ],
];

/** What went wrong between Vantor and an agent, told from the failure's text; null when unclear. */
export function connectionActivityPhase(error: string): string | null {
  const text = error.toLowerCase();
  const found = CONNECTION_PHASES.find(([, signs]) => signs.some((sign) => text.includes(sign)));
  return found?.[0] ?? null;
}

/** The last status of a turn that ended with this error. */
export function simpleFailurePhase(error: string): string {
  return connectionActivityPhase(error) ?? "Failed";
}

/** Cursor's errors are written for people, so an unclear one is shown as it is. */
export function cursorFailurePhase(error: string): string {
  const phase = connectionActivityPhase(error);
  if (phase !== null) return phase;
  const label = activityLabel(error.trim() === "" ? "Cursor turn failed" : error);
  return label.startsWith("Failed") ? label : `Failed: ${label}`;
}
