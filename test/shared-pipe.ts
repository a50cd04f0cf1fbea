import type { Readable, Writable } from "node:stream";
import { connectBrowser as connect } from "../desktop/browser-connection";
import { PAGE_URL } from "../desktop/page-files";

/** A command to the window's page, of the kind that Vantor itself sends. */
export interface PipeCommand {
  id: number;
  method: string;
  params: unknown;
}

export interface PipeAnswer {
  id: number;
  result?: unknown;
  error?: string;
}

type Send = (method: string, params: unknown) => Promise<unknown>;

/** Stands in for the window layer's own function: whoever has started Vantor may use its pipe too. */
export function connectBrowser(input: Writable, output: Readable) {
  const connection = connect(input, output);
  connection.browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    if (targetInfo.url !== PAGE_URL) return;
    const page = connection.session(sessionId);
    const send = page.send as Send;
    page.on("Page.loadEventFired", () => {
      process.on("message", async ({ id, method, params }: PipeCommand) => {
        const answer = await send(method, params).then(
          (result) => ({ id, result }),
          ({ message }: Error) => ({ id, error: message }),
        );
        process.send?.(answer);
      });
    });
  });
  return connection;
}
