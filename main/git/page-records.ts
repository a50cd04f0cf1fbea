import { randomUUID } from "node:crypto";

/** Whose record it is: one page's, for one project. */
interface RecordOwner {
  pageId: number;
  projectId: string;
}

/**
 * What a page may come back to for a while, under an id that only it knows: approvals and reviews.
 * Each owner has one at most, and none serves another page or project.
 */
export function createPageRecords<T>(lifetimeMs: number, now: () => number = Date.now) {
  const records = new Map<string, { owner: RecordOwner; value: T; expiresAt: number }>();

  function drop(matches: (owner: RecordOwner) => boolean) {
    for (const [id, { owner }] of records) if (matches(owner)) records.delete(id);
  }

  function find(id: string, { pageId, projectId }: RecordOwner): T | undefined {
    const record = records.get(id);
    if (record && record.expiresAt < now()) records.delete(id);
    else if (record?.owner.pageId === pageId && record.owner.projectId === projectId) {
      return record.value;
    }
    return undefined;
  }

  const clear = ({ pageId, projectId }: RecordOwner) =>
    drop((owner) => owner.pageId === pageId && owner.projectId === projectId);

  return {
    find,
    clear,
    /** In place of what the owner had. */
    put(owner: RecordOwner, value: T): string {
      clear(owner);
      for (const [id, { expiresAt }] of records) if (expiresAt < now()) records.delete(id);
      const id = randomUUID();
      records.set(id, { owner, value, expiresAt: now() + lifetimeMs });
      return id;
    },
    /** The id dies whoever asks and whatever for. */
    use(id: string, owner: RecordOwner): T | undefined {
      const value = find(id, owner);
      records.delete(id);
      return value;
    },
    discard(id: string | null | undefined, pageId: number) {
      if (id && records.get(id)?.owner.pageId === pageId) records.delete(id);
    },
    clearPage: (pageId: number) => drop((owner) => owner.pageId === pageId),
  };
}
