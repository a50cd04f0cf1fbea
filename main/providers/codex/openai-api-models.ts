/*
 * Asks OpenAI which models a key may use and picks one to chat with. The status separates a
 * refused key from other refusals, the body is reduced to rows of id and time, and the rows are
 * filtered by name and sorted by age. A failure comes back as a key of the message table, so a
 * caller can take both its text and its kind from it.
 */
import { request } from "../../../base/http-request";
import { isPlainObject } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import { outsideAddress } from "../../core/outside-addresses";

const LIST_LIMIT_MS = 20_000;
const MAX_LIST_BYTES = 8 * 1024 * 1024;

export const MODEL_LIST_FAILURES = {
  unreachable: "OpenAI API could not be reached.",
  keyRejected: "OpenAI rejected the API key.",
  rejected: "OpenAI model list was rejected.",
  invalid: "OpenAI model list returned invalid JSON.",
  empty: "No OpenAI API chat model is available for this key.",
} as const;

type ModelListFailure = keyof typeof MODEL_LIST_FAILURES;

/** The newest model that chats, among those that the key may use. */
export async function findChatModel(
  key: string,
  signal?: AbortSignal,
): Promise<{ model: string } | { failure: ModelListFailure }> {
  const answer = await request({
    url: `${outsideAddress("openai")}/v1/models`,
    headers: { Authorization: `Bearer ${key}` },
    timeoutMs: LIST_LIMIT_MS,
    maxBytes: MAX_LIST_BYTES,
    ...(signal && { signal }),
  });
  // Both callers look at their own signal before this result, so a check that they aborted is not
  // shown as an unreachable service.
  if ("failure" in answer) return { failure: "unreachable" };
  const { status, text } = answer;
  if (status === 401 || status === 403) return { failure: "keyRejected" };
  if (status < 200 || status > 299) return { failure: "rejected" };
  const rows = parseModels(text);
  if (!rows) return { failure: "invalid" };
  const model = newestChatModel(rows);
  return model === undefined ? { failure: "empty" } : { model };
}

interface ModelRow {
  id: string;
  /** In seconds since 1970; 0 when it is not told. */
  created: number;
}

function parseModels(text: string): ModelRow[] | undefined {
  const data = parsedObject(text)?.data;
  if (!Array.isArray(data)) return undefined;
  // Odd rows are dropped one by one; the whole list counts as invalid only when `data` is no
  // array.
  return data.filter(isPlainObject).flatMap(({ id, created }) => {
    if (typeof id !== "string") return [];
    return [{ id, created: typeof created === "number" ? created : 0 }];
  });
}

export function newestChatModel(rows: readonly ModelRow[]): string | undefined {
  // Equal times fall back to the order of the ids, so the choice does not depend on the order of
  // the list. `filter` makes a new array, which leaves the caller's rows unsorted.
  const [newest] = rows
    .filter(({ id }) => looksLikeChatModel(id))
    .sort((one, other) => other.created - one.created || one.id.localeCompare(other.id));
  return newest?.id;
}

const OTHER_USES = /embedding|whisper|tts|moderation|transcribe|realtime|image|dall-e/;

function looksLikeChatModel(id: string): boolean {
  // The prefix must stand at the start, so "ft:gpt-4o:x" is out, and "gpt-image-1" passes the
  // prefix but falls to the second test.
  return /^(?:gpt-|o1|o3|o4|chatgpt-)/.test(id) && !OTHER_USES.test(id);
}
