import { currentTheme, type ResolvedTheme } from "../shell/frame/theme";
import { DIAGRAM_SOURCE_LIMIT } from "./diagram-source";
import type { DiagramAnswer, DiagramRequest } from "./diagram-worker-messages";
import { sanitizeSvg } from "./sanitize-svg";

/** The source of a diagram to its drawing in the present theme, and to the id in that. */
const drawings = new Map<string, { id: string; svg: string }>();
let drawingsTheme: ResolvedTheme | undefined;
let lastId = 0;

/** Draws a Mermaid source. Nothing when the drawing isn't safe to show; fails for a wrong source. */
export async function renderSource(source: string): Promise<string | undefined> {
  const theme = currentTheme();
  if (drawingsTheme !== theme) drawings.clear();
  drawingsTheme = theme;

  // Drawings with one id would use each other's arrows and colours, which go when one is hidden.
  lastId = Math.max(lastId + 1, Date.now());
  const id = `vantor-diagram-${lastId}`;
  const known = drawings.get(source);
  if (known) return known.svg.replaceAll(known.id, id);
  const svg = sanitizeSvg(await draw({ id, source, configuration: configuration(theme) }));
  if (svg !== undefined && drawingsTheme === theme) drawings.set(source, { id, svg });
  return svg;
}

interface Waiting {
  resolve(svg: string): void;
  reject(failure: Error): void;
}

let worker: Worker | undefined;
const waiting = new Map<string, Waiting>();

function draw(request: DiagramRequest): Promise<string> {
  return new Promise((resolve, reject) => {
    waiting.set(request.id, { resolve, reject });
    // Large, and most chats need none of it.
    worker ??= startWorker();
    worker.postMessage(request);
  });
}

function startWorker() {
  const started = new Worker("/diagram.worker.js", { type: "module" });
  started.addEventListener("message", ({ data }: MessageEvent<DiagramAnswer>) => {
    const { id, svg, error = "" } = data;
    if (svg === undefined) waiting.get(id)?.reject(new Error(error));
    else waiting.get(id)?.resolve(svg);
    waiting.delete(id);
  });
  started.addEventListener("error", () => {
    // It could not be loaded. The next diagram tries again.
    worker = undefined;
    for (const { reject } of waiting.values()) reject(new Error(""));
    waiting.clear();
  });
  return started;
}

function configuration(theme: ResolvedTheme): DiagramRequest["configuration"] {
  const style = getComputedStyle(document.documentElement);
  const value = (name: string) => style.getPropertyValue(name).trim();
  return {
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    maxTextSize: DIAGRAM_SOURCE_LIMIT,
    deterministicIds: true,
    deterministicIDSeed: "vantor",
    theme: "base",
    darkMode: theme !== "light",
    themeVariables: {
      fontFamily: value("--font-ui") || "sans-serif",
      background: value("--app-bg"),
      primaryColor: value("--surface"),
      primaryTextColor: value("--text"),
      primaryBorderColor: value("--border"),
      lineColor: value("--muted"),
      textColor: value("--text"),
      mainBkg: value("--surface"),
      nodeBorder: value("--border"),
      ...seriesColors(),
      xyChart: { plotColorPalette: SERIES },
    },
  };
}

/** Slices, curves and branches are told apart by their colours, which suit both themes. */
const SERIES = "#56b4e9,#e69f00,#3cb893,#d68fb4,#e0d54a,#b9a7ff,#ff8f7a,#c4c4c4";
const ON_SERIES = "#14181d";

function seriesColors() {
  return Object.fromEntries(
    SERIES.split(",").flatMap((color, index) => [
      [`pie${index + 1}`, color],
      [`venn${index + 1}`, color],
      [`git${index}`, color],
      [`gitBranchLabel${index}`, ON_SERIES],
      [`cScale${index}`, color],
      [`cScaleLabel${index}`, ON_SERIES],
    ]),
  );
}
