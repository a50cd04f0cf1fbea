import { decodeWire, encodeWire } from "../common/wire-format";
import { createDroppedFiles } from "./dropped-files";
import type { BridgeTransport } from "./operations";
import { createVantorApi } from "./vantor-api";

/*
 * Runs in every frame before the page's own scripts. It takes the way out of the page, so that
 * only the object `vantor` of the main frame leads there.
 */
type Outlet = (message: string) => void;
const hidden = globalThis as unknown as { vantorOutlet?: Outlet; vantorInlet?: unknown };
const outlet = hidden.vantorOutlet;
delete hidden.vantorOutlet;

/** In characters. The browser takes three times as long for a long message as for its pieces. */
const PIECE_LENGTH = 100_000;

// An error page stands at our address too, but has no origin.
if (outlet && window === window.top && origin !== "null") {
  Object.defineProperty(globalThis, "vantor", {
    value: createVantorApi(createTransport(outlet)),
    enumerable: true,
  });
}

function createTransport(send: Outlet): BridgeTransport {
  const waiting = new Map<number, { channel: string; settle: PromiseWithResolversLike }>();
  const listeners = new Map<string, Set<{ listener(payload: unknown): unknown }>>();
  let lastId = 0;

  function sendInPieces(message: string) {
    if (message.length <= PIECE_LENGTH) return send(message);
    for (let at = 0; at < message.length; at += PIECE_LENGTH) {
      send(`more ${message.slice(at, at + PIECE_LENGTH)}`);
    }
    send("done");
  }

  /** The pieces so far of a long message. */
  let begun = "";
  function whole(rest: string) {
    const body = begun + rest;
    begun = "";
    return body;
  }

  function answer(id: number, failure: string | null, rest: string) {
    const body = whole(rest);
    const request = waiting.get(id);
    waiting.delete(id);
    if (!request) return;
    const { channel, settle } = request;
    if (failure === null) settle.resolve(decodeWire(body));
    else settle.reject(new Error(`Error invoking remote method '${channel}': ${failure}`));
  }

  /** Settles when the listeners are ready for the next one. */
  async function deliver(channel: string, rest: string): Promise<void> {
    const payload = decodeWire(whole(rest));
    const taken = [...(listeners.get(channel) ?? [])].map(async ({ listener }) => {
      try {
        await listener(payload);
      } catch (error) {
        // One listener's failure is not the next one's.
        console.error(error);
      }
    });
    await Promise.all(taken);
  }

  /** Files whose paths the browser is being asked for. */
  const asked = new Map<number, { files: readonly File[]; settle(paths: string[]): void }>();
  const pathsOf = createDroppedFiles(
    (files) =>
      new Promise((settle) => {
        lastId += 1;
        asked.set(lastId, { files, settle });
        send(`files ${lastId} ${files.length}`);
      }),
  );

  // The main process takes this one away before it sends anything.
  const inlet = {
    more(piece: string) {
      begun += piece;
    },
    answer,
    deliver,
    file: (id: number, index: number) => asked.get(id)?.files[index],
    located(id: number, ...paths: string[]) {
      asked.get(id)?.settle(paths);
      asked.delete(id);
    },
  };
  Object.defineProperty(globalThis, "vantorInlet", {
    value: Object.freeze(inlet),
    configurable: true,
  });
  send("ready");
  const tellFocus = () => send(document.hasFocus() ? "focus" : "blur");
  addEventListener("focus", tellFocus);
  addEventListener("blur", tellFocus);
  addEventListener("DOMContentLoaded", tellFocus);
  // Always: the main process then asks the page in its own words, and closes the window itself.
  addEventListener("beforeunload", (event) => event.preventDefault());

  return {
    request: (channel, payload) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { channel, settle: { resolve, reject } });
        sendInPieces(`${lastId} ${channel} ${encodeWire(payload)}`);
      }),
    notify: (channel) => send(`0 ${channel} ${encodeWire(undefined)}`),
    listen(channel, listener) {
      const registration = { listener };
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(registration));
      return () => {
        known.delete(registration);
      };
    },
    pathsOf,
  };
}

interface PromiseWithResolversLike {
  resolve(value: unknown): void;
  reject(error: Error): void;
}
