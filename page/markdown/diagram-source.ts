import { WAS_UPDATED } from "../../common/was-updated";

/** The longest source that is drawn without being asked for. Longer ones get no tab either. */
export const DIAGRAM_SOURCE_LIMIT = 200_000;
const DIAGRAM_NODE_LIMIT = 300;

export type DiagramSegment =
  | { kind: "prose"; text: string }
  | {
      kind: "diagram";
      source: string;
      /** Never blank. */
      title: string;
      /** The diagram has a title of its own that no heading above it has told already. */
      showChromeTitle: boolean;
      /** Too large to be drawn before somebody asks for it. */
      defer: boolean;
    };

const FENCE = /^ {0,3}(`{3,}(?!`)|~{3,}(?!~))(.*)$/;
const HEADING = /^ {0,3}#{1,6}\s(.+)$/;

/** The line opens a block that is drawn. */
export function opensDiagram(line: string): boolean {
  return isDiagramInfo(FENCE.exec(line)?.[2]);
}

const isDiagramInfo = (info = "") => info.trim().toLowerCase() === "mermaid";

/** Parts a Markdown text at its fenced "mermaid" blocks. */
export function splitMarkdownDiagrams(markdown: string): DiagramSegment[] {
  return splitBelowHeading(markdown, "").segments;
}

/** Parts a piece of a longer text: takes and gives the nearest heading above. */
export function splitBelowHeading(
  markdown: string,
  headingAbove: string,
): { segments: DiagramSegment[]; heading: string } {
  const lines = markdown.replaceAll("\r\n", "\n").split("\n");
  const segments: DiagramSegment[] = [];
  let proseStart = 0;
  let heading = headingAbove;

  function endProse(end: number) {
    if (end === proseStart) return;
    segments.push({ kind: "prose", text: lines.slice(proseStart, end).join("\n") });
  }

  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? "";
    const [, fence = "", info = ""] = FENCE.exec(line) ?? [];
    if (fence === "") {
      heading = HEADING.exec(line)?.[1]?.trim() ?? heading;
      continue;
    }
    const closing = new RegExp(`^ {0,3}${fence.charAt(0)}{${fence.length},}\\s*$`);
    let end = at + 1;
    while (end < lines.length && !closing.test(lines[end] ?? "")) end += 1;
    if (end === lines.length) break;
    if (isDiagramInfo(info)) {
      endProse(at);
      segments.push(diagram(lines.slice(at + 1, end).join("\n"), heading));
      proseStart = end + 1;
    }
    at = end;
  }
  endProse(lines.length);
  return { segments, heading };
}

function diagram(source: string, heading: string): DiagramSegment {
  const ownTitle = explicitDiagramTitle(source);
  return {
    kind: "diagram",
    source,
    title: ownTitle || heading || "Diagram",
    showChromeTitle: ownTitle !== "" && normalizeHeading(ownTitle) !== normalizeHeading(heading),
    defer:
      source.length > DIAGRAM_SOURCE_LIMIT || estimateDiagramNodes(source) > DIAGRAM_NODE_LIMIT,
  };
}

function explicitDiagramTitle(source: string): string {
  const [, title = ""] = /^[ \t]*(?:accTitle|title)\s*:\s*(.+)$/im.exec(source) ?? [];
  return title.trim();
}

/** Without a section number such as "1.4." in front. */
function normalizeHeading(text: string): string {
  return text
    .trim()
    .replace(/^\d+(?:\.\d+)*\.\s+/, "")
    .trim()
    .toLowerCase();
}

const DECLARATION =
  /^\s*(?:[a-z_](?:[\w-]*\w)?\s*(?:[[({>]|:::)|(?:participant|actor|class|state)\s+\S)/i;
const LINK = /-->|---|==>|-.->|->>|-->>|\|\|--|o--|\*--/g;

/** About how much there is to draw. */
export function estimateDiagramNodes(source: string): number {
  if (source.trim() === "") return 0;
  const declarations = source.split("\n").filter((line) => DECLARATION.test(line)).length;
  return Math.max(declarations, (source.match(LINK)?.length ?? 0) + 1);
}

/** The name of a saved drawing, without its ending. */
export function diagramFileSlug(title: string): string {
  const slug = title.toLowerCase().replace(/[^a-z0-9]+/g, "-");
  return slug.replace(/^-|-$/g, "") || "diagram";
}

/** Tells a failure of the renderer in words that help with the source. */
export function friendlyDiagramError(message: string): string {
  if (message.includes(WAS_UPDATED)) return WAS_UPDATED;
  if (message.trim() === "") return "Check the Mermaid source and try again.";
  const [, line] = /line\s+(\d+)/i.exec(message) ?? [];
  return line === undefined
    ? "Check the Mermaid source for incomplete or unsupported syntax."
    : `Unexpected Mermaid syntax near line ${line}.`;
}
