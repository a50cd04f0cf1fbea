import type {
  ConnectionRecord,
  DatabaseConnectionRecord,
  SshConnectionRecord,
} from "../../common/connections";
import type { ProjectSummary } from "../../common/projects";

/** How an agent names a connection: `#web`, `web` or `#web [Shop]`. */
interface ConnectionReference {
  alias: string;
  /** The project that it says, or "global"; null when it says none. */
  scope: string | null;
}

/** The project that the turn works in. */
export type NamedProject = Pick<ProjectSummary, "id" | "name" | "logicalProjectId">;

export function parseConnectionReference(text: string): ConnectionReference | undefined {
  const [, alias, scope = ""] = /^#?([^\s[\]]+)(?:\s+\[([^[\]]*)\])?$/.exec(text.trim()) ?? [];
  if (alias === undefined) return undefined;
  return { alias, scope: scope.trim() || null };
}

/** Only what is global or belongs to the turn's own project can be reached. */
export function resolveConnection(
  records: readonly ConnectionRecord[],
  { alias, scope }: ConnectionReference,
  project: NamedProject | null,
): ConnectionRecord | "missing" | "ambiguous" {
  const found = records.filter((record) => {
    if (record.alias !== alias) return false;
    if (record.projectId === null) return scope === null || scope.toLowerCase() === "global";
    return record.projectId === project?.id && isNamed(project, scope);
  });
  return only(found);
}

/** Databases belong to one project each, so that none is global. */
export function resolveDatabase(
  records: readonly ConnectionRecord[],
  { alias, scope }: ConnectionReference,
  project: NamedProject | null,
): DatabaseConnectionRecord | "missing" | "ambiguous" {
  if (!project || scope?.toLowerCase() === "global" || !isNamed(project, scope)) return "missing";
  const found = records.filter((record) => record.kind === "database");
  return only(found.filter((each) => each.alias === alias && each.projectId === project.id));
}

function isNamed({ id, name, logicalProjectId }: NamedProject, scope: string | null) {
  if (scope === null) return true;
  return [id, name, logicalProjectId].some((each) => each.toLowerCase() === scope.toLowerCase());
}

function only<T extends SshConnectionRecord | DatabaseConnectionRecord>(found: T[]) {
  const [first, second] = found;
  if (!first) return "missing";
  return second ? "ambiguous" : first;
}
