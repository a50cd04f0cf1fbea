/*
 * Turns raw failures into notices with a title and, where there is more to say, a description. The
 * kind of failure is found by matching words in the message, and the context decides which wording
 * is used. Stored connection states take a separate way in and are judged by their state, not by
 * their text.
 */
import type { McpAuthState } from "../../common/mcp-connections";
import { settingsError } from "../shell/error-texts";
import type { InlineNoticeSpec } from "../shell/notices";
import { userText } from "../shell/user-text";

export const MCP_TOOL_LOCKED_MESSAGE = "Unlock the Security vault to change MCP tool permissions.";

const isAboutLock = (message: string) => /unlock|vault is locked|keyring/i.test(message);

/** Why an action came to nothing, and what to do about it. */
export function mcpErrorNotice(
  failure: unknown,
  context: "tool-permission" | "authorize" | "general" = "general",
): InlineNoticeSpec {
  const message = userText(failure);
  // `message` is for matching, `detail` for showing. The latter falls back to an empty string,
  // which the code below treats as having nothing to add.
  const detail = settingsError(message, "");
  if (context === "authorize") return authorizationNotice(message, detail);
  if (context === "general") return error(detail || "The action could not be completed.");
  // The space belongs to the detail, so without one the sentence ends cleanly at its full stop.
  const text = `The change was not saved.${detail && ` ${detail}`}`;
  return error(
    "Tool permission not changed",
    isAboutLock(message) ? MCP_TOOL_LOCKED_MESSAGE : text,
  );
}

/**
 * The order of the checks decides where several words occur: lock, then timeout, then
 * cancellation, then expiry. Only what fits none of them shows its own detail.
 */
function authorizationNotice(message: string, detail: string): InlineNoticeSpec {
  if (isAboutLock(message)) {
    return error("Security vault is locked", "Unlock the Security vault, then try again.");
  }
  if (/timed?[ -]?out/i.test(message)) {
    const description = "Start authorization again and finish it in the browser.";
    return { variant: "warning", title: "Authorization timed out", description };
  }
  if (/cancel|denied|declined/i.test(message)) {
    const description = "No changes were made to this connection.";
    return { variant: "warning", title: "Authorization was cancelled", description };
  }
  return /401|unauthori[sz]ed|expired|invalid_grant|reauth/i.test(message)
    ? error("Authorization expired", "Reauthenticate this connection.")
    : error("Authorization failed", detail);
}

/** What is known to be wrong with a connection, before the user does anything. */
export function mcpStoredStatusNotice(
  authState: McpAuthState | undefined,
  lastError: string,
): InlineNoticeSpec | null {
  const detail = settingsError(lastError, "");
  // Other states, undefined among them, give null, even if an error text is stored.
  if (authState === "insufficient_scope") return error("Insufficient permissions", detail);
  return authState === "offline" ? error("Connection unavailable", detail) : null;
}

function error(title: string, description = ""): InlineNoticeSpec {
  // Spreading an empty string adds no property, so a notice without a description lacks the key
  // altogether.
  return { variant: "error", title, ...(description && { description }) };
}
