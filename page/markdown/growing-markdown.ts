import { type DiagramMarkdownHooks, segmentNode } from "./diagram-markdown";
import { type DiagramSegment, splitBelowHeading } from "./diagram-source";
import { startOfLastBlock } from "./last-block";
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

/** Longer texts are drawn in pieces of about this many characters. */
const PIECE_LENGTH = 8 * 1024;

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
  const definitions: NonNullable<DiagramMarkdownHooks["definitions"]> = {};
  let knownDefinitions = 0;
  const proseOptions = { ...hooks, definitions };

  function restart() {
    host.replaceChildren();
    isComplete = text === "";
    settledLength = 0;
    headingAbove = "";
    last = [];
  }

  /** The next piece that is over, or nothing when only the last block is left. */
  function finishedPiece(): string | undefined {
    const rest = text.length - settledLength;
    for (let length = PIECE_LENGTH; ; length *= 2) {
      const piece = text.slice(settledLength, settledLength + length);
      const end = startOfLastBlock(piece);
      if (end > 0) return piece.slice(0, end);
      if (length >= rest) return undefined;
    }
  }

  function draw(piece: string): string {
    const { segments, heading } = splitBelowHeading(piece.trimEnd(), headingAbove);
    const before = last;
    last = segments.map((segment, index) => {
      const old = before[index];
      const node = (old && grownNode(old, segment)) ?? segmentNode(segment, proseOptions);
      if (!old) host.append(node);
      else if (node !== old.node) old.node.replaceWith(node);
      return { segment, node };
    });
    for (const { node } of before.slice(segments.length)) node.remove();
    return heading;
  }

  function grownNode({ segment: old, node }: Drawn, segment: DiagramSegment) {
    if (JSON.stringify(old) === JSON.stringify(segment)) return node;
    isLastTold = false;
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
    if (isComplete) return false;
    const piece = finishedPiece();
    if (last.length === 0) isLastTold = false;
    const heading = draw(piece ?? text.slice(settledLength));
    isComplete = piece === undefined;
    if (piece === undefined) return false;
    tellLast();
    settledLength += piece.length;
    headingAbove = heading;
    last = [];
    return true;
  }

  return {
    update(next: string): void {
      if (next === text) return;
      const continues = next.startsWith(text);
      text = next;
      if (continues) isComplete = false;
      else restart();
    },
    step,
    /** For when nothing more is expected: the last block has its last form too. */
    finish(): void {
      const count = Object.keys(definitions.references ?? {}).length;
      if (count > knownDefinitions) {
        // Links that were drawn before their target was named.
        knownDefinitions = count;
        restart();
      }
      while (step());
      tellLast();
    },
  };
}
