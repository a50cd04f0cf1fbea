import type { TerminalProfileCatalog, TerminalSessionView } from "../../common/terminal";
import {
  defaultTerminalPreferences,
  type TerminalPreferences,
} from "../../common/terminal-preferences";
import type { EmulatorView } from "./emulator-view";

export const SESSION_COLORS = ["default", "amber", "green", "blue", "purple", "red"] as const;
type SessionColor = (typeof SESSION_COLORS)[number];

/** A session and what shows it. */
export interface SessionInPanel {
  session: TerminalSessionView;
  view: EmulatorView;
  /** Counts up: no two terminals of a page have the same. */
  number: number;
  color: SessionColor;
}

/** What the panel and the Terminal settings show. */
export interface PanelState {
  /** In the order in which they came. */
  shown: Map<string, SessionInPanel>;
  selectedId: string | null;
  /** New terminals that wait for their shell. */
  opening: number;
  catalog: TerminalProfileCatalog;
  catalogState: "loading" | "ready" | "error";
  preferences: TerminalPreferences;
}

export function emptyState(): PanelState {
  return {
    shown: new Map(),
    selectedId: null,
    opening: 0,
    catalog: { defaultAgentPolicy: "ask", defaultProfileId: null, profiles: [] },
    catalogState: "loading",
    preferences: defaultTerminalPreferences(),
  };
}

export function selectedIn({ shown, selectedId }: PanelState): SessionInPanel | undefined {
  return selectedId === null ? undefined : shown.get(selectedId);
}

export function enabledProfiles({ catalog }: PanelState) {
  return catalog.profiles.filter(({ enabled }) => enabled);
}
