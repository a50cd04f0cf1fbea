import type { Writable } from "node:stream";
import { setImmediate as othersHadTheirTurn } from "node:timers/promises";

/** A multiple of three bytes, so that the pieces' base64 can be joined. */
const PIECE_BYTES = 192 * 1024;

/**
 * Messages go out whole and in order. A long one is written in pieces: in one, some megabytes would
 * hold up this process for seconds.
 */
export function createPipeWriter(pipe: Writable) {
  const waiting: (string | Iterable<string>)[] = [];
  let isBusy = false;

  async function writeWaiting() {
    isBusy = true;
    for (let next = waiting.shift(); next !== undefined; next = waiting.shift()) {
      if (typeof next === "string") pipe.write(next);
      else await writePieces(next);
    }
    isBusy = false;
  }

  async function writePieces(pieces: Iterable<string>) {
    for (const piece of pieces) {
      // Nobody reads any more.
      if (pipe.destroyed) return;
      if (pipe.write(piece)) await othersHadTheirTurn();
      else await drained(pipe);
    }
  }

  return {
    write(message: string | Iterable<string>) {
      if (!isBusy && typeof message === "string") return void pipe.write(message);
      waiting.push(message);
      if (!isBusy) void writeWaiting();
    },
  };
}

function drained(pipe: Writable) {
  return new Promise<void>((resolve) => {
    const done = () => {
      pipe.off("drain", done).off("close", done);
      resolve();
    };
    pipe.on("drain", done).on("close", done);
  });
}

/** The record's JSON with the bytes as a further, last field, as base64. */
export function* jsonWithBytes(record: object, field: string, bytes: Uint8Array): Iterable<string> {
  const start = JSON.stringify(record).slice(0, -1);
  yield `${start}${start === "{" ? "" : ","}${JSON.stringify(field)}:"`;
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
    const piece = bytes.subarray(at, at + PIECE_BYTES);
    yield Buffer.from(piece.buffer, piece.byteOffset, piece.length).toString("base64");
  }
  yield '"}';
}
