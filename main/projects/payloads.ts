/*
 * Narrows unknown payloads to typed values: a parser returns a new object with the expected fields
 * or throws.
 */
import { containsAbsolutePath } from "../../base/path-containment";
import { hasExactKeys, isRootId } from "../../common/checks";
import type { ProjectFileRef } from "../../common/projects";

/** Parsers that several of this subsystem's requests share. */

export function parseFilesListPayload(payload: unknown): ProjectFileRef {
  // The keys must match exactly, so a missing or an additional one is refused before any value is
  // looked at.
  if (hasExactKeys(payload, ["rootId", "relativePath"])) {
    const { rootId, relativePath } = payload;
    if (isRootId(rootId) && isRelativePath(relativePath)) return { rootId, relativePath };
  }
  throw new Error("Rejected files list");
}

/**
 * As a type guard, it lets callers use the value as a string once it has passed.
 */
export function isRelativePath(value: unknown): value is string {
  return typeof value === "string" && !containsAbsolutePath(value);
}

export function parseRemovePayload(payload: unknown): { id: string } {
  if (hasExactKeys(payload, ["id"]) && isRootId(payload.id)) return { id: payload.id };
  throw new Error("Rejected project update");
}
