/*
 * Turns the raw fields of a memory document into the short texts shown for it: dates, the kind
 * label and the identity line.
 */
import { lazy } from "../../common/lazy";
import type { MemoryObject } from "../../common/memory-documents";

const SEPARATOR = "  ·  ";
const UNDATED = "UNDATED";

const dayFormat = lazy(() => new Intl.DateTimeFormat("en-US", { dateStyle: "medium" }));
const timeFormat = lazy(
  () =>
    new Intl.DateTimeFormat("en-US", {
      month: "short",
      day: "numeric",
      year: "numeric",
      hour: "numeric",
      minute: "2-digit",
    }),
);

/** Times are in milliseconds; 0 stands for none. */
export function formatMemoryProjectWhen(when: number): string {
  return when > 0 ? timeFormat().format(when) : UNDATED;
}

export function formatMemoryResultDay(when: number): string {
  return when > 0 ? dayFormat().format(when) : UNDATED;
}

/**
 * A blank kind falls back to "MEMORY", so the badge is not empty.
 */
export function memoryKindLabel(kind: string): string {
  return kind.trim().toUpperCase() || "MEMORY";
}

/** The project, and how old and how reliable the document is. */
export function memoryIdentity(
  { project, when, stale }: Pick<MemoryObject, "project" | "when" | "stale">,
  format: (when: number) => string = formatMemoryProjectWhen,
): string {
  // Parts that are false or empty drop out together with their separator. Project "api" with when
  // 0 and stale set gives "api  ·  STALE", not "UNDATED".
  return [project, when > 0 && format(when), stale && "STALE"].filter(Boolean).join(SEPARATOR);
}
