/*
 * Runs the graph view that takes the place of the memory page: it loads the graph, draws it, and
 * answers the user's zooming, filtering, searching and selecting. Two things drive it: `full`, the
 * graph as it was read, and `session`, which holds what the user has set up and is saved after
 * each change. `draw` derives the picture from both, so a handler changes the session through
 * `keep` first and draws afterwards. Opening reuses the graph in memory unless it is empty or was
 * marked as old.
 */
import type { MemoryObject } from "../../common/memory-documents";
import {
  emptyMemoryGraph,
  emptyMemoryGraphSession,
  MEMORY_GRAPH_HOURS,
  type MemoryGraph,
  type MemoryGraphHours,
  type MemoryGraphNode,
  type MemoryGraphSession,
} from "../../common/memory-graph";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createLatestRequest } from "../shell/latest-request";
import { createGraphCanvas } from "./graph-canvas";
import { layoutMemoryGraph } from "./graph-layout";
import {
  filterMemoryGraphKinds,
  graphMemoryObjectForNode,
  isExpanded,
  isProjectNode,
  memoryGraphFromDocuments,
  memoryGraphInspect,
  memoryGraphStats,
  projectMemoryGraph,
  projectsToReveal,
  toggleExpandedProject,
} from "./graph-model";
import { type GraphView, isUntouched, UNTOUCHED, zoomedView } from "./graph-view";

/**
 * Drags and wheel turns change the session many times a second; each change restarts the wait, so
 * a burst is saved once.
 */
const SAVE_DELAY_MS = 150;
const ZOOM_STEP = 1.15;

interface GraphHooks {
  /** A document was chosen. */
  onOpen(object: MemoryObject): void;
}

/** The knowledge graph, in the place of the memory page. How the user leaves it is kept. */
export function mountGraphPanel({ onOpen }: GraphHooks) {
  const parts = elements({
    panel: "#memory-graph-panel",
    page: ".memory-page",
    button: "button#memory-graph",
    back: "button#memory-graph-back",
    time: "select#memory-graph-time",
    highlight: "input#memory-graph-highlight",
    zoomOut: "button#memory-graph-zoom-out",
    zoomIn: "button#memory-graph-zoom-in",
    reset: "button#memory-graph-zoom-reset",
    kinds: "#memory-graph-kinds",
    canvas: "#memory-graph-canvas",
    stats: "#memory-graph-stats",
    title: "#memory-graph-detail-title",
    meta: "#memory-graph-detail-meta",
    path: "#memory-graph-detail-path",
    expand: "button#memory-graph-expand",
  });
  const { panel, highlight, stats } = parts;
  const latest = createLatestRequest();
  const canvas = createGraphCanvas(parts.canvas, {
    onSelect: select,
    onToggle: toggle,
    onZoom: zoom,
    onPan(x, y) {
      // Starts from the view on screen rather than from the session, so that the first drag after
      // a fit goes on from the fitted place.
      place({ ...view, panX: view.panX + x, panY: view.panY + y });
    },
  });
  let session = emptyMemoryGraphSession();
  /** As it is shown now. */
  let view: GraphView = UNTOUCHED;
  // Neither filtered nor folded. Empty while a load is under way, which makes `draw` do nothing.
  let full = emptyMemoryGraph();
  /** What its nodes may stand for. The hosted memory can take seconds to tell its part. */
  let documents: Promise<readonly MemoryObject[]> = Promise.resolve([]);
  /** The index holds other documents since the graph was read. */
  let isOld = false;
  let selected: MemoryGraphNode | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isOpen = () => !panel.hidden;

  function keep(change: Partial<MemoryGraphSession>) {
    // The session changes at once and just the saving waits. The timer reads the variable when it
    // fires, so it sends the latest state, and a failed save is ignored.
    session = { ...session, ...change };
    clearTimeout(timer);
    timer = setTimeout(() => {
      vantor.memory.graphSessionSet(session).catch(() => undefined);
    }, SAVE_DELAY_MS);
  }

  function place(next: GraphView) {
    keep(next);
    showPlaced();
  }

  function showPlaced() {
    // The fitted view is not written to the session. That stays untouched, so the next drawing is
    // fitted again to whatever it then holds.
    if (isUntouched(session)) {
      view = canvas.fit();
      return;
    }
    view = session;
    canvas.place(view);
  }

  function zoom(factor: number) {
    place(zoomedView(view, factor));
  }

  function toggle(project: string) {
    keep({ expanded: toggleExpandedProject(session.expanded, project) });
    draw();
  }

  async function select(node: MemoryGraphNode) {
    // Set before the wait below, so that a later selection can be told from this one. A project
    // opens or closes instead of leading to a document.
    selected = node;
    if (isProjectNode(node)) return toggle(node.project);
    draw();
    const object = graphMemoryObjectForNode(await documents, node);
    // The user may have gone on to something else.
    if (object && selected === node && isOpen()) onOpen(object);
  }

  const needle = () => highlight.value.trim().toLowerCase();
  /** Projects that hide a document which is looked for. */
  const hiding = () => projectsToReveal(full, session.expanded, highlight.value);

  function draw() {
    const { nodes } = full;
    if (nodes.length === 0) return;
    // Opens projects that hide a match. This has to come before the session is read below, because
    // `keep` replaces the session object.
    const hidden = hiding();
    if (hidden.length > 0) keep({ expanded: [...session.expanded, ...hidden] });
    const { expanded, hiddenKinds } = session;
    // Kinds are filtered before folding, so that links of hidden documents do not show up as
    // relationships between hubs.
    const graph = projectMemoryGraph(filterMemoryGraphKinds(full, hiddenKinds), expanded);
    const points = layoutMemoryGraph(graph.nodes, session.positions);
    const places = Object.fromEntries(points.map(({ id, x, y }) => [id, { x, y }]));
    // Places are added to the earlier ones, so a document that is folded away returns to where it
    // stood when its project opens again.
    keep({ positions: { ...session.positions, ...places } });
    stats.textContent = memoryGraphStats(full, graph);
    drawKinds();
    drawDetail();
    canvas.draw({ graph, points, expanded, selectedId: selected?.id });
    // Works on the elements just drawn, and so comes after `draw`. Placing is last because a fit
    // measures them.
    canvas.highlight(needle());
    showPlaced();
  }

  function drawKinds() {
    // Taken from the full graph, so that a hidden kind keeps the button that brings it back.
    const documents = full.nodes.filter((node) => !isProjectNode(node) && node.kind !== "");
    const kinds = [...new Set(documents.map(({ kind }) => kind))];
    const focused = document.activeElement?.textContent;
    const hadKeyboard = parts.kinds.contains(document.activeElement);
    const buttons = kinds.map((kind) => {
      // Serves as a lookup without regard to case; nothing is expanded here.
      const isShown = !isExpanded(session.hiddenKinds, kind);
      const onclick = () => {
        keep({ hiddenKinds: toggleExpandedProject(session.hiddenKinds, kind) });
        draw();
      };
      return el("button", { type: "button", ariaPressed: String(isShown), onclick }, kind);
    });
    parts.kinds.replaceChildren(...buttons);
    // The button that had the focus was replaced, so its successor is found by its text.
    if (hadKeyboard) buttons.find(({ textContent }) => textContent === focused)?.focus();
  }

  function drawDetail() {
    const detail = selected && memoryGraphInspect(selected);
    parts.title.textContent = detail?.title ?? "";
    parts.meta.textContent = detail?.meta ?? "Select a node to inspect it.";
    parts.path.textContent = detail?.path ?? "";
    // Only hubs have documents to open, so the button is hidden for any other selection.
    parts.expand.hidden = !selected || !isProjectNode(selected);
    const isOpenProject = selected && isExpanded(session.expanded, selected.project);
    parts.expand.textContent = isOpenProject ? "Collapse children" : "Expand children";
  }

  async function load() {
    // A choice that is none of the known hours stands for no limit.
    const hours = MEMORY_GRAPH_HOURS.find((each) => String(each) === parts.time.value) ?? null;
    // Emptied before the wait, so that no handler draws the former graph meanwhile. `isOld` is
    // cleared here too, and a `forget` during the load therefore still counts.
    full = emptyMemoryGraph();
    isOld = false;
    selected = undefined;
    canvas.clear();
    drawDetail();
    stats.textContent = "Building graph…";
    // Kept as a promise: a selection waits for it when it needs it, and the fallback graph uses
    // the same request.
    documents = readDocuments();
    await latest(readGraph(hours, documents), (graph) => {
      // A graph that arrives after closing is dropped. `full` stays empty, so the next opening
      // loads again.
      if (!isOpen()) return;
      full = graph;
      const names = graph.nodes.map(({ project }) => project);
      // Expanded projects that this graph does not contain are forgotten.
      keep({ hours, expanded: session.expanded.filter((project) => isExpanded(names, project)) });
      if (graph.nodes.length > 0) draw();
      else stats.textContent = "No Memory documents are available for this timeframe.";
    });
  }

  async function open() {
    // If the stored session cannot be read, the one in memory is used.
    session = await vantor.memory.graphSessionGet().catch(() => session);
    if (session.hours !== null) parts.time.value = String(session.hours);
    show(true);
    // Comes after showing, since an element in a hidden panel cannot take the focus.
    parts.back.focus();
    if (full.nodes.length > 0 && !isOld) draw();
    else await load();
  }

  function show(isShown: boolean) {
    panel.hidden = !isShown;
    parts.page.hidden = isShown;
    parts.button.ariaPressed = String(isShown);
  }

  function close() {
    if (!isOpen()) return;
    // Asked before hiding, which can take the focus from the panel. It goes to the button that
    // opens the graph, and only if it was inside.
    const hadKeyboard = panel.contains(document.activeElement);
    show(false);
    if (hadKeyboard) parts.button.focus();
  }

  parts.back.addEventListener("click", close);
  parts.time.addEventListener("change", () => void load());
  highlight.addEventListener("input", () => {
    // A full drawing is needed just when a match lies in a closed project; otherwise marking the
    // present nodes will do.
    if (hiding().length > 0) draw();
    else canvas.highlight(needle());
  });
  parts.zoomIn.addEventListener("click", () => zoom(ZOOM_STEP));
  parts.zoomOut.addEventListener("click", () => zoom(1 / ZOOM_STEP));
  // An untouched view makes `showPlaced` fit the drawing.
  parts.reset.addEventListener("click", () => place(UNTOUCHED));
  parts.expand.addEventListener("click", () => selected && toggle(selected.project));
  panel.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    // In the search field Escape clears the text, elsewhere the selection; the panel stays open.
    if (event.target === highlight) highlight.value = "";
    else selected = undefined;
    drawDetail();
    draw();
  });

  return {
    close,
    toggle: () => (isOpen() ? close() : void open()),
    /** What is shown stays until the graph is opened again. */
    forget() {
      isOld = true;
    },
  };
}

async function readDocuments(): Promise<readonly MemoryObject[]> {
  const request = { query: "", withDocuments: true };
  const page = await vantor.memory.browse(request).catch(() => undefined);
  // A failed request counts as no documents, so those who wait for the list need not handle an
  // error.
  return page?.documents ?? [];
}

/** The engine's own graph, or else one of the documents that are listed. */
async function readGraph(
  hours: MemoryGraphHours | null,
  documents: Promise<readonly MemoryObject[]>,
): Promise<MemoryGraph> {
  const graph = await vantor.quorle.graph({ hours }).catch(() => undefined);
  // An engine that fails, has no graph or has an empty one leads to the fallback. Only then are
  // the documents waited for.
  const isThere = graph?.available && graph.nodes.length > 0;
  return isThere ? graph : memoryGraphFromDocuments(await documents, hours);
}
