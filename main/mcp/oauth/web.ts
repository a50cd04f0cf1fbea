import type { request } from "../../../base/http-request";
import { parsedObject } from "../../../common/json";

/** Asks a web server as `request` does. Tests bring their own. */
export type WebClient = typeof request;

export const OAUTH_STEP_MS = 15_000;
const MAX_BODY_LENGTH = 100_000;

interface OAuthAnswer {
  status: number;
  /** Missing for a refusal and for anything but a JSON object. */
  document?: Record<string, unknown>;
}

/** Fails when there is no answer at all. */
export async function askOAuthServer(
  web: WebClient,
  url: string,
  post?: { type: "application/json" | "application/x-www-form-urlencoded"; body: string },
): Promise<OAuthAnswer> {
  const answer = await web({
    url,
    // Up to four bytes for each character.
    timeoutMs: OAUTH_STEP_MS,
    maxBytes: 4 * MAX_BODY_LENGTH,
    ...(post && { method: "POST", headers: { "content-type": post.type }, body: post.body }),
  });
  if ("failure" in answer) throw new Error(`No answer: ${answer.code ?? answer.failure}`);
  const { status, text } = answer;
  const isUsable = status >= 200 && status < 300 && text.length <= MAX_BODY_LENGTH;
  const document = isUsable ? parsedObject(text) : undefined;
  return { status, ...(document && { document }) };
}
