import { isPlainObject } from "../../../common/checks";
import { parsedJson } from "../../../common/json";
import { isModelId } from "../../../common/model-ids";
import { looksLikeSecret } from "../../../common/secrets/looks-like-secret";

/** Who is signed in. Texts are empty when they are missing or may not be shown. */
export interface CursorIdentity {
  loggedIn: boolean;
  email: string;
  plan: string;
  message: string;
}

export const NOBODY: CursorIdentity = { loggedIn: false, email: "", plan: "", message: "" };

/** The first line of `--version` that can be one; null when there is none. */
export function cursorVersionLine(stdout: string): string | null {
  const isVersion = (line: string) =>
    line !== "" && line.length <= 80 && !line.includes("\0") && !looksLikeSecret(line);
  return lines(stdout).find(isVersion) ?? null;
}

/** Older versions don't know the option. */
export function cursorStatusFormatSupported(output: string): boolean {
  return !/unknown option ["']--format["']/i.test(output);
}

/** From the outputs of `status` and `about`, which may begin with other lines. */
export function parseCursorStatus(statusOutput: string, aboutOutput: string): CursorIdentity {
  const status = jsonObject(statusOutput);
  const about = jsonObject(aboutOutput);
  const userInfo = isPlainObject(status.userInfo) ? status.userInfo : {};
  return {
    loggedIn:
      status.isAuthenticated === true ||
      status.status === "authenticated" ||
      status.hasAccessToken === true ||
      status.hasRefreshToken === true,
    email: publicText(trimmed(status.email) || trimmed(userInfo.email) || trimmed(about.userEmail)),
    plan: publicText(trimmed(about.subscriptionTier)),
    message: publicText(trimmed(status.message)),
  };
}

function publicText(text: string): string {
  return text.length <= 240 && !looksLikeSecret(text) ? text : "";
}

function jsonObject(output: string): Record<string, unknown> {
  const value = parsedFrom(output, /\{/);
  return isPlainObject(value) ? value : {};
}

/** The JSON text that begins with the first such sign and goes on to the end. */
function parsedFrom(output: string, opening: RegExp): unknown {
  const start = output.search(opening);
  return start < 0 ? undefined : parsedJson(output.slice(start));
}

interface CursorModelName {
  id: string;
  label: string;
}

/** The list of models, as JSON or as lines like "- gpt-5 - GPT-5". */
export function parseCursorModels(output: string): CursorModelName[] {
  const parsed = parsedFrom(output, /[[{]/);
  const entries = isPlainObject(parsed) ? parsed.models : parsed;
  const listed = (Array.isArray(entries) ? entries : []).flatMap(modelOfEntry);
  if (listed.length > 0) return listed;
  const named = lines(output)
    .flatMap(modelOfLine)
    .filter(({ id }) => isModelId(id));
  return named.filter(({ id }, index) => named.findIndex((each) => each.id === id) === index);
}

function modelOfEntry(entry: unknown): CursorModelName[] {
  if (typeof entry === "string") return /^\S+$/.test(entry) ? [{ id: entry, label: entry }] : [];
  if (!isPlainObject(entry)) return [];
  const { displayName, name } = entry;
  const id = trimmed(entry.id) || trimmed(entry.modelId);
  return id === "" ? [] : [{ id, label: trimmed(displayName) || trimmed(name) || id }];
}

function modelOfLine(line: string): CursorModelName[] {
  const text = line.replace(/^[-*]\s+/, "").trim();
  const separator = text.indexOf(" - ", 1);
  const isHeading = separator < 0 && text.endsWith(":");
  const id = separator < 0 ? text : text.slice(0, separator).trim();
  const label = separator < 0 ? "" : text.slice(separator + 3).trim();
  return isHeading || !/^\S+$/.test(id) ? [] : [{ id, label: label || id }];
}

const FAMILIES: readonly [id: string, label: string, ids: RegExp][] = [
  ["auto", "Auto", /^(?:auto)?$/],
  ["composer", "Composer", /^composer/],
  ["grok", "Grok (Cursor)", /^(?:cursor-)?grok/],
  ["openai", "OpenAI", /^(?:gpt-|o3|o4)|codex/],
  ["claude", "Claude", /^claude/],
  ["gemini", "Gemini", /^gemini/],
  ["kimi", "Kimi", /^kimi/],
  ["glm", "GLM", /^glm-/],
  ["muse", "Muse", /^muse/],
  ["other", "Other", /^/],
];

/** The maker's family of a model, under which the user finds it. */
export function cursorModelFamily(modelId: string): { id: string; label: string } {
  const [id, label] = FAMILIES.find(([, , ids]) => ids.test(modelId)) ?? ["other", "Other"];
  return { id, label };
}

function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

function lines(text: string): string[] {
  return text.split(/\r?\n/).map((line) => line.trim());
}
