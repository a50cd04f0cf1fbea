/*
 * Sorts key pairs into tabs and words the texts about them and the connections that use them. A
 * tab is known by a string: a project's id, or one of two fixed ids for global secrets and for
 * those whose project is gone. The functions only compute from their arguments, so entries,
 * projects and dependents must be current when passed in.
 */
import type { KeyringEntry, SecretDependent } from "../../common/keyring";
import type { ProjectSummary } from "../../common/projects";

export const GLOBAL_TAB = "global";
/** Secrets of projects that are no longer registered. */
export const UNAVAILABLE_TAB = "unavailable";

export type KeyringProject = Pick<ProjectSummary, "id" | "name">;

export function keyringTabs(
  projects: readonly KeyringProject[],
  entries: readonly KeyringEntry[],
): { id: string; label: string }[] {
  // The extra tab is offered only while it has something to show.
  const hasOrphans = entriesOfTab(UNAVAILABLE_TAB, projects, entries).length > 0;
  return [
    { id: GLOBAL_TAB, label: "Global" },
    ...projects.map(({ id, name }) => ({ id, label: name })),
    ...(hasOrphans ? [{ id: UNAVAILABLE_TAB, label: "Unavailable projects" }] : []),
  ];
}

export function entriesOfTab(
  tab: string,
  projects: readonly KeyringProject[],
  entries: readonly KeyringEntry[],
): KeyringEntry[] {
  // Global entries are settled first, so they can't count as orphans. With only project "p1"
  // registered, a secret of "p2" appears in the unavailable tab alone.
  return entries.filter(({ scope, projectId }) => {
    if (scope === "global") return tab === GLOBAL_TAB;
    if (tab !== UNAVAILABLE_TAB) return projectId === tab;
    return !projects.some(({ id }) => id === projectId);
  });
}

/** "project Shop" for a project's tab; also how a secret's scope is told. */
export function scopeText(projectId: string | null, projects: readonly KeyringProject[]): string {
  if (projectId === null) return GLOBAL_TAB;
  return `project ${projects.find(({ id }) => id === projectId)?.name ?? "unavailable"}`;
}

export function emptyTabText(tab: string, projects: readonly KeyringProject[]): string {
  if (tab === UNAVAILABLE_TAB) return "No Key Pairs for unavailable projects.";
  // Any tab left here other than the global one is a project's, so its id can go to scopeText.
  const kind =
    tab === GLOBAL_TAB
      ? "No global Key Pairs yet"
      : `No Key Pairs for ${scopeText(tab, projects)} yet`;
  return `${kind}. Use Add key pair to create one.`;
}

const userOf = ({ alias, use }: SecretDependent) => `${alias} (${use})`;

export function dependentsLine(dependents: readonly SecretDependent[]): string {
  if (dependents.length === 0) return "Not used by any saved connection";
  return `Used by ${dependents.map(userOf).join(", ")}`;
}

/**
 * Shared by the two warnings below; dependentsLine names every connection.
 */
const MAX_NAMED = 4;

export function deleteWarning(name: string, dependents: readonly SecretDependent[]): string {
  const named = dependents.slice(0, MAX_NAMED).map(userOf).join(", ");
  // Negative for fewer than four, hence the test for more than zero. Six dependents give four
  // names "and 2 more"; exactly four are all named.
  const others = dependents.length - MAX_NAMED;
  const users = others > 0 ? `${named} and ${others} more` : named;
  return `${name} is used by ${users}. If you delete it, those connections will stop working until you choose another secret. Delete it anyway?`;
}

/**
 * Gives aliases without their use, and no count: five dependents read as four names "and others".
 */
export function moveBlockedText(name: string, dependents: readonly SecretDependent[]): string {
  const named = dependents.slice(0, MAX_NAMED).map(({ alias }) => alias);
  const users = named.join(", ") + (dependents.length > MAX_NAMED ? " and others" : "");
  return `${name} cannot be moved while ${users} use it. Copy it instead, or edit those connections first.`;
}
