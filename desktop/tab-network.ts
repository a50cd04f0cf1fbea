import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { TabQuestions } from "./tab-questions";

const WEB_ADDRESS = /^(?:https?|about|blob|data):/i;

/**
 * Looks at what a tab, or a frame with a process of its own, loads. `onBlocked` hears of a site that
 * wanted to lead to a program of this machine.
 */
export function createTabNetwork(questions: TabQuestions, onBlocked: (url: string) => void) {
  const PATTERNS = [
    { urlPattern: "http*" },
    { urlPattern: "*", resourceType: "Document", requestStage: "Response" },
  ] satisfies Protocol.Fetch.RequestPattern[];

  function decide(session: BrowserSession, paused: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, request, responseHeaders = [], responseStatusCode = 0 } = paused;
    const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
    const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
    const target =
      isRedirect && location !== undefined && URL.canParse(location, request.url)
        ? new URL(location, request.url).href
        : request.url;
    if (WEB_ADDRESS.test(target)) return session.tell("Fetch.continueRequest", { requestId });
    // The question whether the program may start would be seen by nobody, and hold the tab for ever.
    session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    onBlocked(target);
  }

  async function signIn(
    session: BrowserSession,
    { requestId, authChallenge }: Protocol.Fetch.AuthRequiredEvent,
  ) {
    // Each session counts its own requests.
    const request = `${session.id} ${requestId}`;
    const credentials = await questions.signIn(authChallenge, request).catch(() => null);
    session.tell("Fetch.continueWithAuth", {
      requestId,
      authChallengeResponse: credentials
        ? { response: "ProvideCredentials", ...credentials }
        : { response: "CancelAuth" },
    });
  }

  return {
    /** Settles when nothing passes unseen any more. */
    watch(session: BrowserSession): Promise<void> {
      session.on("Fetch.requestPaused", (paused) => decide(session, paused));
      session.on("Fetch.authRequired", (challenge) => void signIn(session, challenge));
      return session.send("Fetch.enable", { handleAuthRequests: true, patterns: PATTERNS });
    },
  };
}
