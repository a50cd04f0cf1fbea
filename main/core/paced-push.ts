export interface PacedPush {
  push(text: string): void;
  /** No more text follows: `tell` runs when all of it has been delivered, and never after `stop`. */
  end(tell: () => void): void;
  /** Drops what has not been delivered. */
  stop(): void;
}

export interface PacedPushOptions {
  /** Settles when the windows have taken the piece. */
  deliver(piece: string): Promise<unknown>;
  /** In characters. */
  pieceLength?: number;
  /** Whoever writes should wait. Left out where the whole output is small. */
  onFull?(): void;
  onDrained?(): void;
}

/** With larger ones the page is busy for too long to answer its user. */
const PIECE_LENGTH = 64 * 1024;

/**
 * Brings a program's output to the windows at the pace at which they take it: one piece is under
 * way at a time, the next one gathers meanwhile, and the program waits while that one is full.
 */
export function createPacedPush(options: PacedPushOptions): PacedPush {
  const { deliver, pieceLength = PIECE_LENGTH, onFull, onDrained } = options;
  let waiting = "";
  let tellEnd: (() => void) | undefined;
  let isFull = false;
  let isDelivering = false;
  let hasStopped = false;

  function measure() {
    const full = waiting.length >= pieceLength;
    if (full === isFull) return;
    isFull = full;
    if (full) onFull?.();
    else onDrained?.();
  }

  async function deliverAll() {
    if (isDelivering) return;
    isDelivering = true;
    while (waiting !== "") {
      const piece = waiting.slice(0, pieceLength);
      waiting = waiting.slice(pieceLength);
      measure();
      // The next one may still arrive.
      await deliver(piece).catch(() => undefined);
    }
    isDelivering = false;
    tellEnd?.();
  }

  return {
    push(text) {
      if (hasStopped) return;
      waiting += text;
      void deliverAll();
      measure();
    },
    end(tell) {
      if (hasStopped) return;
      tellEnd = tell;
      void deliverAll();
    },
    stop() {
      hasStopped = true;
      waiting = "";
      tellEnd = undefined;
    },
  };
}
