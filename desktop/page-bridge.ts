import { decodeWire, encodeWire } from "../common/wire-format";
import type { BrowserSession } from "./browser-connection";
import type { Sender } from "./desktop";

/** Whoever sends to a page that hangs waits no longer. */
const HANGING_PAGE_MS = 1000;

/** In characters. The page stands still while it takes one message, and longer ones take far longer. */
const PIECE_LENGTH = 100_000;

export type AnswerRequest = (channel: string, payload: unknown, sender: Sender) => Promise<unknown>;

interface PageBridge {
  /** True for a path that this page's browser has found for a file in it. */
  wasLocated(path: string): boolean;
  /** Settles when the page has taken it, at the latest after a second. */
  send(channel: string, payload: unknown): Promise<void>;
}

interface PageContext {
  frameId: string;
  /** Plain numbers may mean another page's context after a navigation. */
  uniqueId: string;
  /** The page's receiving end, once it is ready. */
  inlet?: Promise<string>;
  /** The pieces so far of a long message. */
  begun: string;
}

interface PageBridgeOptions {
  session: BrowserSession;
  script: string;
  answer: AnswerRequest;
  /** Who speaks from a frame, as the browser knows it. */
  senderIn(frameId: string): Sender;
  mainFrameId: string;
  onFocus(focused: boolean): void;
}

/**
 * Carries requests and events between one page and the main process. A message is `<id> <channel>
 * <payload>`; id 0 wants no answer. Long ones from the page come as `more <piece>` and then `done`, those
 * to the page as calls of `more` before the one that they belong to.
 */
export function createPageBridge(options: PageBridgeOptions): PageBridge {
  const { session, script, answer, senderIn, mainFrameId, onFocus } = options;
  const contexts = new Map<number, PageContext>();
  const located = new Set<string>();

  session.on("Runtime.executionContextCreated", ({ context }) => {
    const { frameId, isDefault } = context.auxData ?? {};
    if (isDefault) contexts.set(context.id, { frameId, uniqueId: context.uniqueId, begun: "" });
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
    contexts.delete(executionContextId);
  });
  session.on("Runtime.executionContextsCleared", () => contexts.clear());

  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== "vantorOutlet") return;
    const context = contexts.get(executionContextId);
    if (!context) return;
    if (payload === "ready") context.inlet ??= takeInlet(context).catch(() => "");
    else if (payload.startsWith("files ")) void locateFiles(payload, context);
    else if (payload === "focus" || payload === "blur") onFocus(payload === "focus");
    else if (payload.startsWith("more ")) context.begun += payload.slice("more ".length);
    else if (payload === "done") {
      void receive(context.begun, context);
      context.begun = "";
    } else void receive(payload, context);
  });

  async function takeInlet({ uniqueId }: PageContext): Promise<string> {
    const { result } = await session.send("Runtime.evaluate", {
      expression: "{ const inlet = vantorInlet; delete globalThis.vantorInlet; inlet }",
      uniqueContextId: uniqueId,
    });
    return result.objectId ?? "";
  }

  async function receive(message: string, context: PageContext) {
    const [, id = "0", channel = "", body = ""] = /^(\d+) (\S+) (.*)$/s.exec(message) ?? [];
    let reply: [number, string | null, string];
    try {
      const result = await answer(channel, decodeWire(body), senderIn(context.frameId));
      reply = [Number(id), null, encodeWire(result)];
    } catch (error) {
      reply = [Number(id), failureText(error), ""];
    }
    if (id !== "0") void callInPieces(context, "answer", reply);
  }

  /** The last value may be long. All pieces are on their way before anything else is. */
  function callInPieces(context: PageContext, operation: "answer" | "deliver", values: unknown[]) {
    const body = String(values.at(-1));
    let from = 0;
    while (body.length - from > PIECE_LENGTH) {
      const end = from + PIECE_LENGTH;
      // Half of a character would not arrive.
      const isSplit = /[\ud800-\udbff]/.test(body.charAt(end - 1));
      const piece = body.slice(from, isSplit ? end - 1 : end);
      void call(context, "more", [piece]);
      from += piece.length;
    }
    return call(context, operation, [...values.slice(0, -1), body.slice(from)]);
  }

  /** Only the browser knows where a dropped file lies. */
  async function locateFiles(message: string, context: PageContext) {
    const [, id = 0, count = 0] = message.split(" ").map(Number);
    const paths = Array.from({ length: count }, async (_, index) => {
      const file = await call(context, "file", [id, index]);
      const { path } = await session.send("DOM.getFileInfo", { objectId: file?.objectId ?? "" });
      return path;
    });
    const found = await Promise.all(paths.map((path) => path.catch(() => "")));
    for (const path of found) located.add(path);
    void call(context, "located", [id, ...found]);
  }

  async function call(
    context: PageContext,
    operation: "more" | "answer" | "deliver" | "file" | "located",
    values: unknown[],
  ) {
    try {
      const { result } = await session.send("Runtime.callFunctionOn", {
        objectId: await context.inlet,
        functionDeclaration: `function (...values) { return this.${operation}(...values); }`,
        arguments: values.map((value) => ({ value })),
        awaitPromise: operation === "deliver",
      });
      return result;
    } catch {
      // The page went away in the meantime.
      return undefined;
    }
  }

  session.tell("Runtime.enable");
  session.tell("Runtime.addBinding", { name: "vantorOutlet" });
  session.tell("Page.addScriptToEvaluateOnNewDocument", { source: script });

  return {
    wasLocated: (path) => located.has(path),
    async send(channel, payload) {
      const body = encodeWire(payload);
      const pages = [...contexts.values()].filter(
        ({ frameId, inlet }) => frameId === mainFrameId && inlet,
      );
      const taken = Promise.all(
        pages.map((page) => callInPieces(page, "deliver", [channel, body])),
      );
      let limit: NodeJS.Timeout | undefined;
      await Promise.race([
        taken,
        new Promise((resolve) => {
          limit = setTimeout(resolve, HANGING_PAGE_MS);
        }),
      ]);
      clearTimeout(limit);
    },
  };
}

function failureText(error: unknown) {
  return error instanceof Error ? `${error.name}: ${error.message}` : `Error: ${String(error)}`;
}
