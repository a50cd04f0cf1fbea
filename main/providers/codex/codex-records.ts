/*
 * Turns Codex's answers about accounts, sign-in and models into small checked records, and picks
 * the model and effort for a turn. Input arrives as `unknown`; a part of the wrong shape becomes
 * an empty text or `undefined`, or drops out of its list, so one bad entry doesn't cost the rest.
 * Models go from `parseModelPage` through `modelOf` to the caller, who hands the gathered list to
 * `chooseModel` with the user's preferences. No state is kept between calls.
 */
import { isPlainObject } from "../../../common/checks";
import { resolveReasoningEffort } from "../../../common/model-choices";
import { isEffortId, isModelKey } from "../../../common/model-ids";
import { looksLikeSecret } from "../../../common/secrets/looks-like-secret";

/** Who has signed in to Codex. Its texts may be empty. */
export interface CodexAccount {
  /**
   * True for the type "chatgpt" alone. An API key leaves it false, though `type` is filled.
   */
  signedIn: boolean;
  type: string;
  email: string;
  plan: string;
}

/**
 * Given out as the same object each time, so it must not be changed in place.
 */
export const EMPTY_ACCOUNT: CodexAccount = { signedIn: false, type: "", email: "", plan: "" };

export function accountFromRead(result: unknown): CodexAccount {
  const account = isPlainObject(result) ? result.account : undefined;
  if (!isPlainObject(account)) return EMPTY_ACCOUNT;
  return accountOf(account.type, account.email, account.planType);
}

/** Nothing when the update is about something else. It never tells the address. */
export function accountFromUpdate(
  params: Record<string, unknown>,
): Omit<CodexAccount, "email"> | undefined {
  // The key counts, not its value: an `authMode` of null is an update too, and gives an empty type
  // and `signedIn: false`.
  if (!("authMode" in params)) return undefined;
  // Left out rather than given as empty, since an empty text spread over a known account would
  // wipe its address.
  const { email: _, ...account } = accountOf(params.authMode, "", params.planType);
  return account;
}

function accountOf(type: unknown, email: unknown, plan: unknown): CodexAccount {
  const account = { type: clip(type, 40), email: clip(email, 200), plan: clip(plan, 80) };
  return { signedIn: account.type === "chatgpt", ...account };
}

function clip(value: unknown, length: number): string {
  // Controls go first, so they don't use up the length. The cut comes after the trim, so a cut
  // text may end in a space.
  return typeof value === "string" ? withoutControls(value).trim().slice(0, length) : "";
}

export const API_KEY_NOT_ENOUGH = "API key present — Sign in with ChatGPT required";

/** Where the user signs in. With a code, it is typed in there. */
interface LoginTarget {
  url: string;
  userCode?: string;
  /** Tells this attempt from others. */
  loginId: unknown;
}

/**
 * A usable `authUrl` wins, whatever the type says. The way with a code needs the type, the page
 * and a well-formed code together; if one is missing there is no target.
 */
export function loginTarget(result: unknown): LoginTarget | undefined {
  if (!isPlainObject(result)) return undefined;
  const url = httpsUrl(result.authUrl);
  const { loginId, type, verificationUrl, userCode } = result;
  if (url) return { url, loginId };
  const page = httpsUrl(verificationUrl);
  const isCode = typeof userCode === "string" && /^[a-z0-9-]{4,16}$/i.test(userCode);
  return type === "chatgptDeviceCode" && page && isCode
    ? { url: page, userCode, loginId }
    : undefined;
}

function httpsUrl(value: unknown): string | undefined {
  // `new URL` throws on text it can't parse, so that is asked first.
  if (typeof value !== "string" || value.length > 2048 || !URL.canParse(value)) return undefined;
  const { href, protocol, username, password } = new URL(value);
  return protocol === "https:" && !username && !password ? href : undefined;
}

export interface CodexModel {
  id: string;
  label: string;
  hidden: boolean;
  isDefault: boolean;
  /** In the server's order. */
  efforts: string[];
  /** May be empty. */
  defaultEffort: string;
}

export function parseModelPage(result: unknown): {
  models: CodexModel[];
  next: string | undefined;
} {
  if (!isPlainObject(result)) return { models: [], next: undefined };
  const { data, models, nextCursor, next_cursor } = result;
  // The first array wins even when it is empty; `models` counts only when `data` is no array.
  const entries = [data, models].find(Array.isArray) ?? [];
  return {
    models: entries.filter(isPlainObject).flatMap((entry) => modelOf(entry) ?? []),
    next: [nextCursor, next_cursor].find(isCursor),
  };
}

/**
 * A cursor that fails here makes `next` undefined, just as a last page does.
 */
function isCursor(value: unknown): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must not be in it
  return typeof value === "string" && value !== "null" && /^[^\s\0-\x1f\x7f]{1,200}$/.test(value);
}

function modelOf(entry: Record<string, unknown>): CodexModel | undefined {
  const { displayName, name, hidden, isDefault, supportedReasoningEfforts } = entry;
  const id = firstText(entry.id, entry.model);
  if (!isModelKey(id) || !isSupportedGptGeneration(id)) return undefined;
  return {
    id,
    label: modelLabel(firstText(displayName, name)) ?? id,
    hidden: hidden === true,
    isDefault: isDefault === true,
    efforts: parseEfforts(supportedReasoningEfforts),
    defaultEffort: isEffortId(entry.defaultReasoningEffort) ? entry.defaultReasoningEffort : "",
  };
}

/** From the fourth generation on; other names tell no generation. */
function isSupportedGptGeneration(id: string): boolean {
  // "gpt-4.1" gives 4 and passes, "gpt-3.5-turbo" gives 3 and doesn't. "gpt-oss-120b" has no digit
  // after the first hyphen, so it has no match and passes.
  const [, major] = /^gpt-(\d+)/.exec(id) ?? [];
  return major === undefined || Number(major) >= 4;
}

function firstText(...values: unknown[]): string {
  return values.find((value): value is string => typeof value === "string" && value !== "") ?? "";
}

function modelLabel(text: string): string | undefined {
  const label = withoutControls(text).trim();
  // A label that is too long is refused, not cut, and the id is shown instead.
  const isShown = label !== "" && label.length <= 80 && !label.includes("http");
  return isShown && !looksLikeSecret(label) ? label : undefined;
}

function parseEfforts(value: unknown): string[] {
  const efforts = Array.isArray(value) ? value : [];
  // An effort may come as bare text or as an object that holds it.
  const ids = efforts.map((each) => (isPlainObject(each) ? each.reasoningEffort : each));
  return [...new Set(ids.filter(isEffortId))];
}

export function withoutControls(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  return text.replace(/[\0-\x1f]/g, "");
}

/** The user's choices among an account's models. */
export interface ModelPreferences {
  /** By model id; a model without an entry follows the default. */
  enabled: Record<string, boolean>;
  /**
   * Counts only while that model is enabled; otherwise `chooseModel` goes on to the default.
   */
  selected: string | null;
  effort: string | null;
}

export function modelIsEnabled({ id, hidden }: CodexModel, { enabled }: ModelPreferences): boolean {
  // Ids come from the server: without the check for an own key, one like "constructor" would find
  // an inherited member.
  const chosen = Object.hasOwn(enabled, id) ? enabled[id] : undefined;
  return chosen ?? (!hidden && !id.startsWith("gpt-4"));
}

/** The model and the effort that the next turn gets. */
export function chooseModel(
  models: readonly CodexModel[],
  preferences: ModelPreferences,
): { model: string | null; effort: string | null } {
  const enabled = models.filter((model) => modelIsEnabled(model, preferences));
  // Without enabled models this is `Infinity`, which no rank equals, so nothing is chosen.
  const best = Math.min(...enabled.map(modelRank));
  const chosen =
    enabled.find(({ id }) => id === preferences.selected) ??
    enabled.find(({ isDefault }) => isDefault) ??
    enabled.find((model) => modelRank(model) === best);
  if (!chosen) return { model: null, effort: null };
  const { id, efforts, defaultEffort } = chosen;
  return { model: id, effort: resolveReasoningEffort(efforts, defaultEffort, preferences.effort) };
}

/**
 * The first matching prefix counts, so "gpt-5" must stay behind the longer ones: before them it
 * would also catch "gpt-5.6". As it is, "gpt-5.5-codex" gets 2 and "gpt-5.1" gets 3.
 */
const BEST_FIRST = ["gpt-6", "gpt-5.6", "gpt-5.5", "gpt-5"];

function modelRank({ id }: CodexModel): number {
  const rank = BEST_FIRST.findIndex((prefix) => id.startsWith(prefix));
  // Unlisted models share the last rank, 4, and the list's order decides among them.
  return rank < 0 ? BEST_FIRST.length : rank;
}
