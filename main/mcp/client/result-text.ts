import { isPlainObject, isString } from "../../../common/checks";

/** What a tool has answered, as text. What isn't text is only mentioned. */
interface ToolText {
  text: string;
  /** Some of it is the content of a document. */
  hasResource: boolean;
}

const BINARY_OMITTED = "[Binary MCP resource omitted.]";
const LINK_OMITTED = "[MCP resource link omitted.]";
const UNREADABLE_OMITTED = "[Unreadable MCP content omitted.]";

/**
 * What can't be read costs itself alone, also when it is all that there is: the tool has run, and an
 * agent that hears of a failure would run it again.
 */
export function readToolText({ content }: Record<string, unknown>): ToolText {
  const parts = Array.isArray(content) ? content : [content];
  return {
    text: parts.map((part) => readPart(part) ?? UNREADABLE_OMITTED).join("\n"),
    hasResource: parts.some(isDocument),
  };
}

const isDocument = (part: unknown) =>
  isPlainObject(part) &&
  part.type === "resource" &&
  isPlainObject(part.resource) &&
  isString(part.resource.text);

function readPart(part: unknown): string | undefined {
  if (!isPlainObject(part)) return undefined;
  const { type, text, resource, data, uri, mimeType } = part;
  switch (type) {
    case "text":
      return isString(text) ? text : undefined;
    case "resource":
      return isPlainObject(resource) ? readResource(resource) : undefined;
    case "resource_link":
      return isResourceUri(uri) && isMissingOrMimeType(mimeType) ? LINK_OMITTED : undefined;
    case "image":
    case "audio":
      return isBase64(data) && isMimeType(mimeType) ? BINARY_OMITTED : undefined;
    default:
      return undefined;
  }
}

function readResource({ uri, text, blob, mimeType }: Record<string, unknown>) {
  if (!isResourceUri(uri)) return undefined;
  if (isString(text)) return mimeType === undefined || isTextual(mimeType) ? text : undefined;
  return isBase64(blob) && isMissingOrMimeType(mimeType) ? BINARY_OMITTED : undefined;
}

function isResourceUri(value: unknown): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: that is what is refused.
  return isString(value) && /^[^\0-\x1f\x7f]{1,2048}$/.test(value);
}

const MIME_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+(?:\s*;[^\0\r\n]{1,192})?$/;

function isMimeType(value: unknown): value is string {
  return isString(value) && value.length <= 256 && MIME_TYPE.test(value);
}

const isMissingOrMimeType = (value: unknown) => value === undefined || isMimeType(value);

const TEXTUAL =
  /^(?:text\/.*|.*\+(?:json|xml)|application\/(?:json|xml|(?:x-)?javascript|(?:x-)?yaml|toml|sql|graphql))$/;

function isTextual(value: unknown): boolean {
  const [type = ""] = isMimeType(value) ? value.toLowerCase().split(";") : [];
  return TEXTUAL.test(type.trim());
}

/** It is never passed on, so it may be as long as the whole reply. */
function isBase64(value: unknown): boolean {
  return isString(value) && value.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(value);
}
