/*
 * Connects the terminal channels to the services that do the work. A payload goes through a parser
 * first, and the handler works with what the parser returns, so handlers check nothing themselves.
 * Parsers look at the form alone; whether a session or profile exists is for the service to find
 * out. Profiles, preferences, sessions and history are fetched when a request comes, not at
 * registration.
 */
import {
  TERMINAL_CLOSE_CHANNEL,
  TERMINAL_DETAILS_CHANNEL,
  TERMINAL_DUPLICATE_CHANNEL,
  TERMINAL_IS_READ_OUT_CHANNEL,
  TERMINAL_OPEN_CHANNEL,
  TERMINAL_PREFERENCES_CHANNEL,
  TERMINAL_PROFILES_CHANNEL,
  TERMINAL_REFRESH_CHANNEL,
  TERMINAL_RENAME_CHANNEL,
  TERMINAL_RESIZE_CHANNEL,
  TERMINAL_RESTART_CHANNEL,
  TERMINAL_REVIEW_CHANNEL,
  TERMINAL_SAVE_PREFERENCES_CHANNEL,
  TERMINAL_SESSIONS_CHANNEL,
  TERMINAL_SET_DEFAULT_CHANNEL,
  TERMINAL_SET_DEFAULT_POLICY_CHANNEL,
  TERMINAL_SET_ENABLED_CHANNEL,
  TERMINAL_SET_POLICY_CHANNEL,
  TERMINAL_TRANSCRIPT_CHANNEL,
  TERMINAL_TRANSCRIPT_CLEAR_CHANNEL,
  TERMINAL_TRANSCRIPT_DELETE_CHANNEL,
  TERMINAL_TRANSCRIPT_HISTORY_CHANNEL,
  TERMINAL_WRITE_CHANNEL,
} from "../../bridge/channels";
import { isBoolean, isRootId, isString, oneOf, wholeNumber } from "../../common/checks";
import { POLICY_DECISIONS } from "../../common/settings";
import {
  MAX_TERMINAL_WRITE,
  TERMINAL_REVIEW_MAX_INPUT_BYTES,
  TERMINAL_SIZE,
} from "../../common/terminal";
import { payload } from "../core/payload";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";
import { parsePreferencesPatch } from "./preferences";

/**
 * Doesn't tell which field was wrong; the preferences parser refuses in the same words.
 */
const REFUSAL = "Rejected terminal request";

/**
 * The parsers are constants further down, so this may run only after the module has been
 * evaluated, as it has for whoever imports it.
 */
export function registerTerminalRequests(services: Services): void {
  // Both this function and the two below are taken off services and called on their own, so they
  // can't rely on "this".
  const { desktop, reviewTerminal } = services;
  const profiles = services.requireShellProfiles;
  const preferences = services.requireTerminalPreferences;
  // Asked anew for each request; a result kept here would call for the terminals at registration.
  const sessions = () => services.requireTerminals().sessions;
  const history = () => services.requireTerminals().history;

  handle(TERMINAL_PROFILES_CHANNEL, ignored, () => profiles().catalog());
  handle(TERMINAL_REFRESH_CHANNEL, ignored, () => profiles().refresh());
  handle(TERMINAL_SET_POLICY_CHANNEL, parsePolicy, ({ profileId, agentPolicy }) =>
    profiles().setPolicy(profileId, agentPolicy),
  );
  handle(TERMINAL_SET_ENABLED_CHANNEL, parseEnabled, ({ profileId, enabled }) =>
    profiles().setEnabled(profileId, enabled),
  );
  handle(TERMINAL_SET_DEFAULT_CHANNEL, parseProfile, ({ profileId }) =>
    profiles().setDefault(profileId),
  );
  handle(TERMINAL_SET_DEFAULT_POLICY_CHANNEL, parseDefaultPolicy, ({ agentPolicy }) =>
    profiles().setDefaultPolicy(agentPolicy),
  );
  handle(TERMINAL_IS_READ_OUT_CHANNEL, ignored, () => desktop.isReadOut());
  handle(TERMINAL_PREFERENCES_CHANNEL, ignored, () => preferences().load());
  // Save merges the patch unchecked, so this parser must stay in front of it.
  handle(TERMINAL_SAVE_PREFERENCES_CHANNEL, parsePreferencesPatch, (patch) =>
    preferences().save(patch),
  );

  handle(TERMINAL_SESSIONS_CHANNEL, ignored, () => sessions().list());
  // A missing project becomes null here, which means the home folder. The parser takes only an id,
  // so a page can't send null itself.
  handle(TERMINAL_OPEN_CHANNEL, parseOpen, ({ rootId = null, ...start }) =>
    sessions().open({ ...start, rootId }),
  );
  handle(TERMINAL_WRITE_CHANNEL, parseWrite, ({ sessionId, data }) =>
    sessions().write(sessionId, data),
  );
  handle(TERMINAL_RESIZE_CHANNEL, parseResize, ({ sessionId, ...size }) =>
    sessions().resize(sessionId, size),
  );
  handle(TERMINAL_CLOSE_CHANNEL, parseSession, ({ sessionId }) => sessions().close(sessionId));
  handle(TERMINAL_RENAME_CHANNEL, parseRename, ({ sessionId, name }) =>
    sessions().rename(sessionId, name),
  );
  handle(TERMINAL_RESTART_CHANNEL, parseSession, ({ sessionId }) => sessions().restart(sessionId));
  handle(TERMINAL_DUPLICATE_CHANNEL, parseSession, ({ sessionId }) =>
    sessions().duplicate(sessionId),
  );

  handle(TERMINAL_DETAILS_CHANNEL, parseSession, ({ sessionId }) => history().details(sessionId));
  handle(TERMINAL_TRANSCRIPT_CHANNEL, parseSession, ({ sessionId }) =>
    history().transcript(sessionId),
  );
  handle(TERMINAL_TRANSCRIPT_HISTORY_CHANNEL, ignored, () => history().list());
  handle(TERMINAL_TRANSCRIPT_CLEAR_CHANNEL, parseSession, ({ sessionId }) =>
    history().clear(sessionId),
  );
  handle(TERMINAL_TRANSCRIPT_DELETE_CHANNEL, parseSession, ({ sessionId }) =>
    history().remove(sessionId),
  );
  // The selection may be missing; undefined is then handed on.
  handle(TERMINAL_REVIEW_CHANNEL, parseReview, ({ sessionId, selection }) =>
    reviewTerminal(sessionId, selection),
  );
}

const isPolicy = oneOf(POLICY_DECISIONS);
/**
 * Shared by open and resize, so a session can't be resized to what it couldn't be opened with.
 */
const size = {
  cols: wholeNumber(TERMINAL_SIZE.minCols, TERMINAL_SIZE.maxCols),
  rows: wholeNumber(TERMINAL_SIZE.minRows, TERMINAL_SIZE.maxRows),
};

function isWrite(value: unknown): value is string {
  // Counts UTF-16 units, not bytes: "é" is 1 here, but 2 bytes in UTF-8.
  return isString(value) && value.length <= MAX_TERMINAL_WRITE;
}

/**
 * A name with blanks at either end is refused, not trimmed. The pattern wants 1 to 80 UTF-16 units
 * without control characters, so an empty name fails and most emoji count as 2.
 */
function isSessionName(value: unknown): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  return isString(value) && value === value.trim() && /^[^\0-\x1f\x7f]{1,80}$/.test(value);
}

function isSelection(value: unknown): value is string {
  // Counts bytes of UTF-8, unlike a write: 32,769 times "é" makes 65,538.
  return isString(value) && Buffer.byteLength(value) <= TERMINAL_REVIEW_MAX_INPUT_BYTES;
}

const parseProfile = payload(REFUSAL, { profileId: isRootId });
const parsePolicy = payload(REFUSAL, { profileId: isRootId, agentPolicy: isPolicy });
const parseEnabled = payload(REFUSAL, { profileId: isRootId, enabled: isBoolean });
const parseDefaultPolicy = payload(REFUSAL, { agentPolicy: isPolicy });
/**
 * What stands in the third argument may be left out, but is checked when given.
 */
const parseOpen = payload(REFUSAL, { profileId: isRootId, ...size }, { rootId: isRootId });
const parseSession = payload(REFUSAL, { sessionId: isRootId });
const parseWrite = payload(REFUSAL, { sessionId: isRootId, data: isWrite });
const parseResize = payload(REFUSAL, { sessionId: isRootId, ...size });
const parseRename = payload(REFUSAL, { sessionId: isRootId, name: isSessionName });
const parseReview = payload(REFUSAL, { sessionId: isRootId }, { selection: isSelection });
