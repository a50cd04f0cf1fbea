import { randomUUID } from "node:crypto";
import { basename } from "node:path";

interface FileGrant {
  path: string;
  writable: boolean;
  /** Grants of one scope are revoked together; null for files that the user picked. */
  scope: string | null;
  /** How often it was issued and not yet given back: windows may share one grant. */
  users: number;
}

interface FileGrantOptions {
  writable?: boolean;
  scope?: string;
}

export type FileGrantStore = ReturnType<typeof createFileGrantStore>;

/**
 * Files outside every project that the page may name, each by a random id in place of its path.
 * Kept in memory alone: no grant outlives the application.
 */
export function createFileGrantStore() {
  const grants = new Map<string, FileGrant>();

  function issue(path: string, { writable = true, scope }: FileGrantOptions = {}): string {
    const known = [...grants].find(
      ([, grant]) =>
        scope !== undefined &&
        grant.scope === scope &&
        grant.path === path &&
        grant.writable === writable,
    );
    if (known) {
      known[1].users += 1;
      return known[0];
    }
    const id = randomUUID();
    grants.set(id, { path, writable, scope: scope ?? null, users: 1 });
    return id;
  }

  return {
    /** Within a scope the same file gets the same id again. */
    issue,
    /** The granted path, which goes by an empty relative path or by the file's own name. */
    resolve(id: string, relativePath = ""): string | undefined {
      const path = grants.get(id)?.path;
      return path !== undefined && ["", basename(path)].includes(relativePath) ? path : undefined;
    },
    has: (id: string) => grants.has(id),
    writable: (id: string) => grants.get(id)?.writable === true,
    /** Takes back one issue; the grant ends with the last one. */
    revoke(id: string): void {
      const grant = grants.get(id);
      if (!grant) return;
      grant.users -= 1;
      if (grant.users === 0) grants.delete(id);
    },
    revokeScope(scope: string): void {
      for (const [id, grant] of grants) if (grant.scope === scope) grants.delete(id);
    },
  };
}
