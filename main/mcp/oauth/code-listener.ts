import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { parseUrl } from "../../../common/url";

export interface CodeListener {
  /** Where the browser is sent back to. */
  redirectUri: string;
  /** The authorization code; fails with a text for the user. */
  code: Promise<string>;
  close(): void;
}

type Reply = readonly [status: number, text: string];
type Outcome = { code: string } | { failure: string };

const REJECTED: Reply = [400, "Rejected redirect"];

/** Waits on this machine for the browser that comes back from a sign-in. */
export async function listenForOAuthCode(state: string): Promise<CodeListener> {
  const server = createServer();
  const code = new Promise<string>((resolve, reject) => {
    server.on("request", (request, response) => {
      const { reply, outcome } = readRedirect(request.headers.host, request.url ?? "", state);
      const [status, text] = reply;
      response.writeHead(status, { "content-type": "text/plain" }).end(text);
      if (outcome && "code" in outcome) resolve(outcome.code);
      else if (outcome) reject(new Error(outcome.failure));
    });
  });
  // Whoever gives up waiting no longer hears of a failure.
  code.catch(() => undefined);
  await new Promise<void>((listening, fail) => {
    server.once("error", fail).listen(0, "127.0.0.1", listening);
  });
  const { port } = server.address() as AddressInfo;
  return {
    redirectUri: `http://127.0.0.1:${port}/callback`,
    code,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

function readRedirect(
  host: string | undefined,
  target: string,
  expectedState: string,
): { reply: Reply; outcome?: Outcome } {
  const url = host ? parseUrl(target, `http://${host}`) : undefined;
  if (!url) return { reply: REJECTED };
  if (url.pathname !== "/callback") return { reply: [404, "Not found"] };
  const { error, state, code } = Object.fromEntries(url.searchParams);
  if (error !== undefined) {
    const failure =
      error === "access_denied" ? "Authorization was denied." : "Browser sign-in did not finish.";
    return { reply: [400, "Authorization was not completed."], outcome: { failure } };
  }
  if (state !== expectedState) {
    return { reply: REJECTED, outcome: { failure: "Browser sign-in could not be verified." } };
  }
  if (!code) return { reply: REJECTED, outcome: { failure: "Browser sign-in did not finish." } };
  return { reply: [200, "You can close this window."], outcome: { code } };
}
