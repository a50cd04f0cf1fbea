import { isPlainObject, isString } from "../../../common/checks";
import { parsedJson } from "../../../common/json";
import { askClaudeApi, ClaudeApiFailure } from "./claude-api-request";

const LIST_LIMIT_MS = 60_000;
const PAGE_LIMIT = 8;

const TEXTS = {
  rejected: "Claude model list rejected the key.",
  failed: "Claude model list failed.",
};

export interface ClaudeApiModel {
  id: string;
  label: string;
  /** As the service writes the time; empty when it tells none. */
  created: string;
}

/** The models that the key may use, the newest first. */
export async function listModels(key: string, signal?: AbortSignal): Promise<ClaudeApiModel[]> {
  const deadline = performance.now() + LIST_LIMIT_MS;
  const models: ClaudeApiModel[] = [];
  let cursor: unknown;
  for (let page = 1; page <= PAGE_LIMIT; page += 1) {
    const after = page === 1 ? "" : `&after_id=${cursor}`;
    const { text } = await askClaudeApi({
      path: `/v1/models?limit=1000${after}`,
      key,
      signal,
      texts: TEXTS,
      timeoutMs: Math.max(1, deadline - performance.now()),
    });
    const body = parsedJson(text);
    if (!isPlainObject(body) || !Array.isArray(body.data)) {
      throw new ClaudeApiFailure("Claude model list returned invalid JSON.");
    }
    models.push(...body.data.flatMap(parseModel));
    if (body.has_more !== true || page === PAGE_LIMIT) break;
    const next = body.last_id;
    if (!isString(next) || next === cursor || !/^[\w.-]+$/.test(next)) {
      throw new ClaudeApiFailure("Claude model list returned an invalid pagination cursor.");
    }
    cursor = next;
  }
  return models.sort(
    (one, other) => compare(other.created, one.created) || compare(one.id, other.id),
  );
}

function parseModel(row: unknown): ClaudeApiModel[] {
  if (!isPlainObject(row) || !isString(row.id) || row.id === "") return [];
  const { id, display_name: name, created_at: created } = row;
  return [
    { id, label: isString(name) && name ? name : id, created: isString(created) ? created : "" },
  ];
}

function compare(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
