/*
 * Turns graphs of memory documents into what the page shows, without changing its arguments. A
 * graph is given or built from a list of documents, loses its hidden kinds, and is then folded so
 * that each closed project appears as a single hub. The remaining functions answer questions about
 * nodes: which closed project hides a match, what to tell of a selection, which document a node
 * stands for. Projects and kinds are grouped by lower-cased key, while the spelling first met is
 * mostly what gets displayed.
 */
import {
  displayPath,
  endsWithPath,
  isSameProject,
  type MemoryObject,
  memoryObjectId,
} from "../../common/memory-documents";
import type { MemoryGraph, MemoryGraphLink, MemoryGraphNode } from "../../common/memory-graph";

const SEPARATOR = "  ·  ";
const HOUR_MS = 3_600_000;

export function isProjectNode({ type }: Pick<MemoryGraphNode, "type">): boolean {
  return type.toLowerCase() === "project";
}

/**
 * The key for projects, kinds and document paths. Looking one up in a map or set here without it
 * would miss names that differ in case.
 */
const keyOf = (name: string) => name.toLowerCase();

/** The hub of a project's documents. */
function hubOf(project: string, degree: number): MemoryGraphNode {
  return {
    id: `project:${project}`,
    type: "project",
    kind: "",
    project,
    title: project,
    status: "",
    sourceType: "",
    stale: false,
    degree,
  };
}

/** For when the engine has no graph: each document hangs on its project. Undated ones are never old. */
export function memoryGraphFromDocuments(
  objects: readonly MemoryObject[],
  hours: number | null,
  now = Date.now(),
): MemoryGraph {
  // With no limit this is 0, and as no date lies below that, nothing is old. With 24 hours it is
  // the moment one day before `now`.
  const since = hours === null ? 0 : now - hours * HOUR_MS;
  const projects = new Map<string, Map<string, MemoryObject>>();
  const known = new Set<string>();
  for (const object of objects) {
    const id = (object.sourcePath || object.id).replaceAll("\\", "/");
    // Without the first test an undated document, whose `when` is 0, would fall out of any window.
    const isOld = object.when > 0 && object.when < since;
    if (object.project.trim() === "" || isOld || known.has(keyOf(id))) continue;
    known.add(keyOf(id));
    // Grouped first, so that a hub can be given its number of documents before they are listed
    // after it. `set` returns the map itself, which is then stored under the project's key.
    const project = projects.get(keyOf(object.project)) ?? new Map<string, MemoryObject>();
    projects.set(keyOf(object.project), project.set(id, object));
  }

  const nodes: MemoryGraphNode[] = [];
  const links: MemoryGraphLink[] = [];
  for (const documents of projects.values()) {
    // The spelling of the project's first document names the hub. There is one, since a group is
    // created together with its first entry.
    const [first] = documents.values();
    const hub = hubOf(first?.project ?? "", documents.size);
    nodes.push(hub);
    for (const [id, { kind, project, title, origin }] of documents) {
      nodes.push({
        id,
        type: "document",
        kind,
        project,
        title: title || id,
        status: "",
        sourceType: origin,
        stale: false,
        degree: 1,
      });
      links.push({ source: hub.id, target: id, type: "project", weight: 1 });
    }
  }
  return {
    nodes,
    links,
    documents: known.size,
    projects: projects.size,
    linkCount: links.length,
  };
}

export function filterMemoryGraphKinds(
  graph: MemoryGraph,
  hiddenKinds: readonly string[],
): MemoryGraph {
  if (hiddenKinds.length === 0) return graph;
  const hidden = new Set(hiddenKinds.map(keyOf));
  // Hubs stay even if all their documents are hidden.
  const nodes = graph.nodes.filter((node) => isProjectNode(node) || !hidden.has(keyOf(node.kind)));
  const ids = new Set(nodes.map(({ id }) => id));
  // A link needs both of its ends, so those of hidden documents go too, and the counts are taken
  // afresh from what is left.
  const links = graph.links.filter(({ source, target }) => ids.has(source) && ids.has(target));
  const projects = nodes.filter(isProjectNode).length;
  const documents = nodes.length - projects;
  return { nodes, links, documents, projects, linkCount: links.length };
}

/** Folds the documents of each project that is not expanded into its hub, and their links with them. */
export function projectMemoryGraph(graph: MemoryGraph, expanded: readonly string[]): MemoryGraph {
  // Made from the graph as passed in: a project that has no node of its own and has lost its
  // documents to a filter gets no hub.
  const hubs = hubsOf(graph);
  const open = new Set(expanded.map(keyOf));
  // Documents without a project have no hub to fold into and are left out of the picture.
  const documents = graph.nodes.filter((node) => !isProjectNode(node) && node.project !== "");
  const shown = documents.filter(({ project }) => open.has(keyOf(project)));
  const nodes = [...hubs.values(), ...shown];
  const shownIds = new Set(nodes.map(({ id }) => id));
  const byId = new Map(graph.nodes.map((node) => [node.id, node]));
  const links = new Map<string, MemoryGraphLink>();

  for (const { source, target, type } of graph.links) {
    const ends = [byId.get(source), byId.get(target)];
    const [one, other] = ends;
    if (!one || !other) continue;
    const folded = foldedLink(one, other, type);
    if (!folded) continue;
    // Sorting the ends makes a-b and b-a the same link, so that the key below finds the duplicate.
    const [first, second] = folded.ends.sort((a, b) => (a < b ? -1 : 1)) as [string, string];
    const key = [first, second, folded.type].join("\n");
    // Drops links from a node to itself and repeated ones. Many links between two closed projects
    // thus become one, and its weight is 1 however many there were.
    if (first !== second && !links.has(key)) {
      links.set(key, { source: first, target: second, type: folded.type, weight: 1 });
    }
  }

  function foldedLink(one: MemoryGraphNode, other: MemoryGraphNode, type: string) {
    const ends = [one.id, other.id];
    if (isProjectNode(one) || isProjectNode(other)) {
      const end = isProjectNode(one) ? other : one;
      // A link to a hub is shown while its other end is, and closing the project removes it. Where
      // both ends are hubs, the second is the one tested.
      return shownIds.has(end.id) ? { ends, type: "project" } : undefined;
    }
    if (shownIds.has(one.id) && shownIds.has(other.id)) return { ends, type };
    // At least one end is folded away here. Within one project the link would join a hub to its
    // own contents, so it is dropped.
    const isWithin = keyOf(one.project) === keyOf(other.project);
    if (one.project === "" || other.project === "" || isWithin) return undefined;
    // Replaces a folded document by its hub: if a1 of closed `A` is linked to b1 of open `B`, the
    // ends become project:A and b1.
    const visibleEnd = ({ id, project }: MemoryGraphNode) =>
      shownIds.has(id) ? id : (hubs.get(keyOf(project))?.id ?? id);
    return { ends: [one, other].map(visibleEnd), type: "relationship" };
  }

  return {
    nodes,
    links: [...links.values()],
    documents: graph.documents,
    projects: hubs.size,
    linkCount: links.size,
  };
}

/** One for each project, also where the graph has documents alone. */
function hubsOf({ nodes }: MemoryGraph): Map<string, MemoryGraphNode> {
  const hubs = new Map<string, MemoryGraphNode>();
  for (const node of nodes) {
    // The graph's own hubs are entered first, so that the loop below makes one just for projects
    // that lack it.
    if (isProjectNode(node) && node.project !== "") hubs.set(keyOf(node.project), node);
  }
  const sizes = projectSizes(nodes);
  for (const node of nodes) {
    const key = keyOf(node.project);
    if (isProjectNode(node) || key === "" || hubs.has(key)) continue;
    hubs.set(key, hubOf(node.project, sizes.get(key) ?? 0));
  }
  return hubs;
}

/** How many documents each project has. */
export function projectSizes(nodes: readonly MemoryGraphNode[]): Map<string, number> {
  const sizes = new Map<string, number>();
  for (const node of nodes) {
    const key = keyOf(node.project);
    if (!isProjectNode(node)) sizes.set(key, (sizes.get(key) ?? 0) + 1);
  }
  return sizes;
}

/**
 * `needle` has to be lower-cased already, since just the texts are lowered here. An empty one
 * matches any node, so callers rule it out beforehand.
 */
export function matchesNode(
  { title, project, id, kind }: MemoryGraphNode,
  needle: string,
): boolean {
  return [title, project, id, kind].some((text) => text.toLowerCase().includes(needle));
}

export function isExpanded(expanded: readonly string[], project: string): boolean {
  return expanded.some((name) => keyOf(name) === keyOf(project));
}

/** Projects that hide a document which matches. */
export function projectsToReveal(
  { nodes }: MemoryGraph,
  expanded: readonly string[],
  query: string,
): string[] {
  const needle = query.trim().toLowerCase();
  const found: string[] = [];
  if (needle === "") return found;
  for (const node of nodes) {
    const { project } = node;
    // Projects already found count as expanded, which keeps each from being listed twice, whatever
    // its case.
    if (isProjectNode(node) || project === "" || isExpanded([...expanded, ...found], project)) {
      continue;
    }
    if (matchesNode(node, needle)) found.push(project);
  }
  return found;
}

/**
 * Removes the name in any case, or appends it if nothing was removed: `A` toggled by `a` leaves an
 * empty list. The panel keeps its hidden kinds with this too.
 */
export function toggleExpandedProject(expanded: readonly string[], project: string): string[] {
  const others = expanded.filter((name) => keyOf(name) !== keyOf(project));
  return others.length < expanded.length ? others : [...expanded, project];
}

/**
 * Projects and relationships are counted as drawn, after filtering and folding, but documents as
 * in the full graph.
 */
export function memoryGraphStats(full: MemoryGraph, visible: MemoryGraph): string {
  if (full.nodes.length === 0) return "No indexed relationships in this timeframe.";
  return [
    `${visible.projects} projects`,
    `${visible.linkCount} relationships`,
    `${full.documents} documents in window`,
  ].join(SEPARATOR);
}

/** What is told of a node that is selected. */
export function memoryGraphInspect(node: MemoryGraphNode) {
  const { id, kind, project, status, sourceType, stale, degree } = node;
  const title = node.title || id;
  if (isProjectNode(node)) {
    return { title, meta: ["Project", `${degree} documents`].join(SEPARATOR), path: project };
  }
  // Staleness takes the place of the status, and blank facts leave no separator behind: plan,
  // demo, no status and local give three parts.
  const facts = [kind, project, stale ? "Potentially stale" : status, sourceType];
  return { title, meta: facts.filter((fact) => fact.trim() !== "").join(SEPARATOR), path: id };
}

/** The document that a node stands for. One that is not listed is asked for by its path. */
export function graphMemoryObjectForNode(
  objects: readonly MemoryObject[],
  node: MemoryGraphNode,
): MemoryObject | undefined {
  if (isProjectNode(node)) return undefined;
  const id = node.id.replaceAll("\\", "/");
  // A node that names no project is looked for among the documents of all of them.
  const ofProject = objects.filter(
    ({ project }) => node.project === "" || isSameProject(project, node.project),
  );
  const ofPath = ofProject.filter(({ sourcePath }) => endsWithPath(sourcePath, id));
  // From the surest match to the loosest: same path and title, then the first of that path, then
  // the reverse test, where the node's path ends in the document's shorter displayed one.
  const listed =
    // Two projects in folders of one name can have documents of one name.
    ofPath.find(({ title }) => title === node.title) ??
    ofPath[0] ??
    ofProject.find((object) => endsWithPath(id, object.displayPath));
  if (listed) return listed;
  const title = node.title.trim() || node.id;
  // The prefix tells this made-up object from a listed one. Its path is the node's id with forward
  // slashes, and a missing project is replaced by the title.
  return {
    id: `graph:${memoryObjectId(id)}`,
    project: node.project.trim() || title,
    kind: node.kind,
    title,
    summary: "",
    when: 0,
    origin: "local",
    displayPath: displayPath(id),
    sourcePath: id,
    workspace: "",
    onDisk: true,
    stale: node.stale || ["stale", "superseded"].includes(node.status),
    status: node.status,
  };
}
