/*
 * Draws one Mermaid source inside a framed section with a toolbar, a canvas that can be panned and
 * zoomed, and a status line. Buttons, menu entries and keys either move the canvas or change a
 * small shared state, and one paint step derives from that state which of the panels is seen. A
 * size observer starts the first drawing once the viewport has a width. A listener on the
 * document, shared by the diagrams, asks for another drawing when the theme changes.
 */
import { el } from "../shell/element";
import { currentTheme, type ResolvedTheme } from "../shell/frame/theme";
import { createLatestRequest } from "../shell/latest-request";
import { openPopupMenu, type PopupMenuEntry } from "../shell/popup-menu";
import { userText } from "../shell/user-text";
import { createDiagramCanvas } from "./diagram-canvas";
import { downloadFile, drawingFile, drawingPicture, parseDrawing } from "./diagram-drawing";
import { diagramFileSlug, estimateDiagramNodes, friendlyDiagramError } from "./diagram-source";
import { renderSource } from "./render-diagram";

interface DiagramHostOptions {
  source: string;
  title: string;
  /**
   * A large view has its heading whatever this says.
   */
  showTitle: boolean;
  /** Fills a tab of its own. */
  large: boolean;
  /** Says that the diagram is large instead of drawing it. A large view draws it all the same. */
  defer: boolean;
  /** Asks for the large view. */
  onExpand?: () => void;
  /**
   * Called by the Close button and by Escape, both in the large view alone.
   */
  onClose?: () => void;
  /** Only addresses on the web come here. */
  onLink?: (href: string) => void;
}

const ZOOM_STEP = 0.15;
/**
 * The signs run against the arrow: ArrowLeft passes +24 for x, ArrowDown passes −24 for y.
 */
const PANS: Record<string, readonly [x: number, y: number]> = {
  ArrowLeft: [24, 0],
  ArrowRight: [-24, 0],
  ArrowUp: [0, 24],
  ArrowDown: [0, -24],
};
const MENU_WIDTH = 176;
const FENCE = "```";

/** One diagram with all that can be done with it. It is drawn as soon as it has room in the page. */
export function createDiagramHost(options: DiagramHostOptions): HTMLElement {
  const { source, title, large, onExpand, onClose, onLink } = options;
  /** The drawing on show, why there is none, and whether its source is shown instead. */
  const state = { svg: "", error: "", showsSource: false };
  const latest = createLatestRequest();
  // The theme of the last drawing that was begun, not of one that succeeded. While undefined,
  // nothing has been started, which is how painting tells "not begun" from "under way".
  let drawnFor: ResolvedTheme | undefined;

  const viewport = el("div", { className: "diagram-viewport" });
  const zoomLabel = el("span", { className: "diagram-zoom" }, "100%");
  const canvas = createDiagramCanvas(viewport, {
    onZoom: (label) => {
      zoomLabel.textContent = label;
    },
    // In the large view the click ends here, as there is nothing larger to open.
    onClick: () => large || onExpand?.(),
    onLink: (href) => onLink?.(href),
  });
  const sourceView = el("textarea", {
    className: "diagram-source",
    readOnly: true,
    value: source,
    ariaLabel: "Mermaid source",
  });
  const errorMessage = el("p");
  const errorPanel = el(
    "div",
    { className: "diagram-error" },
    el("strong", {}, "Diagram could not be rendered."),
    errorMessage,
    control("View Source", "Toggle Mermaid source", toggleSource),
    control("Copy Source", "Copy Mermaid source", () => copy(source, "Mermaid copied.")),
  );
  // A chat that is opened would have it read out for each of its diagrams.
  const role = large ? "status" : null;
  const waiting = el("p", { className: "diagram-waiting", role }, "Drawing the diagram…");
  viewport.append(canvas.element, errorPanel, waiting);

  const status = el("p", { className: "diagram-status", role: "status" });
  const menuButton = control("⋯", "Diagram actions", openMenu);
  menuButton.ariaHasPopup = "menu";
  const toolbar = el(
    "div",
    { className: "toolbar" },
    ...(large ? [control("Close", "Close full view", () => onClose?.())] : []),
    control("Fit", "Fit diagram", fitToView),
    control("−", "Zoom out", () => canvas.zoomBy(-ZOOM_STEP)),
    zoomLabel,
    control("+", "Zoom in", () => canvas.zoomBy(ZOOM_STEP)),
    control("Source", "Toggle Mermaid source", toggleSource),
    menuButton,
  );
  const heading = options.showTitle || large ? [el("h3", { className: "truncate" }, title)] : [];
  const root = el(
    "section",
    {
      className: large ? "diagram-host diagram-host-large" : "diagram-host",
      tabIndex: 0,
      ariaLabel: `${title} Mermaid diagram`,
      title: large ? "" : "Click diagram to open full view",
    },
    el("header", {}, ...heading, toolbar),
    viewport,
    status,
  );

  // Makes the page agree with the state, so it has to run after each change of what is shown.
  // Source, error and drawing exclude each other, and the source wins over both.
  function paint() {
    // Stands there only while it is seen: a new text field makes the browser look through the whole
    // page for forms, which takes long in a long chat.
    if (!state.showsSource) sourceView.remove();
    else if (!sourceView.parentElement) viewport.append(sourceView);
    // True for a first drawing only. When the theme changes later, the former SVG is still in the
    // state, so the old picture stays in sight without the waiting note until the new one replaces
    // it.
    const isDrawing = drawnFor !== undefined && state.svg === "" && state.error === "";
    waiting.hidden = state.showsSource || !isDrawing;
    errorPanel.hidden = state.showsSource || state.error === "";
    canvas.element.hidden = state.showsSource || state.error !== "";
    errorMessage.textContent = state.error;
  }

  // Failures end up in the error panel instead of rejecting, which lets callers drop the promise.
  // An error stays on show during another attempt, until a drawing succeeds.
  async function draw() {
    // Set before the wait, so that a resize during rendering finds the theme already taken and
    // starts no second drawing. It also means that a failed source is tried again only after the
    // theme has changed.
    drawnFor = currentTheme();
    paint();
    try {
      await latest(renderSource(source), show);
    } catch (failure) {
      state.error = friendlyDiagramError(userText(failure));
    }
    paint();
  }

  // Takes the rendered text into the canvas. No text at all and text that cannot be parsed get
  // different messages, and either leaves the canvas as it was.
  function show(svg: string | undefined) {
    const drawing = svg === undefined ? undefined : parseDrawing(svg);
    if (!drawing) {
      state.error =
        svg === undefined
          ? "Check the Mermaid source and try again."
          : "Rendered SVG did not pass Vantor security validation.";
      return;
    }
    const { root: picture, width, height } = drawing;
    // The size moves from the attributes into the style, in pixels, and lifting the maximum width
    // keeps a limit in the SVG's own style from shrinking it below the size given to the canvas.
    picture.removeAttribute("width");
    picture.removeAttribute("height");
    Object.assign(picture.style, { width: `${width}px`, height: `${height}px`, maxWidth: "none" });
    picture.role = "img";
    picture.ariaLabel = "Mermaid diagram";
    // A deep copy that belongs to this document, since a node from a parsed one has another owner.
    canvas.show(document.importNode(picture, true), { width, height });
    canvas.refit();
    // The text as it was rendered, before the size attributes were taken off, is what copying and
    // exporting use.
    state.svg = svg ?? "";
    state.error = "";
    status.textContent = "";
  }

  // Leaves the source view first, because a hidden element has no size in the layout. Buttons call
  // it without arguments, which means a fit without the width-only option.
  function fitToView(options?: { widthOnly: boolean }) {
    state.showsSource = false;
    paint();
    canvas.fitToView(options);
  }

  function toggleSource() {
    state.showsSource = !state.showsSource;
    paint();
  }

  // Reports a refused clipboard in the status line and does not reject, so callers need no
  // handling of their own.
  async function copy(text: string, note: string) {
    try {
      await navigator.clipboard.writeText(text);
      status.textContent = note;
    } catch {
      status.textContent = "Copy failed.";
    }
  }

  function copyDrawing() {
    if (state.svg !== "") return copy(state.svg, "SVG copied.");
    status.textContent = "SVG is not ready.";
  }

  // The file may come at once or as a promise, and both are awaited alike. A rejected promise
  // counts as no file, which gives "PNG is not ready." in place of a download.
  async function save(kind: "SVG" | "PNG") {
    const making = kind === "SVG" ? drawingFile(state.svg) : drawingPicture(state.svg);
    const file = await Promise.resolve(making).catch(() => undefined);
    const name = `${diagramFileSlug(title)}.${kind.toLowerCase()}`;
    if (file) downloadFile(name, file);
    status.textContent = file ? `Saved ${name}` : `${kind} is not ready.`;
  }

  function openMenu() {
    // Trimming the end puts the closing fence right below the last line, even when the source ends
    // in blank ones.
    const markdown = `${FENCE}mermaid\n${source.trimEnd()}\n${FENCE}`;
    const item = (label: string, run: () => unknown): PopupMenuEntry => ({ label, run });
    const { left, bottom } = menuButton.getBoundingClientRect();
    openPopupMenu({
      label: "Diagram actions",
      x: left,
      y: bottom + 4,
      width: MENU_WIDTH,
      opener: menuButton,
      returnFocus: () => menuButton.focus(),
      // Waits for entries that return a promise as well as for those that return nothing, and
      // drops the result.
      attempt: async (action) => void (await action()),
      entries: [
        item("Copy Mermaid", () => copy(source, "Mermaid copied.")),
        item("Copy Markdown", () => copy(markdown, "Markdown copied.")),
        item("Copy SVG", copyDrawing),
        "separator",
        item("Export SVG", () => save("SVG")),
        item("Export PNG", () => save("PNG")),
        ...(large ? [] : [item("Open Large View", () => onExpand?.())]),
        "separator",
        item("Fit Diagram", fitToView),
        item("Fit Width", () => fitToView({ widthOnly: true })),
        item("100%", canvas.showActualSize),
        item("Reset View", fitToView),
        item("View Source", toggleSource),
      ],
    });
  }

  // Keys from the buttons and the source field bubble up to here too, hence the checks of the
  // target.
  root.addEventListener("keydown", (event) => {
    const { key, target } = event;
    // In the source field the arrows keep moving the caret.
    const pan = target === sourceView ? undefined : PANS[key];
    // Enter on a focused button has to press that button, not open the large view.
    if (key === "Enter" && !large && !(target instanceof HTMLButtonElement)) onExpand?.();
    else if (key === "Escape" && large) onClose?.();
    else if (key === "+" || key === "=") canvas.zoomBy(ZOOM_STEP);
    else if (key === "-") canvas.zoomBy(-ZOOM_STEP);
    else if (pan) canvas.panBy(...pan);
    else return;
    // Reached only by keys that were handled, so an arrow that pans does not scroll the page as
    // well.
    event.preventDefault();
  });

  // A deferred diagram registers neither for themes nor for sizes, so nothing draws it later in
  // this view. The error panel carries the explanation, with its buttons for the source.
  if (options.defer && !large) {
    state.error = "Large diagram deferred to protect Vantor responsiveness.";
    status.textContent = `Estimated nodes: ${estimateDiagramNodes(source)}`;
  } else {
    // Cheap to call often: it does nothing while the theme is the one last drawn for.
    drawInTheme(root, () => {
      if (drawnFor !== currentTheme()) void draw();
    });
    // Observing reports the size once the view is laid out, and that first report starts the
    // drawing. A width of 0 means it is detached or hidden. Later reports also catch up on a theme
    // that changed while it was out of the page.
    new ResizeObserver(() => {
      if (viewport.clientWidth === 0) return;
      redraws.get(root)?.();
      canvas.refit();
    }).observe(viewport);
  }
  paint();
  return root;
}

/**
 * The action gets no event, so functions with optional parameters can be passed as they are.
 */
function control(label: string, name: string, run: () => unknown) {
  // What is spoken begins with what is seen, or it could not be asked for by its text.
  const isSpoken = /^[a-z]/i.test(label) && !name.startsWith(label);
  // "Fit" with "Fit diagram" is spoken as "Fit diagram", "Source" becomes "Source: Toggle Mermaid
  // source", and "+" is just "Zoom in".
  const ariaLabel = isSpoken ? `${label}: ${name}` : name;
  const button = el("button", { type: "button", className: "quiet", title: name, ariaLabel });
  button.append(label);
  button.addEventListener("click", (event) => {
    event.preventDefault();
    // Buttons of the error panel stand inside the viewport, and their clicks must not reach
    // handlers further up.
    event.stopPropagation();
    run();
  });
  return button;
}

/**
 * Weak keys let a diagram that has left the page be collected together with its redraw function.
 */
const redraws = new WeakMap<Element, () => void>();
let followsTheme = false;

/** The diagrams in the page take the new colours at once, others when they come back into it. */
function drawInTheme(view: HTMLElement, redraw: () => void) {
  // Comes before the early return, since each view needs its entry while only the first one adds
  // the listener.
  redraws.set(view, redraw);
  if (followsTheme) return;
  followsTheme = true;
  document.addEventListener("vantor-theme", () => {
    // Deferred diagrams match the selector but have no entry, so the call is optional.
    for (const each of document.querySelectorAll(".diagram-host")) redraws.get(each)?.();
  });
}
