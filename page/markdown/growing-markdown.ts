import { type DiagramMarkdownHooks, segmentNode } from "./diagram-markdown";
import { type DiagramSegment, opensDiagram, splitBelowHeading } from "./diagram-source";
import { createLongBlock, type LongBlock } from "./long-block";
import { type MarkdownBlock, readBlocks } from "./markdown-blocks";
import { PROSE_MARKDOWN_CLASS, renderProse } from "./prose";
import { updateNodes } from "./update-nodes";

export interface GrowingMarkdownHooks extends DiagramMarkdownHooks {
  /** This part of the text has its last form, as far as anyone can tell. */
  onDrawn?(part: HTMLElement): void;
}

interface Drawn {
  segment: DiagramSegment;
  node: HTMLElement;
}

/** A long text is drawn in pieces of about this many characters. */
const PIECE_LENGTH = 3 * 1024;
const SPLITTABLE = [
  "bullet_list_open",
  "ordered_list_open",
  "table_open",
  "fence",
  "paragraph_open",
];

/**
 * Shows a Markdown text while it is written. Each block is drawn once; only the last one is drawn
 * again when it grows, and of that only what changed.
 */
export function createGrowingMarkdown(host: HTMLElement, hooks: GrowingMarkdownHooks = {}) {
  let text = "";
  /** All of the text is on show. */
  let isComplete = true;
  /** What stands before it is never looked at again. */
  let settledLength = 0;
  let headingAbove = "";
  /** The block that may still grow. */
  let last: Drawn[] = [];
  let isLastTold = true;
  /** The last block, when it is too long to be drawn whole, and where it begins. */
  let long: LongBlock | undefined;
  let longStart = 0;
  /** The blocks above, whose links may lead to what is named further down. */
  let ended: { source: string; node: HTMLElement }[] = [];
  const definitions: NonNullable<DiagramMarkdownHooks["definitions"]> = {};
  const knownNames = new Set<string>();
  const proseOptions = { ...hooks, definitions };

  function restart() {
    host.replaceChildren();
    isComplete = text === "";
    settledLength = 0;
    headingAbove = "";
    last = [];
    long = undefined;
    ended = [];
    definitions.references = {};
    knownNames.clear();
  }

  /** The next lines, about as long as asked for. */
  function nextLines(length: number) {
    const end = text.lastIndexOf("\n", settledLength + length - 1) + 1;
    const isRest = settledLength + length >= text.length;
    return { lines: text.slice(settledLength, isRest ? text.length : end), isRest };
  }

  function draw(piece: string): string {
    const { segments, heading } = splitBelowHeading(piece.trimEnd(), headingAbove);
    const before = last;
    last = segments.map((segment, index) => {
      const old = before[index];
      if (old && JSON.stringify(old.segment) === JSON.stringify(segment)) return old;
      isLastTold = false;
      const node = (old && grownNode(old, segment)) ?? segmentNode(segment, proseOptions);
      if (!old) host.append(node);
      else if (node !== old.node) old.node.replaceWith(node);
      return { segment, node };
    });
    for (const { node } of before.slice(segments.length)) node.remove();
    return heading;
  }

  function grownNode({ node }: Drawn, segment: DiagramSegment) {
    const canGrow = segment.kind === "prose" && node.classList.contains(PROSE_MARKDOWN_CLASS);
    const prose = canGrow && renderProse(segment.text, proseOptions);
    if (!prose) return undefined;
    updateNodes(node, prose);
    return node;
  }

  function tellLast() {
    if (!isLastTold) for (const { node } of last) hooks.onDrawn?.(node);
    isLastTold = true;
  }

  /** Draws the next piece. True while more is left to draw. */
  function step(): boolean {
    for (let length = PIECE_LENGTH; !isComplete; length *= 2) {
      const { lines, isRest } = nextLines(length);
      const settled = long ? drawRows(long, lines, isRest) : drawBlocks(lines, isRest);
      settledLength += settled;
      isComplete = isRest && settled === 0;
      // Otherwise the lines hold no whole block: it takes more of them to draw anything.
      if (settled > 0) return true;
    }
    return false;
  }

  /** Both answer how many characters are never looked at again. */
  function drawBlocks(lines: string, isRest: boolean): number {
    const blocks = readBlocks(lines);
    const block = blocks.at(-1);
    if (!block) return 0;
    if (blocks.length > 1) {
      headingAbove = draw(lines.slice(0, block.start));
      endBlocks();
      return block.start;
    }
    const [opening = ""] = lines.slice(block.start).split("\n", 1);
    // A diagram is drawn when its end has come, and then from all of its source.
    const canSplit =
      SPLITTABLE.includes(block.type) && lines.length >= PIECE_LENGTH && !opensDiagram(opening);
    const end = canSplit ? endOfRows(block, lines) : 0;
    if (!isRest && end === 0) return 0;
    draw(lines);
    const [part, ...others] = last;
    if (end === 0 || !part || others.length > 0) return 0;
    long = createLongBlock(part.node, block.type, lines, proseOptions);
    longStart = settledLength;
    return long ? end : 0;
  }

  function drawRows(block: LongBlock, lines: string, isRest: boolean): number {
    if (lines === "") return 0;
    const source = block.opening + lines;
    const [first, next] = readBlocks(source);
    const end = (next?.start ?? source.length) - block.opening.length;
    if (first?.type !== block.type || end === 0 || block.endsBefore(lines)) {
      endBlocks();
      return drawBlocks(lines, isRest);
    }
    block.draw(source.slice(0, next?.start));
    isLastTold = false;
    if (next) {
      endBlocks(end);
      return end;
    }
    const rowsEnd = endOfRows(first, source) - block.opening.length;
    if (rowsEnd <= 0 || (isRest && lines.length < PIECE_LENGTH)) return 0;
    block.finishRows();
    return rowsEnd;
  }

  /** Takes how much of a long block is not settled yet. */
  function endBlocks(rest = 0) {
    tellLast();
    for (const { segment, node } of last) {
      if (segment.kind !== "prose") continue;
      const source = long ? text.slice(longStart, settledLength + rest) : segment.text;
      ended.push({ source, node });
    }
    last = [];
    long = undefined;
  }

  /** Links that were drawn as text, before their targets were named. */
  function drawLateLinks() {
    const names = Object.keys(definitions.references ?? {}).filter((name) => !knownNames.has(name));
    if (names.length === 0) return;
    for (const name of names) knownNames.add(name);
    for (const { source, node } of ended) {
      const words = source.toUpperCase().replace(/\s+/g, " ");
      if (!names.some((name) => words.includes(`[${name}]`))) continue;
      const prose = renderProse(source, proseOptions);
      if (!prose) continue;
      updateNodes(node, prose);
      hooks.onDrawn?.(node);
    }
  }

  return {
    update(next: string): void {
      // Told at once for the same string, which a chat hands over for each reply of each frame.
      if (next === text) return;
      // A line end more or less changes nothing.
      if (text.startsWith(next) && text.slice(next.length).trim() === "") return;
      const continues = next.startsWith(text);
      text = next;
      if (continues) isComplete = false;
      else restart();
    },
    step,
    /** For when nothing more is expected: the last block has its last form too. */
    finish(): void {
      while (step());
      drawLateLinks();
      tellLast();
    },
  };
}

/** The last item of a list can still grow, other rows are lines. */
function endOfRows({ type, start, lastItem }: MarkdownBlock, text: string) {
  if (!type.endsWith("list_open")) return text.length;
  return lastItem > start ? lastItem : 0;
}
