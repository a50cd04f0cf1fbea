export interface PacedPush {
  push(text: string): void;
  /** No more text follows: `tell` runs when all of it has been delivered, and never after `stop`. */
  end(tell: () => void): void;
  /** Drops what has not been delivered. */
  stop(): void;
}

interface PacedPushOptions {
  /** Settles when the windows have taken the piece. */
  deliver(piece: string): Promise<unknown>;
  /** In characters. */
  pieceLength?: number;
  /** So many whole pieces may be under way at a time. */
  piecesAtOnce?: number;
  /** Whoever writes should wait. Left out where the whole output is small. */
  onFull?(): void;
  onDrained?(): void;
}

/** With larger ones the page is busy for too long to answer its user. */
const PIECE_LENGTH = 64 * 1024;

/**
 * Brings a program's output to the windows at the pace at which they take it: what comes while a
 * piece is under way gathers for the next one, and the program waits while that one is full.
 */
export function createPacedPush(options: PacedPushOptions): PacedPush {
  const { deliver, pieceLength = PIECE_LENGTH, piecesAtOnce = 1, onFull, onDrained } = options;
  let waiting = "";
  let underWay = 0;
  let tellEnd: (() => void) | undefined;
  let isFull = false;
  let hasStopped = false;

  function deliverMore() {
    while (waiting !== "" && (underWay === 0 || isDue())) {
      const piece = waiting.slice(0, pieceLength);
      waiting = waiting.slice(pieceLength);
      underWay += 1;
      measure();
      // After one that is lost the next one may still arrive.
      deliver(piece).then(taken, taken);
    }
    measure();
  }

  function measure() {
    const full = waiting.length >= pieceLength;
    if (full === isFull) return;
    isFull = full;
    if (full) onFull?.();
    else onDrained?.();
  }

  const isDue = () => waiting.length >= pieceLength && underWay < piecesAtOnce;

  function taken() {
    underWay -= 1;
    deliverMore();
    tellIfDone();
  }

  function tellIfDone() {
    if (underWay === 0) tellEnd?.();
  }

  return {
    push(text) {
      if (hasStopped) return;
      waiting += text;
      deliverMore();
    },
    end(tell) {
      if (hasStopped) return;
      tellEnd = tell;
      tellIfDone();
    },
    stop() {
      hasStopped = true;
      waiting = "";
      tellEnd = undefined;
    },
  };
}
