/*
 * Types the channels for terminal profiles, preferences, sessions and transcripts. Calls that
 * change a profile or a default answer the whole catalog, so a page can replace its copy. A
 * session is opened from a profile with a size, then addressed by its id in the calls that write,
 * resize, rename or close it and in those for its details and transcript.
 */
import type { PolicyDecision } from "../../common/settings";
import type {
  TerminalDetails,
  TerminalEvent,
  TerminalHistoryItem,
  TerminalProfileCatalog,
  TerminalReviewDraft,
  TerminalSessionView,
  TerminalSize,
  TerminalTranscriptView,
} from "../../common/terminal";
import type { TerminalPreferences } from "../../common/terminal-preferences";

/**
 * Combined by `&` with whatever else a request needs, so that the session's id has one name
 * throughout.
 */
interface OfSession {
  sessionId: string;
}

/**
 * For requests about a single profile, and for opening a session from one.
 */
interface OfProfile {
  profileId: string;
}

/**
 * Preferences are saved as a patch: fields may be left out, and the answer is the full set.
 * Writing and resizing answer nothing, while renaming, restarting, duplicating and closing answer
 * a session view.
 */
export interface TerminalRequests {
  "vantor:terminal:profiles": () => TerminalProfileCatalog;
  /** Looks for the machine's shells again. */
  "vantor:terminal:refresh": () => TerminalProfileCatalog;
  "vantor:terminal:setPolicy": (
    request: OfProfile & { agentPolicy: PolicyDecision },
  ) => TerminalProfileCatalog;
  "vantor:terminal:setEnabled": (
    request: OfProfile & { enabled: boolean },
  ) => TerminalProfileCatalog;
  "vantor:terminal:setDefault": (request: OfProfile) => TerminalProfileCatalog;
  "vantor:terminal:setDefaultPolicy": (request: {
    /**
     * No profile is named beside it, unlike in `setPolicy`, since this sets the default policy.
     */
    agentPolicy: PolicyDecision;
  }) => TerminalProfileCatalog;

  /** A screen reader runs. */
  "vantor:terminal:isReadOut": () => boolean;
  "vantor:terminal:preferences": () => TerminalPreferences;
  "vantor:terminal:savePreferences": (patch: Partial<TerminalPreferences>) => TerminalPreferences;

  /** Every one since the start, closed ones included. */
  "vantor:terminal:sessions": () => TerminalSessionView[];
  /** Without a project it starts in the home folder. */
  "vantor:terminal:open": (
    request: OfProfile & TerminalSize & { rootId?: string },
  ) => TerminalSessionView;
  "vantor:terminal:write": (request: OfSession & { data: string }) => void;
  "vantor:terminal:resize": (request: OfSession & TerminalSize) => void;
  "vantor:terminal:close": (request: OfSession) => TerminalSessionView;
  "vantor:terminal:rename": (request: OfSession & { name: string }) => TerminalSessionView;
  "vantor:terminal:restart": (request: OfSession) => TerminalSessionView;
  "vantor:terminal:duplicate": (request: OfSession) => TerminalSessionView;

  "vantor:terminal:details": (request: OfSession) => TerminalDetails;
  "vantor:terminal:transcript": (request: OfSession) => TerminalTranscriptView;
  "vantor:terminal:transcriptHistory": () => TerminalHistoryItem[];
  "vantor:terminal:transcriptClear": (request: OfSession) => TerminalTranscriptView;
  "vantor:terminal:transcriptDelete": (request: OfSession) => void;
  /** For the open conversation: the selection, or else the latest output. */
  "vantor:terminal:review": (request: OfSession & { selection?: string }) => TerminalReviewDraft;
}

/**
 * The only push of this contract, so whatever its events tell about sessions comes through this
 * one channel.
 */
export interface TerminalEvents {
  "vantor:terminal:event": TerminalEvent;
}
