/**
 * Puts the pieces of an agent's reply together to whole lines. Messages that follow each other are
 * kept apart by an empty line.
 */
export function createReplyText(onLine: (line: string) => void) {
  let unfinished = "";
  let messageId: string | undefined;
  const heardOf = new Set<string>();
  /** The last piece of the present message that was not empty. */
  let lastPiece = "";

  function endLine() {
    if (unfinished !== "") onLine(unfinished);
    unfinished = "";
  }

  function add(piece: string, id: string | undefined) {
    if (id !== undefined && id !== messageId) {
      if (messageId !== undefined && lastPiece !== "") {
        endLine();
        if (!lastPiece.endsWith("\n\n")) onLine("");
      }
      messageId = id;
      heardOf.add(id);
      lastPiece = "";
    }
    if (piece !== "") lastPiece = piece;
    const [rest = "", ...more] = piece.split("\n");
    unfinished += rest;
    for (const next of more) {
      onLine(unfinished);
      unfinished = next;
    }
  }

  return {
    add,
    /**
     * A finished message. Those that the agent sends while it works on never come in pieces. Its last
     * line doesn't wait for the next message, since the agent may work for minutes before that.
     */
    addWhole(text: string, id: string) {
      if (!heardOf.has(id)) add(text, id);
      if (id === messageId) endLine();
    },
    /** The reply is over, and with it the last line. */
    end: endLine,
  };
}
