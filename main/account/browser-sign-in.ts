import { createHash, randomBytes } from "node:crypto";
import { type Callback, listenForCallback } from "./callback-listener";

/** A public client: what proves it is the verifier, anew each time. */
export const CLIENT_ID = "vantor-desktop";
const AUTHORIZE_PATH = "/app/authorize";
/** The last one is for the record of who signed in and the organisation's policy. */
const SCOPE = "openid profile account";
/** For the user in the browser. */
const BROWSER_MS = 300_000;

export interface BrowserSignInRequest {
  /** The account service's. */
  origin: string;
  openBrowser(url: string): Promise<void>;
  browserMs?: number;
  /** The user no longer wants it. */
  signal: AbortSignal;
}

interface GivenUp {
  /** `browser`: it could not be opened. */
  kind: "canceled" | "failed" | "timeout" | "browser";
}

/** The form is what the token endpoint asks for. */
type BrowserSignIn = { kind: "code"; form: Record<string, string> } | GivenUp;

/** Sends the user to the account service's page and waits until the browser comes back. */
export async function signInWithBrowser(request: BrowserSignInRequest): Promise<BrowserSignIn> {
  const { origin, openBrowser, browserMs = BROWSER_MS, signal } = request;
  const state = randomBytes(16).toString("base64url");
  const verifier = randomBytes(32).toString("base64url");
  const listener = await listenForCallback(state).catch(() => undefined);
  if (!listener) return { kind: "failed" };

  const { redirectUri, callback, close } = listener;
  let limit: NodeJS.Timeout | undefined;
  const outcome = await new Promise<Callback | GivenUp>((resolve) => {
    callback.then(resolve);
    limit = setTimeout(() => resolve({ kind: "timeout" }), browserMs);
    const cancel = () => resolve({ kind: "canceled" });
    if (signal.aborted) return cancel();
    signal.addEventListener("abort", cancel, { once: true });
    const url = authorizeUrl(origin, redirectUri, state, verifier);
    openBrowser(url).catch(() => resolve({ kind: "browser" }));
  });
  clearTimeout(limit);
  close();
  if (outcome.kind !== "code") return outcome;
  const form = {
    grant_type: "authorization_code",
    code: outcome.code,
    redirect_uri: redirectUri,
    client_id: CLIENT_ID,
    code_verifier: verifier,
  };
  return { kind: "code", form };
}

function authorizeUrl(origin: string, redirectUri: string, state: string, verifier: string) {
  const url = new URL(AUTHORIZE_PATH, origin);
  url.search = new URLSearchParams({
    client_id: CLIENT_ID,
    response_type: "code",
    redirect_uri: redirectUri,
    state,
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    scope: SCOPE,
  }).toString();
  return url.href;
}
