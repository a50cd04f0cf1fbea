import type { StagedBlob } from "./staged-blobs";

const LIFETIME_MS = 4 * 60 * 60 * 1000;
const MAX_ENTRIES = 5000;

/** One page's work on one project. */
export interface AuthorizationScope {
  pageId: number;
  projectId: string;
  /** The project's real folder. */
  root: string;
}

export type StagedAuthorizations = ReturnType<typeof createStagedAuthorizations>;

/**
 * Which staged contents the user has reviewed while staging, so that a commit doesn't ask about them
 * again. Whatever is staged in their place is other content, and not reviewed.
 */
export function createStagedAuthorizations(now: () => number = Date.now) {
  const scopes = new Map<
    string,
    { scope: AuthorizationScope; blobs: Map<string, { oid: string; expiresAt: number }> }
  >();
  const keyOf = ({ pageId, projectId, root }: AuthorizationScope) =>
    [pageId, projectId, root].join("\0");

  function prune() {
    for (const [key, { blobs }] of scopes) {
      for (const [path, { expiresAt }] of blobs) if (expiresAt < now()) blobs.delete(path);
      if (blobs.size === 0) scopes.delete(key);
    }
  }

  function clear(matches: (scope: AuthorizationScope) => boolean) {
    for (const [key, { scope }] of scopes) if (matches(scope)) scopes.delete(key);
  }

  return {
    record(scope: AuthorizationScope, staged: readonly StagedBlob[]) {
      prune();
      const key = keyOf(scope);
      const held = scopes.get(key) ?? { scope, blobs: new Map() };
      for (const { path, oid } of staged) {
        if (held.blobs.size === MAX_ENTRIES && !held.blobs.has(path)) break;
        held.blobs.set(path, { oid, expiresAt: now() + LIFETIME_MS });
      }
      if (held.blobs.size > 0) scopes.set(key, held);
    },
    isAuthorized(scope: AuthorizationScope, path: string, oid: string): boolean {
      const blob = scopes.get(keyOf(scope))?.blobs.get(path);
      return blob !== undefined && blob.oid === oid && blob.expiresAt >= now();
    },
    revoke(scope: AuthorizationScope, path: string) {
      scopes.get(keyOf(scope))?.blobs.delete(path);
    },
    revokeAll: (scope: AuthorizationScope) => void scopes.delete(keyOf(scope)),
    /** For every page. */
    clearRepository: (projectId: string, root: string) =>
      clear((scope) => scope.projectId === projectId && scope.root === root),
    clearPage: (pageId: number) => clear((scope) => scope.pageId === pageId),
  };
}
