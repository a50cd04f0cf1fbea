import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { parseUrl } from "../../../common/url";
import { isSameSite } from "../endpoint-url";

interface CodeListener {
  /** Where the browser is sent back to. */
  redirectUri: string;
  /** The authorization code; fails with a text for the user. */
  code: Promise<string>;
  close(): void;
}

interface Redirect {
  status: number;
  text: string;
  /** What becomes of the sign-in; it goes on waiting when left out. */
  outcome?: { code: string } | { failure: string };
}

interface ExpectedRedirect {
  state: string;
  /** Where the code is to go. */
  tokenEndpoint: string;
}

/** Waits on this machine for the browser that comes back from a sign-in. */
export async function listenForOAuthCode(expected: ExpectedRedirect): Promise<CodeListener> {
  const server = createServer();
  await new Promise<void>((listening, fail) => {
    server.once("error", fail).listen(0, "127.0.0.1", listening);
  });
  const { port } = server.address() as AddressInfo;
  const origin = `http://127.0.0.1:${port}`;

  const code = new Promise<string>((resolve, reject) => {
    server.on("request", ({ url = "", headers }, response) => {
      // By another name comes only who was led here.
      const target = `http://${headers.host}` === origin ? parseUrl(url, origin) : undefined;
      const { status, text, outcome } = readRedirect(target, expected);
      response.writeHead(status, { "content-type": "text/plain" }).end(text);
      if (outcome && "code" in outcome) resolve(outcome.code);
      else if (outcome) reject(new Error(outcome.failure));
    });
  });
  // Whoever gives up waiting no longer hears of a failure.
  code.catch(() => undefined);

  return {
    redirectUri: `${origin}/callback`,
    code,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

function readRedirect(url: URL | undefined, expected: ExpectedRedirect): Redirect {
  const rejected = { status: 400, text: "Rejected redirect" };
  if (!url) return rejected;
  if (url.pathname !== "/callback") return { status: 404, text: "Not found" };
  const { searchParams } = url;
  const error = searchParams.get("error");
  if (error !== null) {
    const isDenied = error === "access_denied";
    const failure = isDenied ? "Authorization was denied." : "Browser sign-in did not finish.";
    return { status: 400, text: "Authorization was not completed.", outcome: { failure } };
  }
  // Who gives out the code may say so: it is for nobody else.
  const issuer = searchParams.get("iss");
  const isForeign = issuer !== null && !isSameSite(issuer, expected.tokenEndpoint);
  if (isForeign || searchParams.get("state") !== expected.state) {
    return { ...rejected, outcome: { failure: "Browser sign-in could not be verified." } };
  }
  const code = searchParams.get("code");
  return code
    ? { status: 200, text: "You can close this window.", outcome: { code } }
    : { ...rejected, outcome: { failure: "Browser sign-in did not finish." } };
}
