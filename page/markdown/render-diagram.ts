import { currentTheme, type ResolvedTheme } from "../shell/theme";
import { sanitizeSvg } from "./sanitize-svg";

/** The source of a diagram to its drawing in the present theme. */
const drawings = new Map<string, string>();
let drawingsTheme: ResolvedTheme | undefined;
let lastId = 0;

/** Draws a Mermaid source. Nothing when the drawing isn't safe to show; fails for a wrong source. */
export async function renderSource(source: string): Promise<string | undefined> {
  const known = drawingsTheme === currentTheme() ? drawings.get(source) : undefined;
  if (known !== undefined) return known;

  // Large, and most chats need none of it.
  const { default: mermaid } = await import("mermaid");
  const theme = currentTheme();
  if (drawingsTheme !== theme) {
    drawings.clear();
    mermaid.initialize(configuration(theme));
    drawingsTheme = theme;
  }
  // Drawings with one id would use each other's arrows.
  lastId = Math.max(lastId + 1, Date.now());
  const { svg } = await mermaid.render(`vantor-diagram-${lastId}`, source);
  const safe = sanitizeSvg(svg);
  if (safe !== undefined && drawingsTheme === theme) drawings.set(source, safe);
  return safe;
}

function configuration(theme: ResolvedTheme) {
  const style = getComputedStyle(document.documentElement);
  const value = (name: string) => style.getPropertyValue(name).trim();
  return {
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    htmlLabels: false,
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
    },
  } as const;
}
