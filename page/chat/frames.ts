/** Two frames of a smooth window. When one takes longer, the next ones get less to draw. */
const LONG_FRAME_MS = 33;
const FIRST_PIECES = 4;
const MOST_PIECES = 12;

interface Drawing {
  /** Draws all that has changed, but for what is long. */
  draw(): void;
  /** Draws a piece of what is long. True while there is more. */
  step(): boolean;
  /** After either of them. */
  settle(): void;
}

/** Gathers changes and draws them once for each frame, so that the window always answers. */
export function createFrames({ draw, step, settle }: Drawing): () => void {
  let isAsked = false;
  let hasChanged = false;
  let pieces = FIRST_PIECES;
  /** When the last frame began, if it left something to this one. */
  let lastFrame = Number.POSITIVE_INFINITY;

  function ask() {
    if (isAsked) return;
    isAsked = true;
    requestAnimationFrame(frame);
  }

  function frame(now: number) {
    isAsked = false;
    const isLate = now - lastFrame > LONG_FRAME_MS;
    pieces = isLate ? Math.max(1, pieces >> 1) : Math.min(MOST_PIECES, pieces + 1);
    if (hasChanged) {
      hasChanged = false;
      draw();
    }
    let isMore = true;
    for (let count = 0; isMore && count < pieces; count += 1) isMore = step();
    settle();
    lastFrame = isMore ? now : Number.POSITIVE_INFINITY;
    // Frames in a row would keep the answers of the main process from their turn.
    if (isMore) setTimeout(ask);
    else pieces = Math.min(pieces, FIRST_PIECES);
  }

  return () => {
    hasChanged = true;
    ask();
  };
}
