interface LineSplitterOptions {
  /** In UTF-16 units. A longer line is dropped whole. */
  maxLength: number;
  onLine(line: string): void;
  /** Called once for each dropped line, as soon as it has grown too long. */
  onTooLong?(): void;
}

/** Cuts a stream of text at line feeds alone. A carriage return before one belongs to the break. */
export function createLineSplitter({ maxLength, onLine, onTooLong }: LineSplitterOptions) {
  let pieces: string[] = [];
  let length = 0;

  function add(piece: string) {
    const fitted = length <= maxLength;
    length += piece.length;
    if (length <= maxLength) pieces.push(piece);
    else if (fitted) {
      pieces = [];
      onTooLong?.();
    }
  }

  function endLine() {
    const line = length <= maxLength ? pieces.join("") : undefined;
    pieces = [];
    length = 0;
    if (line !== undefined) onLine(line.endsWith("\r") ? line.slice(0, -1) : line);
  }

  return {
    write(text: string) {
      let start = 0;
      for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", start)) {
        add(text.slice(start, end));
        endLine();
        start = end + 1;
      }
      if (start < text.length) add(text.slice(start));
    },
    /** The stream is over: what stands after the last line feed is a line too. */
    end() {
      if (length > 0) endLine();
    },
  };
}
