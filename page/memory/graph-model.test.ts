/*
 * Checks the graph model and the layout on small graphs and documents made by hand, with no engine
 * and no page. Two builders fill in the fields that a case does not care about, and `pictureOf`
 * reduces a graph to ids and link texts, so that order and link types are compared too. One layout
 * case pins exact numbers, because places are derived from ids and a changed hash would move them.
 */
import { expect, test } from "vitest";
import type { MemoryObject } from "../../common/memory-documents";
import type { MemoryGraph, MemoryGraphNode } from "../../common/memory-graph";
import { hash01, layoutMemoryGraph } from "./graph-layout";
import {
  filterMemoryGraphKinds,
  graphMemoryObjectForNode,
  memoryGraphFromDocuments,
  projectMemoryGraph,
  projectsToReveal,
} from "./graph-model";

/**
 * The path serves as id and title too. A `when` of 0 means undated, which no time window leaves
 * out.
 */
function document(sourcePath: string, fields: Partial<MemoryObject> = {}): MemoryObject {
  return {
    id: sourcePath,
    project: "demo",
    kind: "plan",
    title: sourcePath,
    summary: "",
    when: 0,
    origin: "local",
    displayPath: sourcePath.toLowerCase(),
    sourcePath,
    workspace: "",
    onDisk: true,
    stale: false,
    status: "",
    ...fields,
  };
}

function node(id: string, project: string, fields: Partial<MemoryGraphNode> = {}): MemoryGraphNode {
  const facts = { kind: "plan", status: "", sourceType: "", stale: false, degree: 1 };
  return { id, project, type: "document", title: id, ...facts, ...fields };
}

/** Links as "one-other type", and nodes by their ids. */
const pictureOf = ({ nodes, links }: MemoryGraph) => ({
  nodes: nodes.map(({ id }) => id),
  links: links.map(({ source, target, type }) => `${source}-${target} ${type}`),
});

/**
 * `A` and `a` count as one project, there are no hub nodes, and one link leads to a node that does
 * not exist.
 */
const graph: MemoryGraph = {
  nodes: [node("a1", "A"), node("a2", "a"), node("b1", "B"), node("b2", "B", { kind: "Handoff" })],
  links: [
    { source: "a1", target: "b1", type: "similar", weight: 3 },
    { source: "a2", target: "b1", type: "similar", weight: 1 },
    { source: "a1", target: "a2", type: "similar", weight: 1 },
    { source: "b1", target: "b2", type: "similar", weight: 1 },
    { source: "b1", target: "gone", type: "similar", weight: 1 },
  ],
  documents: 4,
  projects: 0,
  linkCount: 5,
};

// With nothing expanded, a1-b1 and a2-b1 both become project:A-project:B and are kept once, while
// links within a project vanish. With `b` open the same two fold into b1-project:A. With both open
// the links keep their ends and type. The link to `gone` is dropped in each case.
test.each([
  [[], ["project:A", "project:B"], ["project:A-project:B relationship"]],
  [["b"], ["project:A", "project:B", "b1", "b2"], ["b1-project:A relationship", "b1-b2 similar"]],
  [
    ["A", "B"],
    ["project:A", "project:B", "a1", "a2", "b1", "b2"],
    ["a1-b1 similar", "a2-b1 similar", "a1-a2 similar", "b1-b2 similar"],
  ],
])("folds documents into their projects unless %j is expanded", (expanded, nodes, links) => {
  expect(pictureOf(projectMemoryGraph(graph, expanded))).toEqual({ nodes, links });
});

test("hides kinds with their links, and no project", () => {
  // Both kinds match `PLAN` in spite of their case, and the links go because they have lost an
  // end.
  const whole = memoryGraphFromDocuments([document("x"), document("y", { kind: "Plan" })], null);
  expect(pictureOf(filterMemoryGraphKinds(whole, ["PLAN"]))).toEqual({
    nodes: ["project:demo"],
    links: [],
  });
});

test("makes a graph of documents, each once, and of old ones none", () => {
  const now = Date.UTC(2025, 0, 2);
  // The first two are one document once slashes and case are evened out, and the first spelling
  // stays. A window of 24 hours drops the document of 25 hours ago and keeps that of 23.
  const objects = [
    document("Plans\\x.md"),
    document("plans/X.md"),
    document("old.md", { when: now - 25 * 3_600_000 }),
    document("new.md", { when: now - 23 * 3_600_000, project: "DEMO" }),
    document("none.md", { project: " " }),
  ];
  expect(pictureOf(memoryGraphFromDocuments(objects, 24, now))).toEqual({
    nodes: ["project:demo", "Plans/x.md", "new.md"],
    links: ["project:demo-Plans/x.md project", "project:demo-new.md project"],
  });
});

test("reveals the projects that hide what is looked for", () => {
  // The query is trimmed and lower-cased, but the project comes back as its node spells it.
  expect(projectsToReveal(graph, [], "B1 ")).toEqual(["B"]);
  expect(projectsToReveal(graph, ["b"], "b1")).toEqual([]);
  expect(projectsToReveal(graph, [], " ")).toEqual([]);
});

test("gives every node the place that it always had", () => {
  expect(hash01("abc", 1)).toBeCloseTo(0.496648, 6);
  const [hub] = layoutMemoryGraph([node("project:demo", "demo", { type: "project" })]);
  // The place follows from the id alone, since nothing is stored and no other hub is in the way.
  expect([hub?.x, hub?.y].map((value) => value?.toFixed(2))).toEqual(["928.73", "310.45"]);
});

test("lays nothing upon another, however alike the names are, and moves nothing that has a place", () => {
  const names = Array.from({ length: 12 }, (_, at) => `2025-01-${at + 10}`);
  const nodes = [
    ...names.map((name) => node(`project:${name}`, name, { type: "project" })),
    ...names.map((name) => node(`${name}.md`, "2025-01-10")),
  ];
  const points = layoutMemoryGraph(nodes, { "2025-01-10.md": { x: 1, y: 2 } });
  const nearest = (some: typeof points) =>
    Math.min(
      ...some.flatMap((one) =>
        some.filter((other) => other !== one).map(({ x, y }) => Math.hypot(x - one.x, y - one.y)),
      ),
    );
  // Points come in the order of the nodes: twelve hubs, then twelve documents. The bounds lie a
  // little below the distances of 90 and 16 that the layout aims at, which it can miss when its
  // attempts run out.
  expect(nearest(points.slice(0, 12))).toBeGreaterThan(80);
  expect(nearest(points.slice(12))).toBeGreaterThan(15);
  expect(points[12]).toEqual({ id: "2025-01-10.md", x: 1, y: 2 });
});

// In turn: an ending of the full path; another case and no project, which searches all of them; a
// name that is merely the tail of cba.md; and the right path in the wrong project.
test.each([
  [".vantor/handoff/demo/a.md", "demo", "/home/.vantor/handoff/demo/a.md"],
  ["handoff/demo/A.md", "", "/home/.vantor/handoff/demo/a.md"],
  ["ba.md", "demo", undefined],
  [".vantor/handoff/demo/a.md", "other", undefined],
])("finds the document of the node %s in the project %j", (id, project, expected) => {
  const objects = [
    document("/home/.vantor/handoff/demo/a.md", { displayPath: "handoff/demo/a.md" }),
    document("/home/.vantor/handoff/demo/cba.md", { displayPath: "handoff/demo/cba.md" }),
  ];
  const found = graphMemoryObjectForNode(objects, node(id, project));
  expect(found?.sourcePath).toBe(expected ?? id);
  expect(found?.id.startsWith("graph:")).toBe(expected === undefined);
});

test("finds the document that a node names where another project has one of the same path", () => {
  const objects = ["one", "two"].map((title) =>
    document(`/${title}/demo/.vantor/handoff/demo/a.md`, { title }),
  );
  // Both paths end in the node's id and both objects are of its project, so the title decides;
  // without it the first, `one`, would be taken.
  const found = graphMemoryObjectForNode(
    objects,
    node(".vantor/handoff/demo/a.md", "demo", { title: "two" }),
  );
  expect(found?.title).toBe("two");
});
