import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { isPlainObject } from "../../../common/checks";
import type { TokenUsage } from "../../../common/jobs";
import type { VantormeterView } from "../../../common/usage-meter";
import type { UsageDelta } from "../../agent/turns/provider-adapter";
import { countOf, effectiveTokens } from "../usage-readers";
import { vantormeterView } from "./usage-meter-view";

export interface UsageCount extends TokenUsage {
  turns: number;
  /** Turns that told of any tokens. */
  measuredTurns: number;
}

export interface ProviderUsage extends UsageCount {
  /** When counting began; empty in old files. */
  resetAt: string;
  models: ReadonlyMap<string, UsageCount>;
}

/** By provider. */
export type UsageStore = ReadonlyMap<string, ProviderUsage>;

const PROVIDER_ID = /^[a-z0-9-]{1,64}$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const MODEL_ID = /^[^\0-\x1f]{1,200}$/;
const UNKNOWN_MODEL = "unknown";

const NOTHING = { turns: 0, measuredTurns: 0, tokensIn: 0, tokensOut: 0, tokensTotal: 0 };

/** Counts the turns that went through Vantor. It never asks a provider for its own count. */
export function createVantormeterSession(userDataRoot: string) {
  const store = createJsonStore<UsageStore>({
    path: join(userDataRoot, "vantormeter.json"),
    parse: parseVantormeter,
    empty: () => new Map(),
    serialize: toFile,
    indent: 2,
  });
  const now = () => new Date().toISOString();
  return {
    view: async (): Promise<VantormeterView> => vantormeterView(await store.load()),
    record: async (providerId: string, usage: UsageDelta): Promise<VantormeterView> =>
      vantormeterView(
        await store.update((current) => recordVantormeterTurn(current, providerId, usage, now())),
      ),
    reset: async (): Promise<VantormeterView> =>
      vantormeterView(await store.update((current) => resetVantormeter(current, now()))),
  };
}

export function recordVantormeterTurn(
  store: UsageStore,
  providerId: string,
  { modelId, ...usage }: UsageDelta,
  nowIso: string,
): UsageStore {
  if (!PROVIDER_ID.test(providerId)) return store;
  const provider = store.get(providerId) ?? { ...NOTHING, resetAt: "", models: new Map() };
  const named = modelId.trim();
  const model = MODEL_ID.test(named) ? named : UNKNOWN_MODEL;
  const counted = withTurn(provider.models.get(model) ?? NOTHING, usage);
  return new Map(store).set(providerId, {
    ...withTurn(provider, usage),
    resetAt: provider.resetAt || nowIso,
    models: new Map(provider.models).set(model, counted),
  });
}

function withTurn(count: UsageCount, usage: TokenUsage): UsageCount {
  const tokensIn = countOf(usage.tokensIn);
  const tokensOut = countOf(usage.tokensOut);
  const tokensTotal = countOf(usage.tokensTotal) || tokensIn + tokensOut;
  return {
    turns: countOf(count.turns + 1),
    measuredTurns: countOf(count.measuredTurns + (tokensTotal > 0 ? 1 : 0)),
    tokensIn: countOf(count.tokensIn + tokensIn),
    tokensOut: countOf(count.tokensOut + tokensOut),
    tokensTotal: countOf(count.tokensTotal + tokensTotal),
  };
}

function resetVantormeter(store: UsageStore, nowIso: string): UsageStore {
  const blank = { ...NOTHING, resetAt: nowIso, models: new Map() };
  return new Map([...store.keys()].map((id) => [id, blank]));
}

/** Throws when the file is not one of ours. Odd counts are mended. */
function parseVantormeter(value: unknown): UsageStore {
  if (!isPlainObject(value)) throw new Error("Not a usage file");
  return mapOf(value.providers, PROVIDER_ID, (provider) => {
    const { reset_at = "", models = {} } = provider;
    if (typeof reset_at !== "string") throw new Error("Not a time");
    return {
      ...parseCount(provider),
      resetAt: reset_at,
      models: mapOf(models, MODEL_ID, parseCount),
    };
  });
}

function mapOf<T>(value: unknown, id: RegExp, parse: (entry: Record<string, unknown>) => T) {
  if (!isPlainObject(value)) throw new Error("Not a map");
  return new Map(
    Object.entries(value).map(([key, entry]) => {
      if (!id.test(key) || !isPlainObject(entry)) throw new Error("Not an entry");
      return [key, parse(entry)];
    }),
  );
}

function parseCount(entry: Record<string, unknown>): UsageCount {
  const count = {
    turns: countOf(entry.turns),
    tokensIn: countOf(entry.tokens_in),
    tokensOut: countOf(entry.tokens_out),
    tokensTotal: countOf(entry.tokens_total),
  };
  // Old files don't tell it.
  const measured = entry.measured_turns ?? (effectiveTokens(count) > 0 ? count.turns : 0);
  return { ...count, measuredTurns: Math.min(countOf(measured), count.turns) };
}

function toFile(store: UsageStore) {
  const providers = [...store].map(([id, { resetAt, models, ...count }]) => [
    id,
    {
      ...countToFile(count),
      reset_at: resetAt,
      models: Object.fromEntries([...models].map(([model, each]) => [model, countToFile(each)])),
    },
  ]);
  return { providers: Object.fromEntries(providers) };
}

function countToFile({ turns, measuredTurns, tokensIn, tokensOut, tokensTotal }: UsageCount) {
  return {
    turns,
    measured_turns: measuredTurns,
    tokens_in: tokensIn,
    tokens_out: tokensOut,
    tokens_total: tokensTotal,
  };
}
