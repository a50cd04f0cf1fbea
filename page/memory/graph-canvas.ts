/*
 * Draws a memory graph as SVG into a host element and turns clicks, keys, wheel and drags on it
 * into calls of the caller's hooks. It decides nothing itself: the caller answers a hook by
 * calling `draw` with a new picture or `place` with a new view. `draw` replaces the elements and
 * the id lookup together, while `place` and `fit` change just the transform and text unit of the
 * group around them. Highlighting marks elements that are already drawn, so it has to be applied
 * again after `draw`.
 */
import type { MemoryGraph, MemoryGraphNode } from "../../common/memory-graph";
import { svg } from "../shell/svg";
import { GRAPH_HEIGHT, GRAPH_WIDTH, type GraphPoint } from "./graph-layout";
import { isExpanded, isProjectNode, matchesNode } from "./graph-model";
import { fittedView, type GraphView } from "./graph-view";

const CHIP_RADIUS = 10;

interface GraphPicture {
  graph: MemoryGraph;
  /**
   * In the same order as `graph.nodes`, because `drawNodes` pairs the two by index.
   */
  points: readonly GraphPoint[];
  expanded: readonly string[];
  selectedId: string | undefined;
}

interface CanvasHooks {
  onSelect(node: MemoryGraphNode): void;
  onToggle(project: string): void;
  onZoom(factor: number): void;
  /**
   * Distances are in units of the drawing, not in screen pixels.
   */
  onPan(x: number, y: number): void;
}

/** The graph's drawing, which the user moves and zooms. Neither draws it anew. */
export function createGraphCanvas(host: HTMLElement, hooks: CanvasHooks) {
  const content = svg("g");
  const picture = svg("svg", { viewBox: `0 0 ${GRAPH_WIDTH} ${GRAPH_HEIGHT}` }, content);
  let nodes = new Map<string, MemoryGraphNode>();
  let view: GraphView = { scale: 1, panX: 0, panY: 0 };
  host.append(picture);
  // A resize changes how many pixels a unit takes, so the same view is set again to renew
  // `--graph-unit`.
  new ResizeObserver(() => place(view)).observe(host);

  /** How many pixels one unit of the drawing takes. */
  const unit = () => picture.getScreenCTM()?.a || 1;

  function place(next: GraphView) {
    view = next;
    const { scale, panX, panY } = next;
    // The pan stands before the scale and so is not multiplied by it: a drag of 10 units moves the
    // drawing by 10 at any zoom.
    content.setAttribute("transform", `translate(${panX} ${panY}) scale(${scale})`);
    // Names are to be read, however small the drawing is.
    content.style.setProperty("--graph-unit", String(unit() * scale));
  }

  function nodeAt(target: EventTarget | null): MemoryGraphNode | undefined {
    const element = (target as Element).closest<SVGElement>("[data-node]");
    return nodes.get(element?.dataset.node ?? "");
  }

  host.addEventListener("click", ({ target }) => {
    const node = nodeAt(target);
    if (!node) return;
    // The chip lies inside its node's group, so it is asked for first; otherwise a click on it
    // would select the node.
    if ((target as Element).closest(".graph-chip")) hooks.onToggle(node.project);
    else hooks.onSelect(node);
  });
  host.addEventListener("keydown", (event) => {
    const node = nodeAt(event.target);
    if (!node || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    hooks.onSelect(node);
  });
  host.addEventListener(
    "wheel",
    (event) => {
      // Keeps the page from scrolling along. This works because the listener is registered as not
      // passive.
      event.preventDefault();
      hooks.onZoom(event.deltaY < 0 ? 1.08 : 0.92);
    },
    { passive: false },
  );
  host.addEventListener("pointermove", (event) => {
    // Bit 1 is the primary button, so a pointer that moves without it held does not pan.
    if ((event.buttons & 1) === 0 || (event.movementX === 0 && event.movementY === 0)) return;
    // Not before it moves: a click has to reach its node.
    host.setPointerCapture(event.pointerId);
    hooks.onPan(event.movementX / unit(), event.movementY / unit());
  });

  return {
    clear: () => content.replaceChildren(),
    place,
    /** All that is drawn. The names take the more room, the smaller the drawing gets. */
    fit() {
      // Placing changes `--graph-unit` and so the room that names take, which in turn changes the
      // box to be fitted. The second round measures again at the scale that the first one set.
      for (let times = 1; times <= 2; times += 1) place(fittedView(content.getBBox()));
      return view;
    },
    /** What matches stands out; everything does where nothing is looked for. */
    highlight(needle: string) {
      for (const element of content.querySelectorAll<SVGElement>("[data-node]")) {
        const node = nodes.get(element.dataset.node ?? "");
        const isFound = needle !== "" && node !== undefined && matchesNode(node, needle);
        element.classList.toggle("found", isFound);
        element.classList.toggle("faded", needle !== "" && !isFound);
      }
    },
    draw(shown: GraphPicture) {
      // Read before the elements are replaced, since removing the focused one takes the focus
      // away.
      const focused = (document.activeElement as SVGElement | null)?.dataset.node;
      nodes = new Map(shown.graph.nodes.map((node) => [node.id, node]));
      content.replaceChildren(...drawLinks(shown), ...drawNodes(shown));
      if (focused === undefined || host.contains(document.activeElement)) return;
      // Ids can hold slashes, dots and quotes, so they are escaped for the selector. A node that
      // is no longer drawn is not found, and nothing is focused.
      content.querySelector<SVGElement>(`[data-node="${CSS.escape(focused)}"]`)?.focus();
    },
  };
}

function drawLinks({ graph, points }: GraphPicture): SVGElement[] {
  const places = new Map(points.map((point) => [point.id, point]));
  return graph.links.flatMap(({ source, target, type, weight }) => {
    const [from, to] = [places.get(source), places.get(target)];
    if (!from || !to) return [];
    const kind = type.toLowerCase();
    const isThin = kind === "similar" || kind === "project";
    // A weight of 1 gives 1.35, and from 4 on the width stays at 2.4; weights of 0 and less give
    // 1.
    const width = isThin ? 1 : Math.min(2.4, Math.max(1, 1 + 0.35 * weight));
    const line = { x1: from.x, y1: from.y, x2: to.x, y2: to.y, "stroke-width": width };
    return svg("line", { class: "graph-link", "data-type": kind, ...line });
  });
}

function drawNodes({ graph, points, expanded, selectedId }: GraphPicture): SVGElement[] {
  return graph.nodes.flatMap((node, index) => {
    // A node without a point is left out, and so are links that lack a place for one end.
    const point = points[index];
    if (!point) return [];
    const { id, title, project, degree } = node;
    const isProject = isProjectNode(node);
    const radius = isProject ? 17 : degree >= 3 ? 8 : 6;
    const group = svg(
      "g",
      {
        class: "graph-node",
        transform: `translate(${point.x} ${point.y})`,
        // There may be thousands, and the list of the memory page shows the same documents.
        tabindex: -1,
        role: "button",
        "aria-label": title,
        "data-node": id,
        "data-type": isProject ? "project" : "document",
        "aria-current": String(id === selectedId),
      },
      svg("circle", { r: radius }),
    );
    if (isProject) group.append(chip(radius, isExpanded(expanded, project)));
    const label = { class: "graph-label", x: radius + 4, "dominant-baseline": "central" };
    group.append(svg("text", label, title));
    return group;
  });
}

/** Opens and closes a project. */
function chip(radius: number, isOpen: boolean) {
  // To the lower left of the circle: a radius of 17 puts the chip at -19, 23.
  const [x, y] = [-radius - 2, radius + 6];
  return svg(
    "g",
    { class: "graph-chip" },
    svg("circle", { cx: x, cy: y, r: CHIP_RADIUS }),
    svg("text", { x, y: y + 4, "text-anchor": "middle" }, isOpen ? "⌄" : "›"),
  );
}
