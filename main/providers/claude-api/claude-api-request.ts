import { request, type WebAnswer } from "../../../base/http-request";
import { isPlainObject, textOf } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import { outsideAddress } from "../../core/outside-addresses";

const MAX_ANSWER_BYTES = 32 * 1024 * 1024;

/** What went wrong with the service, in one line for the user. */
export class ClaudeApiFailure extends Error {
  constructor(
    message: string,
    /** The service doesn't take what it was sent, and would not the next time either. */
    readonly isRefusal = false,
  ) {
    super(message);
  }
}

const isReason = textOf(1, 600);

/** A request that is malformed, or too long. */
const REFUSALS = [400, 413];

interface ClaudeApiQuestion {
  /** With its query. */
  path: string;
  key: string;
  /** Sent as JSON; without one the service is only read. */
  body?: unknown;
  timeoutMs: number;
  signal?: AbortSignal | undefined;
  texts: { rejected: string; failed: string };
}

/** The service's answer when it is a good one. Else throws what the user is told. */
export async function askClaudeApi(question: ClaudeApiQuestion): Promise<WebAnswer> {
  const { path, key, body, timeoutMs, signal, texts } = question;
  const headers = { "x-api-key": key, "anthropic-version": "2023-06-01" };
  const sent = body !== undefined && {
    method: "POST",
    headers: { ...headers, "Content-Type": "application/json" },
    body: JSON.stringify(body),
  };
  const answer = await request({
    url: outsideAddress("anthropic") + path,
    headers,
    timeoutMs,
    signal,
    ...sent,
    maxBytes: MAX_ANSWER_BYTES,
  });
  signal?.throwIfAborted();
  if ("failure" in answer) throw new ClaudeApiFailure(texts.failed);
  const { status } = answer;
  if (status === 401 || status === 403) throw new ClaudeApiFailure(texts.rejected);
  if (status < 200 || status > 299) {
    const text = [texts.failed, reasonIn(answer.text, key)].filter(Boolean).join(" ");
    throw new ClaudeApiFailure(text, REFUSALS.includes(status));
  }
  return answer;
}

/** The service tells the user what to do, such as to wait or to buy credits. */
function reasonIn(body: string, key: string): string | undefined {
  const error = parsedObject(body)?.error;
  const message = isPlainObject(error) ? error.message : undefined;
  const isFit = isReason(message) && !message.includes(key);
  return isFit ? message : undefined;
}
