/*
 * Puts the terminal services together and hands out functions that reach them when called.
 * Preferences, profiles and the pair of sessions and history each sit behind a lazy getter, and
 * the pair is built on the same profiles and transcripts. Services of other areas come through
 * later(), which is called inside functions and not while createTerminalServices itself runs, so
 * creating these services doesn't need the others to exist. A review joins the two sides: its text
 * comes from the history, its workspace and permissions from the other services.
 */
import { homedir } from "node:os";
import { createPtyAdapter } from "../../base/pseudo-terminal";
import { TERMINAL_EVENT_CHANNEL } from "../../bridge/channels";
import { type Lazy, lazy } from "../../common/lazy";
import type { TerminalProfileCatalog, TerminalReviewDraft } from "../../common/terminal";
import type { ReadyServices, Services } from "../services";
import { createTerminalPreferences, type TerminalPreferencesStore } from "./preferences";
import { buildTerminalReviewDraft } from "./review-draft";
import { createShellProfiles, type ShellProfiles } from "./shell-profiles";
import { createTerminalHistory, type TerminalHistory } from "./terminal-history";
import { createTerminalSessions, type TerminalSessions } from "./terminal-sessions";
import { createTerminalTranscripts } from "./transcripts";

export interface TerminalServices {
  requireShellProfiles: Lazy<ShellProfiles>;
  requireTerminalPreferences: Lazy<TerminalPreferencesStore>;
  requireTerminals: Lazy<{ sessions: TerminalSessions; history: TerminalHistory }>;
  /** Which shells there are, and what agents may do with each. */
  terminalProfiles(): Promise<TerminalProfileCatalog>;
  /** For the open conversation; asks the user for the project where needed. */
  reviewTerminal(sessionId: string, selection?: string): Promise<TerminalReviewDraft>;
}

export function createTerminalServices(
  { broadcast, settings, userDataRoot }: ReadyServices,
  later: () => Services,
): TerminalServices {
  const requireShellProfiles = lazy(() => createShellProfiles({ userDataRoot }));
  const requireTerminalPreferences = lazy(() => createTerminalPreferences(userDataRoot));

  const requireTerminals = lazy(() => {
    const profiles = requireShellProfiles();
    const transcripts = createTerminalTranscripts({
      userDataRoot,
      reportFailure: ({ message, operation }) =>
        console.error(`[terminal-transcript] ${message} (${operation})`),
    });
    // Sessions and history both get this one function, so that they work out a project's folder in
    // the same way.
    const resolveCwd = (rootId: string) =>
      later().projectRoots.resolveProjectPath({ rootId, relativePath: "" });
    const sessions = createTerminalSessions({
      profiles,
      transcripts,
      resolveCwd,
      home: homedir,
      adapter: createPtyAdapter(),
      preferences: requireTerminalPreferences(),
      emit: (event) => broadcast(TERMINAL_EVENT_CHANNEL, event),
    });
    return {
      sessions,
      history: createTerminalHistory({ sessions, transcripts, profiles, resolveCwd }),
    };
  });

  return {
    requireShellProfiles,
    requireTerminalPreferences,
    requireTerminals,
    terminalProfiles: () => requireShellProfiles().catalog(),
    reviewTerminal: (sessionId, selection) =>
      buildTerminalReviewDraft({
        // Going through the getter here means that a review can be the first to need the
        // terminals.
        source: () => requireTerminals().history.reviewSource(sessionId, selection),
        workspace: () => later().requireAgentHost().workspace(),
        project: later().projectAccessProject,
        // Asked for at each review, so the provider is not fixed when the services are created. If
        // it is null, the draft asks for access with "agent" as the provider.
        provider: async () => (await settings.load()).defaultProvider,
        // This and finish have to reach the same project access service, since finish ends the
        // turn that authorize was asked about.
        authorize: (...question) =>
          later()
            .requireProjectAccess()
            .authorize(...question),
        finish: (...turn) =>
          later()
            .requireProjectAccess()
            .finishTurn(...turn),
      }),
  };
}
