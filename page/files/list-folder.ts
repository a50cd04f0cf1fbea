/*
 * Reads one folder of a project and puts its entries in display order.
 */
import type { ProjectListingEntry } from "../../common/projects";

/** Folders first; upper and lower case count alike. */
export async function listFolder(
  rootId: string,
  relativePath: string,
): Promise<ProjectListingEntry[]> {
  const entries = await vantor.files.list({ rootId, relativePath });
  // The upper-case key is made once per entry instead of at each comparison.
  const keyed = entries.map((entry) => ({ entry, key: entry.name.toUpperCase() }));
  keyed.sort((a, b) => {
    if (a.entry.directory !== b.entry.directory) return a.entry.directory ? -1 : 1;
    // Names with equal keys give 0 and keep the order they came in.
    return a.key < b.key ? -1 : Number(a.key > b.key);
  });
  return keyed.map(({ entry }) => entry);
}
